// A BIOS module without functions: its dispatch loop finds the game's compiled code, what was compiled of
// loaded code, and mods, as any other one does, and leaves the BIOS itself to the interpreter.
#include "bios/bios_modules.h"
#include "processor/recompiled/linked_binding.h"

static const DispatchEntry dispatch_table[] = {{~0u, 0, 0}};
static const BiosImageInfo image_info = {.name = "uncompiled BIOS"};
static const ShellWindow shell_window = {0, 0, 0};
static const u32 uncached_kernel_entry = 0;
static GeneratedFunction* const uncached_kernel_function = 0;

#include "processor/recompiled/bios_dispatcher.h"

const GeneratedBiosModule uncompiled_bios_module = {&image_info, run_from, run_until, 0, 0, 0, 0};
