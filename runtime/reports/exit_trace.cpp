// A JSON file for whoever wants to know why the guest came to its end.
#include "reports/exit_trace.h"

#include "board/report_text.h"
#include "processor/game_entry.h"

#include <algorithm>

constexpr u64 TAIL_RECORDS = 128;
constexpr int STACK_WORDS = 40, WORDS_BELOW_SP = 16;

void write_exit_trace(const CpuContext& ctx) {
    // Static, so that 64 KB need not fit on the caller's stack; calls must not overlap, as they
    // would share it.
    static char buffer[64 << 10];
    ReportText text = {buffer, sizeof buffer};
    const u32 sp = ctx.gpr[29];
    const u64 end = fntrace_seq();
    text.add("{\n  \"final_pc\": \"0x%08X\",\n  \"final_ra\": \"0x%08X\",\n  \"final_sp\": \"0x%08X\",\n"
             "  \"fntrace_seq\": %llu,\n  \"tail\": [\n",
             ctx.resume_pc, ctx.gpr[31], sp, (unsigned long long)end);
    // min() keeps the start from wrapping below zero: after 5 entries the loop runs from 0 to 4,
    // after 1000 from 872 to 999.
    for (u64 sequence = end - std::min(end, TAIL_RECORDS); sequence < end; sequence++) {
        const FunctionEntryTraceRecord& entry = *fntrace_record(sequence);
        text.add(
            "    {\"seq\":%llu,\"frame\":%u,\"target\":\"0x%08X\",\"ra\":\"0x%08X\",\"sp\":\"0x%08X\",\"a0\":\"0x%08X\",\"a1\":\"0x%08X\"}%s\n",
            (unsigned long long)sequence, entry.frame, entry.pc, entry.ra, entry.sp, entry.a0, entry.a1,
            sequence + 1 < end ? "," : "");
    }
    text.add("  ],\n  \"stack\": [\n");
    for (int word = 0; word < STACK_WORDS; word++) {
        // The stack pointer is rounded down to a word and the window starts 16 words below it: sp
        // 0x801FFF02 gives the addresses 0x801FFEC0 to 0x801FFF5C.
        const u32 address = (sp & ~3u) + 4 * (u32)(word - WORDS_BELOW_SP);
        text.add("    {\"addr\":\"0x%08X\",\"val\":\"0x%08X\"}%s\n", address, ctx.read32(address),
                 word + 1 < STACK_WORDS ? "," : "");
    }
    text.add("  ]\n}\n");
    text.write_file("psx_cps_exit_trace.json");
}
