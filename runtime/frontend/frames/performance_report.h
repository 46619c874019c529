// What the program's time goes into, for whoever makes it faster. On standard output, switched
// by the environment:
//   PSX_FRAME_REPORT_MS=1000    frames a second, that often
//   PSX_RUNTIME_PERF_DIAG=1     every counter of the run, each PSX_RUNTIME_PERF_DIAG_MS (5000)
//   PSX_BENCH_WINDOW=600:1200   beside it: the counters over just these frames
#pragma once

#include "base/types.h"

enum PerformanceWork { WORK_GUEST, WORK_PACER, WORK_AUTOCAPTURE, WORK_PROVIDER_POLL, PERFORMANCE_WORKS };

void performance_frame_begin(); // of the frame pump
void performance_frame_end();

// Counts the time until it goes out of scope.
struct WorkTimer {
    const PerformanceWork work;
    const u64 start;
    explicit WorkTimer(PerformanceWork kind);
    ~WorkTimer();
};
