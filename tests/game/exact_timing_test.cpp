// Precise mode, and the replay of a function's device accesses, with compiled guest code
// against the interpreter.
#include "base/checksums.h"
#include "bios/bios_modules.h"
#include "board/guest_memory.h"
#include "board/interrupts.h"
#include "board/video_standard.h"
#include "bus/cycle_clock.h"
#include "bus/frame_clock.h"
#include "bus/instruction_cache.h"
#include "bus/memory_bus.h"
#include "bus/shadow_tape.h"
#include "game/sample_code.h"
#include "processor/interpreter.h"
#include "processor/interpreter_calls.h"
#include "processor/interrupt_poll.h"
#include "processor/power_on.h"
#include "processor/precise_slices.h"
#include "processor/recompiled/generated_module.h"
#include "recompiler/mips.h"
#include "support/bare_machine.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

using namespace sample_code;

// A BIOS whose exception handler notes the return address and acknowledges everything.
static std::vector<u32> interrupted_at;
static void note_interrupt(CpuContext* ctx, u32) {
    interrupted_at.push_back(ctx->cop0[COP0_EPC]);
    i_stat = 0;
}

namespace {

// When each instruction of a block begins, up to the one that leaves it.
struct Start {
    u32 pc, cycle;
};
std::vector<Start> time_block(u32 pc) {
    std::vector<Start> starts;
    const u64 begin = psx_current_cycle();
    for (u32 next;; pc = next) {
        starts.push_back({pc, (u32)(psx_current_cycle() - begin)});
        if (decode(interp_fetch(pc)).transfers()) return starts;
        psx_interp_step(&bare_cpu, pc, interp_fetch(pc), &next);
    }
}

void reset_data() {
    cpu_context_init(&bare_cpu);
    icache_reset();
    memset(guest_ram + 0x100000, 0, 0x40000);
    for (u32 n = 1; n < 32; n++)
        bare_cpu.gpr[n] = 0x80100000 + 0x1000 * n; // wherever it reads or writes, there is RAM
    bare_cpu.gpr[31] = RETURN_ADDRESS;
    bare_cpu.cop0[COP0_SR] = SR_IEC | SR_IM2;
}

bool stays_in_ram(u32 pc) {
    for (;; pc += 4) {
        const Instruction i = decode(interp_fetch(pc));
        const u32 coprocessor = i.word >> 26; // 0x10 may switch interrupts off, 0x12 computes for long
        if (i.op == Op::lui || i.op == Op::syscall || i.op == Op::break_ || coprocessor == 0x10 ||
            coprocessor == 0x12)
            return false;
        if (i.transfers()) return true;
    }
}

} // namespace

TEST(PreciseMode, an_interrupt_lands_at_the_instruction_of_compiled_code_where_it_is_due) {
    load();
    static const BiosImageInfo info{};
    static const GeneratedBiosModule backend{&info, note_interrupt, nullptr, nullptr, 0, nullptr, 0};
    psx_bios_backend_activate(&backend);
    i_mask = 1 << IRQ_VBLANK;
    u32 landed = 0;
    for (u32 n = 0; n < game_module->entry_count; n++) {
        const GameEntryRecord& entry = game_module->entry_table[n];
        if (!stays_in_ram(entry.address)) continue;
        if (!game_entry_pristine(entry.address)) continue; // one before it wrote into it
        precise_slice_enabled = 0;
        reset_data();
        const std::vector<Start> starts = time_block(entry.address);
        precise_slice_enabled = 1;
        refresh_plain_timing();
        for (size_t i = 1; i < starts.size(); i++) {
            if (starts[i].cycle == starts[i - 1].cycle) continue; // in the shadow of a load
            reset_data();
            interrupted_at.clear();
            psx_advance_cycles(10000); // past the pause behind the last interrupt
            schedule_next_event();
            set_frame_cycles(cycles_per_frame - starts[i].cycle);
            schedule_next_event();
            ASSERT_TRUE(game_entry_call(&bare_cpu, entry.address)) << std::hex << entry.address;
            ASSERT_FALSE(interrupted_at.empty()) << std::hex << starts[i].pc;
            ASSERT_EQ(interrupted_at[0], starts[i].pc) << std::hex << entry.address;
            landed++;
        }
    }
    EXPECT_GT(landed, 500u);
}

