#include "states/self_check.h"

#include "base/environment.h"
#include "base/host_services.h"
#include "board/clock.h"
#include "board/interrupts.h"
#include "bus/frame_clock.h"
#include "bus/memory_bus.h"
#include "bus/shadow_tape.h"
#include "ports/memory_cards.h"
#include "ports/pads.h"
#include "processor/idle_skip.h"
#include "processor/interrupt_poll.h"
#include "processor/recompiled/abi_table.h"
#include "processor/recompiled/code_guards.h"
#include "processor/recompiled/native_overlays.h"
#include "processor/scheduler.h"
#include "sound/cd_audio_ring.h"
#include "states/machine_digest.h"
#include "states/save_states.h"
#include "states/state_file.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

enum Phase : u32 { OFF, WAITING, ARMED, RECORDING, LOAD_DUE, REPLAYING }; // of selfcheck_phase
enum Pass : u32 { PRIMING, FIRST, COLD, WARM };
enum { LONGEST_SPAN = 120, FIRST_WINDOW = 900, PATIENCE = 10 }; // frames
using ull = unsigned long long;

static struct {
    u32 interval, span, prime, mash_rate;
    bool fault, mash;
} settings;

struct PadRecord {
    u16 buttons;
    u8 sticks[4];
    int analog;
};
struct FrameRecord {
    MachineDigest digest;
    u32 gpr[32], pc, frame_cycles;
    u64 cycle, host_frame;
};

struct Mismatches {
    u32 count, first;
    char parts[DIGEST_TEXT]; // of the first
};

static CpuContext* machine;
static u32 game_entry;
static u32 boundary, next_window, deadline; // frames since the start
static u32 passed, failed, mash_edges;

static struct {
    u32 number;
    StateBytes snapshot;
    CdAudioRing music; // on its way to the sound processor; no part of a state
    u64 frame;         // frame_number at the snapshot
    u32 index;         // frame within the window
    u32 prime_left;
    Pass pass;
    PadRecord pads_before[2], pads[LONGEST_SPAN][2];
    FrameRecord recorded[LONGEST_SPAN], reference[LONGEST_SPAN]; // the play itself, and the pass before
    FrameRecord loaded;                                          // right after the first load
    Mismatches drift, cold, warm;
} window;

static struct {
    u32 state, hold, boundary;
    u16 buttons;
} mash;

bool selfcheck_in_window() { return selfcheck_phase >= ARMED; }
bool selfcheck_compares() { return selfcheck_phase >= RECORDING; }
bool selfcheck_is_replaying() { return selfcheck_phase >= LOAD_DUE; }
bool selfcheck_is_waiting() { return selfcheck_phase == ARMED || selfcheck_phase == LOAD_DUE; }

static u32 env_clamped(const char* name, u32 standard, u32 lowest, u32 highest) {
    const char* text = env_text(name);
    return text ? (u32)std::clamp<ull>(strtoull(text, nullptr, 10), lowest, highest) : standard;
}

void selfcheck_init(CpuContext* cpu, u32 entry) {
    selfcheck_phase = OFF;
    if (!env_flag("PSX_RB_SELFCHECK", 0)) return;
    if (!hle_scheduler_enabled()) {
        fprintf(stderr, "vantrel: selfcheck disabled — requires the HLE scheduler (rewind longjmp)\n");
        return;
    }
    machine = cpu, game_entry = entry;
    settings = {.interval = env_clamped("PSX_RB_SELFCHECK_INTERVAL", 600, 120, 1000000),
                .span = env_clamped("PSX_RB_SELFCHECK_SPAN", 32, 4, LONGEST_SPAN),
                .prime = env_clamped("PSX_RB_SELFCHECK_PRIME", 1, 0, 4),
                .mash_rate = env_clamped("PSX_RB_SELFCHECK_MASH_RATE", 75, 1, 100),
                .fault = env_clamped("PSX_RB_SELFCHECK_FAULT", 0, 0, 1) != 0,
                .mash = env_clamped("PSX_RB_SELFCHECK_MASH", 0, 0, 1) != 0};
    const u32 seed = env_clamped("PSX_RB_SELFCHECK_MASH_SEED", 12648430, 1, ~0u);
    mash = {.state = seed, .hold = 0, .boundary = ~0u, .buttons = 0xFFFF};
    boundary = passed = failed = mash_edges = window.number = 0;
    next_window = FIRST_WINDOW;
    if (settings.mash) memcard_keep_files(); // random buttons could overwrite the player's saves
    if (idle_skip_enabled()) fprintf(stderr, "vantrel: selfcheck — idle_skip forced off\n");
    selfcheck_phase = WAITING;
    fprintf(stderr,
            "vantrel: selfcheck enabled interval=%u span=%u fault=%d prime=%u mash=%d rate=%u seed=%u\n",
            settings.interval, settings.span, settings.fault, settings.prime, settings.mash,
            settings.mash_rate, seed);
}

