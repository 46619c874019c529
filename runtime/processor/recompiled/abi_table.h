// The runtime's entry points for code compiled outside the program, and the switches of the native overlay
// layer. A slot is never moved or reused: modules on players' machines were compiled against its place.
#pragma once

#include "base/types.h"
#include "board/bios.h"

C_LINKAGE_BEGIN

// Each member is named after what it points at.
typedef struct RuntimeAbiTable {
    void (*psx_native_call)(CpuContext* ctx, u32 target, u32 return_address);
    void (*psx_native_irq_poll)(CpuContext* ctx);
    void (*psx_native_irq_poll_at)(CpuContext* ctx, u32 pc);
    void (*psx_native_add_cycles)(u32 cycles);
    void (*psx_gte_command)(CpuContext* ctx, u32 command);
    int (*psx_syscall)(CpuContext* ctx, u32 code);
    void (*fail_fast_unknown_dispatch)(CpuContext* ctx, u32 target, u32 key);
    void* unused_7;
    void (*psx_exception_restart)(void);
    i32* resume_latch;
    u64* resume_latch_sets;
    u64* resume_latch_clears;
    i32 (*psx_ws_rescale_x)(i32 x);
    i32 (*psx_ws_negsub_margin)(void);
    i32 (*psx_ws_sprite_tag)(CpuContext* ctx);
    i32 (*psx_ws_anchor_shift)(i32 x, i32 toward_right, i32 distance);
    void (*psx_native_bailout)(void);
    u32 (*psx_read32_delayed)(CpuContext* ctx, u32 address, u32 rt, u32 mask);
    u32 (*psx_read16_delayed)(CpuContext* ctx, u32 address, u32 rt, u32 mask);
    u32 (*psx_read8_delayed)(CpuContext* ctx, u32 address, u32 rt, u32 mask);
    u32 (*psx_read32_mmio_timed)(CpuContext* ctx, u32 address);
    void (*psx_icache_fetch_abi)(CpuContext* ctx, u32 pc);
    u64 (*psx_hilo_busy)(CpuContext* ctx, u32 cycles);
    void (*psx_hilo_stall)(CpuContext* ctx);
    u32 (*mult_latency_signed)(i32 x);
    u32 (*mult_latency_unsigned)(u32 x);
    void (*psx_gte_stall)(CpuContext* ctx);
    void (*psx_gte_stall_move)(CpuContext* ctx, u32 target_register);
    int (*psx_precise_slice)(CpuContext* ctx, u32 block_pc, u32 instructions, int force);
    u32 (*psx_gte_read_data)(CpuContext* ctx, u32 n);
    u32 (*psx_gte_read_control)(CpuContext* ctx, u32 n);
    void (*psx_gte_write_data)(CpuContext* ctx, u32 n, u32 value);
    void (*psx_gte_write_control)(CpuContext* ctx, u32 n, u32 value);
    void (*psx_note_rfe)(void);
    i32 (*psx_ws_scale_x)(i32 x);
    void (*pgxp_store_gte_xy)(u32 address, u32 reg);
    i32 (*psx_ws_depth_bound)(i32 bound);
    i32 (*psx_ws_plane_nx_scale)(i32 value);
    i32 (*psx_ws_xclip_load)(i32 value);
    i32 (*psx_ws_select_condition)(i32 value, i32 forced);
    i32 (*psx_ws_aspect_cone)(u32 pc, i32 reject, u32 object, i32 x, i32 y, i32 z);
    i32 (*psx_ws_widen_angle)(i32 angle);
    int (*game_entry_pristine)(u32 address);
    const void* pgxp_cpu_operations; // load, store, alu, hilo, cop2
    i32 (*psx_ws_widen_signed)(i32 x);
    int (*mod_dispatch_function_hook)(CpuContext* ctx, u32 pc);
    u32* store_pc;
    i32 (*psx_ws_mask_condition)(i32 condition, i32 mask);
    i32 (*psx_ws_branch_condition)(u32 pc, u32 word, i32 value, i32 condition);
    void* unused_49;
    void* unused_50;
    void (*mod_dispatch_instruction_hook)(CpuContext* ctx, u32 pc, u32 word);
} RuntimeAbiTable;

#ifdef __cplusplus
static_assert(sizeof(RuntimeAbiTable) == 52 * sizeof(void*));
#endif

const RuntimeAbiTable* psx_runtime_abi_table(void);

