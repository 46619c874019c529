// A BIOS module without code, in the form that the builder leaves. The tests build it with one thing wrong.
#include "processor/recompiled/abi_table.h"

#ifndef ABI
#define ABI BIOS_MODULE_ABI
#endif
#ifndef HASH
#define HASH CODEGEN_HASH
#endif
#ifndef FUNCTIONS
#define FUNCTIONS                                                                                            \
    {0x500, 0x500, 0x600}, {0x540, 0x500, 0x600}, { 0x600, 0x600, 0x700 }
#endif
#ifndef PATCHES
#define PATCHES                                                                                              \
    { 0x510, 0x520 }
#endif
#ifndef KERNEL_END
#define KERNEL_END 0x700
#endif

static const BiosImageInfo info = {0x500,     KERNEL_END, 0x10000, 0x30000, 0, 0x80000,
                                   IMAGE_CRC, 0,          "",      "STUB",  0};
static const KernelFunction functions[] = {FUNCTIONS};
static const KernelPatchRange patches[] = {PATCHES};

static void run(CpuContext* ctx, u32 address) { ctx->resume_pc = address; }
static void run_until(CpuContext* ctx, u32 address, u32 stop) { ctx->resume_pc = address == stop; }

static const GeneratedBiosModule module = {&info,
                                           run,
                                           run_until,
                                           functions,
                                           sizeof functions / sizeof *functions,
                                           patches,
                                           sizeof patches / sizeof *patches};

u32 psx_bios_module_abi(void) { return ABI; }
u32 psx_bios_module_codegen_hash(void) { return HASH; }
int psx_bios_module_init(const void* runtime, const BiosModuleHostTable* host) {
    return runtime && host->size == 176;
}
const GeneratedBiosModule* psx_bios_module_backend(void) { return &module; }
