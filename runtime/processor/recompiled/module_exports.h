// What the program looks for in a BIOS module built on the player's machine.
#pragma once

#define EXPORTED __attribute__((visibility("default")))

const RuntimeAbiTable* runtime_table;
const BiosModuleHostTable* host_table;
u32 own_cycles;

EXPORTED u32 psx_bios_module_abi(void) { return BIOS_MODULE_ABI; }
EXPORTED u32 psx_bios_module_codegen_hash(void) { return CODEGEN_HASH; }

EXPORTED int psx_bios_module_init(const RuntimeAbiTable* runtime, const BiosModuleHostTable* host) {
    if (!runtime || !host || host->size < sizeof *host) return 0;
    runtime_table = runtime;
    host_table = host;
    return 1;
}

EXPORTED const GeneratedBiosModule* psx_bios_module_backend(void) { return &this_module; }
