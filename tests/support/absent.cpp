// Weak stand-ins for services that another part of the team is writing. Tests link this library behind the
// runtime's own, so a real one always wins; whoever lands it deletes its line here. Nothing in here may call
// into the runtime.
#include "core/bios_modules.h"
#include "core/code_guards.h"
#include "core/game_entry.h"
#include "core/gte.h"
#include "core/interpreter_sites.h"
#include "core/precise_slices.h"
#include "core/precision_geometry.h"
#include "devices/audio_stats.h"
#include "devices/controller_port.h"
#include "devices/mdec.h"
#include "devices/spu.h"
#include "frontend/host_services.h"

#define WEAK __attribute__((weak))

// Sound, movies, controller port.
WEAK u32 mdec_read(u32) { return 0; }
WEAK void mdec_write(u32, u32) {}
WEAK int mdec_in_request() { return 0; }
WEAK int mdec_out_pending() { return 0; }
WEAK u32 mdec_dma_write(const u32*, u32) { return 0; }
WEAK void mdec_write_command(u32) {}
WEAK u32 mdec_read_output_word() { return 0; }
WEAK void mdec_note_dma_words(u32) {}

WEAK int mem_samples_json(char*, int) { return 0; }

// Geometry.
WEAK void psx_gte_command(CpuContext*, u32) {}
WEAK u32 psx_gte_read_data(CpuContext* ctx, u32 n) { return ctx->gte_data[n & 31]; }
WEAK u32 psx_gte_read_control(CpuContext* ctx, u32 n) { return ctx->gte_ctrl[n & 31]; }
WEAK void psx_gte_write_data(CpuContext* ctx, u32 n, u32 value) { ctx->gte_data[n & 31] = value; }
WEAK void psx_gte_write_control(CpuContext* ctx, u32 n, u32 value) { ctx->gte_ctrl[n & 31] = value; }
WEAK void gte_sync_derived_regs(CpuContext*) {}
WEAK i32 pgxp_active;
WEAK void pgxp_cpu_load(CpuContext*, u32, u32, u32) {}
WEAK void pgxp_cpu_store(CpuContext*, u32, u32, u32) {}
WEAK void pgxp_cpu_alu(CpuContext*, u32, u32, u32, u32) {}
WEAK void pgxp_cpu_hilo(CpuContext*, u32, u32, u32) {}
WEAK void pgxp_cop2_transfer(CpuContext*, u32, u32, u32) {}
WEAK i32 pgxp_enabled, pgxp_suspend_depth;
WEAK u32 pgxp_generation = 1;
WEAK PrecisionRecord* pgxp_record_for_address(u32) { return nullptr; }
WEAK int pgxp_set_enabled(int) { return 0; }
WEAK int pgxp_vertex_cache_enabled() { return 0; }
WEAK void pgxp_set_perspective_records(int) {}
WEAK int pgxp_vertex_lookup(u32, u32, int, int, i32*, i32*, u16*) { return 0; }
WEAK int pgxp_vertex_lookup_keep_stats(u32, u32, int, int, i32*, i32*, u16*) { return 0; }
WEAK int pgxp_word_lookup(u32, u32, i32*, i32*, u16*) { return 0; }
WEAK void pgxp_store_gte_xy(u32, u32) {}
