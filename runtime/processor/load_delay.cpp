// The general way of a load. Generated code and the interpreter have a shorter one for plain reads
// of main RAM.
#include "processor/load_delay.h"
#include "base/environment.h"
#include "bus/capture.h"
#include "bus/dma.h"
#include "bus/shadow_tape.h"
#include "processor/recompiled/instruction_support.h"
#include <algorithm>
#include <string.h>

i32 load_delay_enabled = -1;
i32 mmio_wait_enabled = -1;
i32 poll_proof_cycles = -1;

int psx_load_delay_enabled() {
    if (load_delay_enabled < 0) load_delay_enabled = env_flag("PSX_LOAD_DELAY", 1);
    return load_delay_enabled;
}

static u32 io_wait(u32 physical, u32 size) {
    static const struct {
        u32 start, end;
    } fast_ports[] = {{0x000, 0x024}, {0x040, 0x060}, {0x070, 0x078}, {0x080, 0x100},
                      {0x100, 0x140}, {0x810, 0x818}, {0x820, 0x828}};
    if (mmio_wait_enabled < 0) mmio_wait_enabled = env_flag("PSX_MMIO_WAIT", 1);
    if (!mmio_wait_enabled) return 0;
    const u32 port = physical - 0x1F801000;
    if (port - 0xC00 < 0x400) return size == 4 ? 36 : 16; // sound processor
    if (port - 0x800 < 0x10) return 6 * size;             // drive
    for (const auto& range : fast_ports)
        if (port - range.start < range.end - range.start) return 1;
    return 0;
}

static u32 wait_cycles(u32 physical, u32 size) {
    if (physical < RAM_BYTES_MAX) return 3;
    return physical - 0x1F801000 < 0x2000 ? io_wait(physical, size) : 0;
}

void psx_load_wait_states(CpuContext* ctx, u32 physical, u32 size, u32 base_cycles, u32 destination) {
    ctx->load_countdown[ctx->load_overlap_reg] = 0; // a new load ends the overlap of the one before
    ctx->load_overlap_reg = 0;
    if ((physical & 0x1FFFFC00) == 0x1F800000) { // the scratchpad answers at once
        ctx->load_latency = 0;
        ctx->pending_load_reg = (u8)destination;
        return;
    }
    ctx->load_latency = wait_cycles(physical, size) + base_cycles;
    charge_cycles(ctx->load_latency + (ctx->last_load_reg & NO_LOAD_REG ? 2 : 0));
    ctx->pending_load_reg = (u8)destination;
    if (physical < RAM_BYTES_MAX && !shadow_replay_active) {
        if (poll_proof_cycles < 0) poll_proof_cycles = std::max(env_decimal("PSX_POLL_PROOF", 0), 0);
        if (poll_proof_cycles) charge_cycles((u32)poll_proof_cycles);
    }
}

void psx_load_delay_step(CpuContext* ctx, u32 address, u32 size, u32 rt, u32 mask) {
    if (!load_delay_on()) return;
    tick_instruction(ctx);
    end_overlap(ctx, mask);
    const u8 pending = ctx->pending_load_reg;
    const u8 arrived = pending == rt ? 0 : pending; // overtaken by this load into the same register
    ctx->load_countdown[arrived] = (u8)ctx->load_latency;
    ctx->last_load_reg = arrived;
    ctx->load_overlap_reg |= arrived & 31;
    ctx->pending_load_reg = NO_LOAD_REG;
    psx_load_wait_states(ctx, address & 0x1FFFFFFF, size, 2, rt);
    if (arrived == 0) note_moved_value(ctx);
}

// Whether the bus has to see every access.
static int bus_watched() {
    return (shadow_replay_active | shadow_state | datashard_recording) || dma_active_depth > 0;
}

u32 psx_read32_delayed(CpuContext* ctx, u32 address, u32 rt, u32 mask) {
    psx_load_delay_step(ctx, address, 4, rt, mask);
    return psx_read32(address);
}

u32 psx_read16_delayed(CpuContext* ctx, u32 address, u32 rt, u32 mask) {
    psx_load_delay_step(ctx, address, 2, rt, mask);
    return psx_read16(address);
}

u32 psx_read8_delayed(CpuContext* ctx, u32 address, u32 rt, u32 mask) {
    psx_load_delay_step(ctx, address, 1, rt, mask);
    const u32 physical = address & 0x1FFFFFFF;
    if (address < 0xC0000000 && physical < RAM_BYTES_MAX && !bus_watched())
        return guest_ram[physical & guest_ram_mask];
    return psx_read8(address);
}

u32 psx_read32_mmio_timed(CpuContext* ctx, u32 address) {
    const u32 physical = address & 0x1FFFFFFF;
    psx_load_wait_states(ctx, physical, 4, 1, NO_LOAD_REG);
    const u32 offset = physical & guest_ram_mask;
    if (address >= 0xC0000000 || physical >= RAM_BYTES_MAX || offset > guest_ram_mask - 3 || bus_watched())
        return psx_read32(address);
    u32 word;
    memcpy(&word, guest_ram + offset, 4);
    return word;
}
