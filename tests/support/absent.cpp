// Weak stand-ins for services that another part of the team is writing. Tests link this library behind the
// runtime's own, so a real one always wins; whoever lands it deletes its line here. Nothing in here may call
// into the runtime.
#include "core/bios_modules.h"
#include "core/code_guards.h"
#include "core/game_entry.h"
#include "core/interpreter_sites.h"
#include "core/precise_slices.h"
#include "devices/audio_stats.h"
#include "devices/controller_port.h"
#include "devices/mdec.h"
#include "devices/spu.h"
#include "frontend/host_services.h"

#define WEAK __attribute__((weak))

// Sound, movies, controller port.

WEAK int mem_samples_json(char*, int) { return 0; }
