// The timing of loads as it can be told when code is compiled: what each instruction of a straight stretch
// costs, starting with no load under way. The runtime's own rules stand in load_overlap.h.
#pragma once

#include "base/types.h"

struct LoadShadow {
    static constexpr u32 none = 32;
    u32 pending = none;         // loaded by the instruction before
    u32 latency = 0;            // cycles that others run for nothing once it has arrived
    u32 reg = 0, countdown = 0; // the load whose shadow is over the code

    bool idle() const { return pending == none && countdown == 0; }

    // Each returns the cycles of one instruction.
    u32 instruction(u32 named_registers);
    u32 ram_load(u32 into, u32 named_registers);
    u32 gte_load(bool first); // behind its common steps; `first`: no load came right before

    void moved_from_coprocessor(u32 into); // arrives like a load, at once

  private:
    u32 tick();
    void name(u32 registers);
};