// Input

static void read_pads(PadRecord (&pads)[2]) {
    for (u32 port = 0; port < 2; port++) {
        pads[port].buttons = pad_get_buttons(port);
        pad_get_sticks(port, pads[port].sticks);
        pads[port].analog = pad_get_wanted_analog_mode(port);
    }
}

static void hold_pads(const PadRecord (&pads)[2]) {
    for (u32 port = 0; port < 2; port++) {
        const u8* sticks = pads[port].sticks;
        pad_set_buttons(port, pads[port].buttons);
        pad_set_sticks(port, sticks[0], sticks[1], sticks[2], sticks[3]);
        pad_request_analog_mode(port, pads[port].analog);
    }
}

static u32 step(u32 x) { // xorshift
    x ^= x << 13;
    x ^= x >> 17;
    x ^= x << 5;
    return x ? x : 0xA5A5A5A5;
}

static u16 random_buttons(u32& state) {
    static const u16 buttons[] = {0x10,   0x40,   0x80,  0x20,  0x1000, 0x2000,
                                  0x4000, 0x8000, 0x400, 0x800, 0x100,  0x200};
    constexpr u16 START = 0x08;
    u16 pressed = 0;
    for (u32 picks = state % 3 + 1; picks; picks--) {
        state = step(state);
        pressed |= buttons[state % std::size(buttons)];
    }
    state = step(state);
    if (state % 100 <= 7) pressed |= START;
    return (u16)~pressed;
}

static void draw_buttons() {
    const u32 draw = step(mash.state);
    mash.state = step(draw);
    u16 buttons = 0xFFFF;
    if (draw % 100 < settings.mash_rate) {
        buttons = random_buttons(mash.state);
        mash.state = step(mash.state);
    }
    mash.hold = mash.state % 3 + (buttons != 0xFFFF);
    mash_edges += buttons != mash.buttons;
    mash.buttons = buttons;
}

int selfcheck_mash_input(u16* buttons) {
    if (!settings.mash || selfcheck_phase == OFF || selfcheck_is_replaying()) return 0;
    if (mash.boundary != boundary) {
        mash.boundary = boundary;
        if (mash.hold)
            mash.hold--;
        else
            draw_buttons();
    }
    *buttons = mash.buttons;
    return 1;
}

// Comparing

static FrameRecord look_at_machine() {
    FrameRecord record = {.digest = digest_machine(*machine),
                          .gpr = {},
                          .pc = machine->resume_pc,
                          .frame_cycles = get_frame_cycles(),
                          .cycle = psx_current_cycle(),
                          .host_frame = frame_number};
    memcpy(record.gpr, machine->gpr, sizeof record.gpr);
    return record;
}

// Answers whether it is the first difference of its kind.
static bool compare(const FrameRecord& expected, const FrameRecord& actual, Mismatches& found,
                    char (&parts)[DIGEST_TEXT]) {
    if (!digest_differences(expected.digest, actual.digest, parts) || found.count++) return false;
    found.first = window.index;
    memcpy(found.parts, parts, sizeof parts);
    return true;
}

static void print_register_differences(const FrameRecord& expected, const FrameRecord& actual,
                                       const char* where) {
    constexpr int MOST = 12;
    char text[512] = "(none)";
    int count = 0;
    for (size_t r = 0, length = 0; r < 32 && count < MOST; r++)
        if (expected.gpr[r] != actual.gpr[r])
            length += (size_t)snprintf(text + length, sizeof text - length, "%sr%d=%08x/%08x",
                                       count++ ? " " : "", (int)r, expected.gpr[r], actual.gpr[r]);
    fprintf(stderr, "vantrel: selfcheck win#%u %s gpr_diff n=%d %s%s\n", window.number, where, count, text,
            count == MOST ? " ..." : "");
}