namespace {

struct Duration {
    u64 cycles;
    u32 result, lines; // and what the code has left in the cache
};

template <typename Run> Duration duration_of(Run run, const char* name, u32 a0, u32 a1) {
    load();
    icache_reset();
    refresh_plain_timing();
    const u64 start = psx_current_cycle();
    const u32 result = run(function(name), a0, a1);
    return {psx_current_cycle() - start, result, crc32((const u8*)icache_tags, sizeof icache_tags)};
}

} // namespace

// Hundreds of calls with loops, rows of stores, values that the geometry coprocessor lets wait for, and lines
// that take each other's place in the cache.
TEST(CompiledCode, takes_the_interpreters_time_to_the_cycle) {
    const struct {
        const char* name;
        u32 a0, a1;
    } calls[] = {{"draw_music", 3, 5},
                 {"race_draw_panel", 0x80100000, 7},
                 {"direction", 0x80100000, 7},
                 {"project_quad", 0x80100000, 0x80100100}};
    for (const auto& [name, a0, a1] : calls) {
        const Duration compiled = duration_of(call, name, a0, a1);
        const Duration interpreted = duration_of(interpret, name, a0, a1);
        EXPECT_EQ(compiled.cycles, interpreted.cycles) << name;
        EXPECT_EQ(compiled.result, interpreted.result) << name;
        EXPECT_EQ(compiled.lines, interpreted.lines) << name;
        EXPECT_GT(compiled.cycles, 100u) << name;
    }
}

// Sound registers and memory, in several functions.
struct Replay : testing::Test {
    u32 entry;
    void SetUp() override {
        load();
        entry = function("sound_start");
    }
    bool agrees(ShadowMismatch* mismatch) {
        EXPECT_TRUE(shadow_record_begin());
        interpret(entry);
        u32 count;
        EXPECT_TRUE(shadow_record_end(&count, nullptr));
        EXPECT_GT(count, 40u);
        return replay(mismatch);
    }
    bool replay(ShadowMismatch* mismatch) {
        EXPECT_TRUE(shadow_replay_begin());
        for (u32 pc = (call_start(), entry); pc != RETURN_ADDRESS; pc = bare_cpu.resume_pc)
            if (!game_entry_call(&bare_cpu, pc)) return ADD_FAILURE(), false;
        return shadow_replay_end(nullptr, mismatch);
    }
    static void call_start() {
        bare_cpu.gpr[29] = 0x801FFF00;
        bare_cpu.gpr[31] = RETURN_ADDRESS;
    }
};

TEST_F(Replay, compiled_code_touches_the_devices_as_the_interpreter_did) {
    ShadowMismatch mismatch;
    EXPECT_TRUE(agrees(&mismatch)) << mismatch.kind << std::hex << " " << mismatch.address;
}

TEST_F(Replay, any_changed_store_is_caught) {
    u32 changed = 0;
    const GameCodeRange& range = game_module->code_ranges[game_entry_find(entry)->first_range];
    for (u32 pc = entry; pc < range.start + range.length; pc += 4) {
        const u32 word = psx_read32(pc);
        if (decode(word).op != Op::sh) continue;
        ShadowMismatch mismatch;
        psx_write32(pc, word ^ 4); // another register of the same device
        EXPECT_TRUE(shadow_record_begin());
        interpret(entry);
        EXPECT_TRUE(shadow_record_end(nullptr, nullptr));
        psx_write32(pc, word);
        EXPECT_FALSE(replay(&mismatch)) << std::hex << pc;
        EXPECT_EQ(mismatch.kind, 2u);
        EXPECT_EQ(mismatch.seen ^ mismatch.expected, 4u);
        changed++;
    }
    EXPECT_GT(changed, 10u);
}
