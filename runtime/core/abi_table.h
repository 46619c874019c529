// The runtime's entry points for code compiled outside the program, and the switches of the native overlay
// layer. A slot is never moved or reused: modules on players' machines were compiled against its number.
#pragma once

#include "core/cpu_context.h"
#include "core/types.h"

C_LINKAGE_BEGIN

enum RuntimeAbiSlot {
    ABI_NATIVE_CALL,
    ABI_NATIVE_IRQ_POLL,
    ABI_NATIVE_IRQ_POLL_AT,
    ABI_NATIVE_ADD_CYCLES,
    ABI_GTE_COMMAND,
    ABI_SYSCALL,
    ABI_FAIL_FAST_UNKNOWN_DISPATCH,
    ABI_UNUSED_7,
    ABI_EXCEPTION_RESTART,
    ABI_RESUME_LATCH,
    ABI_RESUME_LATCH_SETS,
    ABI_RESUME_LATCH_CLEARS,
    ABI_WS_RESCALE_X,
    ABI_WS_NEGSUB_MARGIN,
    ABI_WS_SPRITE_TAG,
    ABI_WS_ANCHOR_SHIFT,
    ABI_NATIVE_BAILOUT,
    ABI_READ32_DELAYED,
    ABI_READ16_DELAYED,
    ABI_READ8_DELAYED,
    ABI_READ32_MMIO_TIMED,
    ABI_ICACHE_FETCH,
    ABI_HILO_BUSY,
    ABI_HILO_STALL,
    ABI_MULT_LATENCY_SIGNED,
    ABI_MULT_LATENCY_UNSIGNED,
    ABI_GTE_STALL,
    ABI_GTE_STALL_MOVE,
    ABI_PRECISE_SLICE,
    ABI_GTE_READ_DATA,
    ABI_GTE_READ_CONTROL,
    ABI_GTE_WRITE_DATA,
    ABI_GTE_WRITE_CONTROL,
    ABI_NOTE_RFE,
    ABI_WS_SCALE_X,
    ABI_PGXP_STORE_GTE_XY,
    ABI_WS_DEPTH_BOUND,
    ABI_WS_PLANE_NX_SCALE,
    ABI_WS_XCLIP_LOAD,
    ABI_WS_SELECT_CONDITION,
    ABI_WS_ASPECT_CONE,
    ABI_WS_WIDEN_ANGLE,
    ABI_GAME_ENTRY_PRISTINE,
    ABI_PGXP_CPU_OPERATIONS,
    ABI_WS_WIDEN_SIGNED,
    ABI_MOD_FUNCTION_HOOK,
    ABI_STORE_PC,
    ABI_WS_MASK_CONDITION,
    ABI_WS_BRANCH_CONDITION,
    ABI_UNUSED_49,
    ABI_UNUSED_50,
    ABI_MOD_INSTRUCTION_HOOK,
    ABI_SLOTS
};

// Functions and addresses of variables; a module casts each slot to the type it knows for it.
typedef struct RuntimeAbiTable {
    void* slot[ABI_SLOTS];
} RuntimeAbiTable;

const RuntimeAbiTable* psx_runtime_abi_table(void);
void psx_native_bailout(void);

C_LINKAGE_END