// Handed to psx_bios_module_init; the order is the interface of every built module.
typedef struct BiosModuleHostTable {
    u64 size;
    void (*overflow_exception)(CpuContext* ctx);
    void (*break_exception)(CpuContext* ctx, u32 code, u32 pc);
    void (*address_error)(CpuContext* ctx, u32 address, u32 pc);
    void (*rfe_unwind)(CpuContext* ctx);
    int (*dispatch)(CpuContext* ctx, u32 target, u32 stop);
    int (*ram_code_dirty)(u32 address);
    int (*ram_code_clean)(u32 physical);
    int (*kernel_function_blessed)(u32 physical_entry);
    int (*game_code_range_contains)(u32 address);
    int (*game_entry_reached)(void);
    void (*function_entry_hook)(CpuContext* ctx, u32 pc);
    void (*hook_noop_a)(void);
    void (*hook_noop_b)(void);
    void (*segment_miss_record)(u32 from, u32 to, u32 ra, u32 sp, u32 frame, u32 kind);
    int (**bios_call_hook_fn)(CpuContext* ctx, u32 physical);
    i32* dispatch_depth;
    u64* dispatch_count;
    u32* dispatch_key;
    u64* redispatch_count;
    u32* guest_ram_mask;
    u64* frame_number;
} BiosModuleHostTable;

// The form of generated code. A change of the generator's output needs a new value: modules that players'
// machines built from the old form are then built again.
#define CODEGEN_HASH 0x5D6C84B1u

enum { BIOS_MODULE_ABI = 1 };

// The first entries of the table.
void psx_native_call(CpuContext* ctx, u32 target, u32 return_address);
void psx_native_irq_poll(CpuContext* ctx);
void psx_native_irq_poll_at(CpuContext* ctx, u32 pc);
void psx_native_add_cycles(u32 cycles);

// Native code gives up; the overlay layer then runs the code elsewhere.
void psx_native_bailout(void);

// The native overlay layer's switches and counts; it reads and updates them while it runs native code.
enum { OVERLAY_ABI = 28, NATIVE_BLOCKS_MAX = 64 };

// What became of the last dispatch of a watched address at which no compiled function begins.
enum NativeWatchOutcome {
    WATCH_PENDING = -1,
    WATCH_NOT_FOUND,
    WATCH_INVALID,
    WATCH_RAN,
    WATCH_DEVICE_TOUCH,
    WATCH_NOT_RUN,
    WATCH_GATED
};
typedef struct NativeWatch {
    u32 address; // physical; 0 = none
    u64 hits;
    i32 outcome;
    i32 candidate, ranges; // the one around the address; -1 = none, -2 = nobody has looked yet
    i32 containing;        // how many hold it
    i32 valid;             // -1 = not compared
    u32 entry;             // of the candidate
} NativeWatch;

typedef struct NativeLayer {
    u8 execution; // off: no native overlay code runs
    u8 active;    // start-up has finished
    u8 bailed_out;
    u64 bailouts;

    u32 blocked[NATIVE_BLOCKS_MAX]; // physical addresses whose native code never runs
    u32 blocked_count;
    u64 block_refusals;

    NativeWatch watch;

    u8 shadow_run; // a comparison with the interpreter goes on
    u8 freeze;     // the overlay cache loads and compiles nothing
    char last_note[256];

    // Interrupt checks of native code.
    u8 irq_rate_limit;
    u32 irq_every; // 0 = never
    u32 irq_calls;
    u64 irq_rate_suppressed;
    u32 irq_budget; // guest cycles between two checks
    i64 irq_last_check;
    u8 irq_no_cdrom, irq_defer_cdrom, irq_post_pump;
    u64 irq_deferred, irq_suppressed, irq_none_pending, irq_masked, irq_refused, irq_delivered;

    u8 shadow_diff;
    u32 shadow_diff_address;
    u8 performance_diagnostics;
    char cache_root[512];
    char game[64];
    u32 config_hash;
    char datashard_folder[1024];
} NativeLayer;

extern NativeLayer native_layer;

// The layer's newest message, kept for the diagnostics and never printed.
void native_overlay_note(const char* format, ...) __attribute__((format(printf, 1, 2)));

int native_exec_set(int on);
int native_block_add(u32 address);
void native_block_clear(void);
int native_block_list(u32* out, int capacity);
u64 native_block_refusals(void);
void native_watch_arm(u32 address);
void native_watch_read(NativeWatch* out);
void native_freeze_set(int on);
int native_freeze_get(void);
const char* native_platform_name(void);
int native_irq_ratelimit_set(int on, u32 every);
int native_irq_ratelimit_get(u32* every, u64* suppressed);
// Deferred, suppressed, none pending, masked, not deliverable, delivered.
void native_irq_counters(u64 counters[6]);
u32 native_irq_defer_depth(void);

C_LINKAGE_END
