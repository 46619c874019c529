#include "load_shadow.h"

namespace {
constexpr u32 ram_latency = 5, ram_cycles = 5, gte_load_cycles = 4;
constexpr u32 first_load_cycles = 2; // more for a load that doesn't follow another one
} // namespace

u32 LoadShadow::tick() {
    if (countdown == 0) return 1;
    countdown--;
    return 0;
}

void LoadShadow::name(u32 registers) {
    if (reg && registers >> reg & 1) countdown = 0;
}

u32 LoadShadow::instruction(u32 named_registers) {
    const u32 cycles = tick();
    name(named_registers);
    if (pending != none) {
        reg = pending;
        countdown = latency;
        pending = none;
    }
    return cycles;
}

u32 LoadShadow::ram_load(u32 into, u32 named_registers) {
    const u32 cycles = tick() + ram_cycles + (pending == none ? first_load_cycles : 0);
    name(named_registers);
    *this = {into, ram_latency, 0, 0};
    return cycles;
}

u32 LoadShadow::gte_load(bool first) {
    *this = {};
    return gte_load_cycles + (first ? first_load_cycles : 0);
}

void LoadShadow::moved_from_coprocessor(u32 into) {
    pending = into;
    latency = 0;
}