static void print_divergence(const FrameRecord& was, const FrameRecord& is, const char* parts) {
    const u32 *a = was.digest.parts, *b = is.digest.parts;
    fprintf(
        stderr,
        "vantrel: selfcheck win#%u DIVERGE idx=%u parts=%s core=%08x/%08x ram=%08x/%08x cpu=%08x/%08x clk=%08x/%08x av=%08x/%08x cd=%08x/%08x sioT=%08x/%08x cyc=%llu/%llu d_cyc=%lld csv=%u/%u host_f=%llu raw_pc=%08x/%08x\n",
        window.number, window.index, parts, a[DIGEST_CORE], b[DIGEST_CORE], a[DIGEST_RAM], b[DIGEST_RAM],
        a[DIGEST_CPU], b[DIGEST_CPU], a[DIGEST_CLOCK], b[DIGEST_CLOCK], a[DIGEST_PICTURE], b[DIGEST_PICTURE],
        a[DIGEST_DRIVE], b[DIGEST_DRIVE], a[DIGEST_TRANSFER], b[DIGEST_TRANSFER], (ull)was.cycle,
        (ull)is.cycle, (long long)(is.cycle - was.cycle), was.frame_cycles, is.frame_cycles,
        (ull)frame_number, was.pc, is.pc);
}

static void compare_frame(const FrameRecord& frame) {
    char parts[DIGEST_TEXT], where[32];
    FrameRecord& reference = window.reference[window.index];
    if (window.pass == FIRST) {
        compare(window.recorded[window.index], frame, window.drift, parts);
    } else if (window.pass == COLD) {
        if (compare(reference, frame, window.cold, parts)) {
            fprintf(stderr, "vantrel: selfcheck win#%u COLD idx=%u parts=%s raw_pc=%08x/%08x\n",
                    window.number, window.index, parts, reference.pc, frame.pc);
            snprintf(where, sizeof where, "cold idx=%u", window.index);
            print_register_differences(reference, frame, where);
            irqctx_ring_print_last(where);
        }
    } else {
        const bool first = compare(reference, frame, window.warm, parts);
        if (*parts) print_divergence(reference, frame, parts);
        if (first) {
            snprintf(where, sizeof where, "idx=%u", window.index);
            print_register_differences(reference, frame, where);
            irqctx_ring_print_last(where);
        }
    }
    reference = frame;
}

static void print_first_load(const FrameRecord& now) {
    const u32* parts = now.digest.parts;
    fprintf(
        stderr,
        "vantrel: selfcheck win#%u replay#1 begin pc=0x%08x span=%u post_load core=%08x ram=%08x cpu=%08x clk=%08x cyc=%llu host_f=%llu ovl=%d freeze=%d\n",
        window.number, now.pc, settings.span, parts[DIGEST_CORE], parts[DIGEST_RAM], parts[DIGEST_CPU],
        parts[DIGEST_CLOCK], (ull)now.cycle, (ull)now.host_frame, host_nesting.running.native_entry != 0,
        native_freeze_get());
}

static void compare_load(const FrameRecord& now) {
    char parts[DIGEST_TEXT];
    const u32 *a = window.loaded.digest.parts, *b = now.digest.parts;
    const u32 different = digest_differences(window.loaded.digest, now.digest, parts);
    fprintf(
        stderr,
        "vantrel: selfcheck win#%u replay#%d begin pc=0x%08x span=%u post_load %s parts=%s core=%08x/%08x ram=%08x/%08x cpu=%08x/%08x clk=%08x/%08x cyc=%llu/%llu host_f=%llu/%llu ovl=%d freeze=%d\n",
        window.number, (int)window.pass, now.pc, settings.span, different ? "MISMATCH" : "MATCH",
        different ? parts : "-", a[DIGEST_CORE], b[DIGEST_CORE], a[DIGEST_RAM], b[DIGEST_RAM], a[DIGEST_CPU],
        b[DIGEST_CPU], a[DIGEST_CLOCK], b[DIGEST_CLOCK], (ull)window.loaded.cycle, (ull)now.cycle,
        (ull)window.loaded.host_frame, (ull)now.host_frame, host_nesting.running.native_entry != 0,
        native_freeze_get());
    if (different)
        print_register_differences(window.loaded, now, "post_load");
    else if (memcmp(window.loaded.gpr, now.gpr, sizeof now.gpr) != 0)
        print_register_differences(window.loaded, now, "post_load_gpr");
    if (window.loaded.pc != now.pc)
        fprintf(stderr, "vantrel: selfcheck win#%u post_load PC 0x%08x vs 0x%08x\n", window.number,
                window.loaded.pc, now.pc);
}

