#define openbios_module openbios_tables // beside the module itself
#include "openbios_module.c"

#include "bios_tables.h"

u32 bios_entry_count(void) { return sizeof dispatch_table / sizeof dispatch_table[0]; }
u32 bios_entry_address(u32 index) { return canonical_address(dispatch_table[index].key); }

GeneratedFunction* bios_function(u32 pc) {
    const DispatchEntry* const entry = find_dispatch_entry(dispatch_key_of(pc & 0x1FFFFFFF));
    return entry && canonical_address(entry->key) == pc ? entry->function : 0;
}
