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

WEAK void spu_set_shadow_setting(i32) {}
WEAK void spu_init() {}
WEAK u64 spu_render(SpuFrame* out, u32 count) { return std::fill_n(out, count, SpuFrame{}), 0; }
WEAK void mdec_init() {}
WEAK void audio_set_event_frame(u32) {}
WEAK void audio_stats_reset() {}

WEAK int mem_samples_json(char*, int) { return 0; }