// Windows

static void end_window() {
    StateBytes().swap(window.snapshot);
    native_freeze_set(0);
    selfcheck_phase = WAITING;
    next_window = boundary + settings.interval;
}

static void abort_window(const char* reason) {
    fprintf(stderr, "vantrel: selfcheck win#%u aborted (%s)\n", window.number, reason);
    end_window();
}

static void report_window() {
    const u32 span = settings.span;
    const Mismatches &drift = window.drift, &cold = window.cold, &warm = window.warm;
    char drifted[64 + DIGEST_TEXT], edges[32] = "";
    snprintf(drifted, sizeof drifted, "restore-drift %u/%u", drift.count, span);
    if (drift.count)
        snprintf(drifted, sizeof drifted, "restore-drift %u/%u (first idx=%u parts=%s)", drift.count, span,
                 drift.first, drift.parts);
    if (settings.mash) snprintf(edges, sizeof edges, " mash_edges=%u", mash_edges);
    (warm.count ? failed : passed)++;
    if (warm.count)
        fprintf(
            stderr,
            "vantrel: selfcheck win#%u FAIL warm-resim(#2vs#3) mismatched=%u/%u first_idx=%u; cold(#1vs#2) mismatched=%u/%u first_idx=%u; %s (pass=%u fail=%u)%s\n",
            window.number, warm.count, span, warm.first, cold.count, span, cold.first, drifted, passed,
            failed, edges);
    else
        fprintf(
            stderr,
            "vantrel: selfcheck win#%u PASS warm-resim(#2vs#3) %u/%u; cold(#1vs#2) mismatched=%u/%u; %s (pass=%u fail=%u)%s\n",
            window.number, span, span, cold.count, span, drifted, passed, failed, edges);
}

static void wait_for_safe_point(Phase phase) {
    selfcheck_phase = phase;
    deadline = boundary + PATIENCE;
    want_safe_point(1);
}

static void begin_window() {
    window.number++;
    window.drift = window.cold = window.warm = {};
    window.prime_left = settings.prime;
    window.pass = settings.prime ? PRIMING : FIRST;
    native_freeze_set(1); // compiled code that arrives halfway would be a difference
    wait_for_safe_point(ARMED);
}

static void record_frame() {
    read_pads(window.pads[window.index]);
    window.recorded[window.index] = look_at_machine();
    if (++window.index == settings.span) wait_for_safe_point(LOAD_DUE);
}

static void end_priming_pass() {
    if (--window.prime_left) {
        fprintf(stderr, "vantrel: selfcheck win#%u ambient-prime pass done (%u left)\n", window.number,
                window.prime_left);
        return;
    }
    fprintf(stderr, "vantrel: selfcheck win#%u ambient-prime done — starting counted resims\n",
            window.number);
    window.pass = FIRST;
}

// Shows that a difference would be found.
static void inject_fault() {
    const u32 index = settings.span / 2;
    window.reference[index].digest.parts[DIGEST_RAM] ^= 1;
    fprintf(stderr, "vantrel: selfcheck win#%u fault injected idx=%u\n", window.number, index);
}

static void end_pass() {
    if (window.pass == WARM) {
        report_window();
        return end_window();
    }
    if (window.pass == FIRST && settings.fault) inject_fault();
    if (window.pass == PRIMING)
        end_priming_pass();
    else
        window.pass = (Pass)(window.pass + 1);
    wait_for_safe_point(LOAD_DUE);
}

