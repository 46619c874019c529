// The main file of a BIOS module with its tables opened up. MODULE_MAIN names the file; a linked module
// stands beside the original.
#ifdef MODULE_LINKED
#define openbios_module openbios_tables
#endif
#include MODULE_MAIN

#include "bios_tables.h"

#define OPENED __attribute__((visibility("default")))

OPENED u32 bios_entry_count(void) { return sizeof dispatch_table / sizeof dispatch_table[0]; }
OPENED u32 bios_entry_address(u32 index) { return canonical_address(dispatch_table[index].key); }

OPENED GeneratedFunction* bios_function(u32 pc) {
    const DispatchEntry* const entry = find_dispatch_entry(dispatch_key_of(pc & 0x1FFFFFFF));
    return entry && canonical_address(entry->key) == pc ? entry->function : 0;
}

OPENED void bios_forget_cycles(void) {
#ifndef MODULE_LINKED
    own_cycles = 0;
#endif
}
