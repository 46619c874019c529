// A ring of the newest records under a running sequence number; every trace of the runtime is one.
#pragma once

#include "base/types.h"

template <typename Record, u32 Capacity> struct TraceRing {
    static_assert((Capacity & (Capacity - 1)) == 0);
    Record records[Capacity];
    u64 sequence; // records ever written

    Record& next() { return records[sequence++ & (Capacity - 1)]; }
    u32 held() const { return sequence < Capacity ? (u32)sequence : Capacity; }
    // The record `age` places before the newest; age 0 is the newest.
    Record& newest(u32 age = 0) { return records[(sequence - 1 - age) & (Capacity - 1)]; }
    const Record& newest(u32 age = 0) const { return records[(sequence - 1 - age) & (Capacity - 1)]; }
    void clear() { sequence = 0; }
};