static void replay_frame() {
    hold_pads(window.pads[window.index]);
    if (window.pass != PRIMING) compare_frame(look_at_machine());
    if (++window.index == settings.span) end_pass();
}

void selfcheck_frame() {
    if (selfcheck_phase == OFF) return;
    boundary++;
    const bool player_asks = savestate_request_waits(), late = boundary > deadline;
    switch (selfcheck_phase) {
    case WAITING:
        if (boundary >= next_window && !player_asks) begin_window();
        break;
    case ARMED:
        if (late) abort_window("no BB-edge save opportunity");
        break;
    case RECORDING: player_asks ? abort_window("user savestate during record") : record_frame(); break;
    case LOAD_DUE:
        if (player_asks)
            abort_window("user savestate during replay");
        else if (late)
            abort_window("no BB-edge load opportunity");
        break;
    default: player_asks ? abort_window("user savestate during replay") : replay_frame(); break;
    }
}

// An interrupt that is about to be taken would come at another instruction after a load.
static bool interrupt_near() { return i_stat & i_mask || irq_recheck_deadline > psx_current_cycle(); }

static void take_snapshot(CpuContext* cpu, u32 resume_hint) {
    static CpuContext context;
    if (interrupt_near() || !savestate_context_at(cpu, resume_hint, &context)) return;
    savestate_write(window.snapshot, context, bios_checksum, game_entry, false);
    window.music = cd_audio_ring;
    window.frame = frame_number;
    window.index = 0;
    read_pads(window.pads_before);
    selfcheck_phase = RECORDING;
    fprintf(stderr,
            "vantrel: selfcheck win#%u snap boundary=%u pc=0x%08x bytes=%zu span=%u csv=%u host_f=%llu%s\n",
            window.number, boundary, context.resume_pc, window.snapshot.size(), settings.span,
            get_frame_cycles(), (ull)frame_number, context.resume_pc == resume_hint ? "" : " (picked)");
}

// What the host has seen of the machine doesn't go back with it.
static void print_before_load() {
    KblessStats kernel;
    kbless_stats(&kernel);
    fprintf(
        stderr,
        "vantrel: selfcheck win#%u load ambient pre pass=%d via=poll dirty_resume=%08x irq_resume=%08x irq_chk_pc=%08x irq_chk_cyc=%llu tot_chk=%llu fast_m=%u code_gen=%u stores=%llu irqctx=%llu ls_sup=%d ls_mode=%d idle_skip=%d ovl=%d txt_div=%u kb_clean=%llu kb_mism=%llu\n",
        window.number, (int)window.pass, dirty_resume, checkpoint_target_pc, irq_chk_pc, (ull)irq_chk_cyc,
        (ull)tot_chk, fast_m, code_page_generation, (ull)guest_store_count, (ull)irq_poll_counters.delivered,
        poll_depth, shadow_state, idle_skip_enabled(), host_nesting.running.native_entry != 0,
        text_divergence_count_get(), (ull)kernel.blessed, (ull)kernel.rejected);
}

// The pc to go on at; 0 = the running game goes on.
static u32 load_snapshot(CpuContext* cpu) {
    print_before_load();
    const u32 pc = savestate_restore(window.snapshot, bios_checksum, game_entry, cpu);
    if (!pc) {
        abort_window("snap load failed");
        return 0;
    }
    cd_audio_ring = window.music;
    frame_number = window.frame;
    hold_pads(window.pads_before);
    window.index = 0;
    selfcheck_phase = REPLAYING;
    if (window.pass == PRIMING) {
        fprintf(stderr, "vantrel: selfcheck win#%u ambient-prime begin pc=0x%08x span=%u via=poll\n",
                window.number, pc, settings.span);
        return pc;
    }
    const FrameRecord now = look_at_machine();
    if (window.pass == FIRST) {
        window.loaded = now;
        print_first_load(now);
    } else {
        compare_load(now);
    }
    return pc;
}

void selfcheck_service(CpuContext* cpu, u32 resume_hint) {
    if (selfcheck_phase == ARMED) take_snapshot(cpu, resume_hint);
    if (selfcheck_phase != LOAD_DUE) return;
    const u32 pc = load_snapshot(cpu);
    if (!pc) return;
    selfcheck_post_load_reset(cpu);
    resume_after_state_restore(pc);
}
