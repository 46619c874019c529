#include "states/rewind.h"

#include "base/environment.h"
#include "base/osd.h"
#include "board/clock.h"
#include "board/guest_memory.h"
#include "drive/cdrom.h"
#include "gpu/gpu.h"
#include "movie/mdec.h"
#include "processor/interrupt_poll.h"
#include "processor/scheduler.h"
#include "states/menu_canvas.h"
#include "states/save_states.h"
#include "states/state_file.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <future>
#include <memory>
#include <string>
#include <utility>

enum { STRIP_WIDTH = 640, STRIP_HEIGHT = 176, TRIES_A_FRAME = 256 };
constexpr u32 MOVIE_CYCLES = 2878849;     // 85 ms
constexpr size_t MOVIE_BYTES = 512 << 10; // that a state grows by while the movie decoder holds a picture

struct SnapshotSlot {
    u32 key; // the frame it was taken in
    StateBytes blob;
    u32 picture[SLOT_PICTURE_WIDTH * SLOT_PICTURE_HEIGHT];
};

static i32 rewind_setting_on, rewind_on = -1; // -1 = not decided
static u32 rewind_setting_interval = 15, rewind_setting_depth = 50;
static u32 rewind_interval, rewind_fmv_interval, rewind_depth;

using SlotPointer = std::unique_ptr<SnapshotSlot>;
static std::vector<SlotPointer> rewind_table; // oldest first
static std::future<SlotPointer> fresh_slot;   // for the next snapshot, while there is room for more
static struct {
    u32 entry;
    bool ready, capture_pending;
    u32 frame, tries;
    i32 last_capture;
    i32 disc; // whose snapshots they are
} store;

static struct {
    bool open, load_pending, drawn;
    i32 selected, held, fade_direction; // -1 left, 1 right; -1 closing, 1 opening
    u32 load_key, next_repeat, fade_start;
    float fade;
    bool left, right, load, close; // as they were at the last look
} view;

static i32 count() { return (i32)rewind_table.size(); }

// Settings

template <size_t values> static u32 nearest(const u32 (&allowed)[values], i64 wanted) {
    return *std::ranges::min_element(allowed, {}, [wanted](u32 value) { return std::abs(value - wanted); });
}
static u32 nearest_interval(i64 frames) { return nearest({1, 4, 8, 12, 15}, frames); }
static u32 nearest_depth(i64 snapshots) { return nearest({50, 100, 150, 200}, snapshots); }

void rewind_snap_depth(u32 snapshots) {
    rewind_setting_depth = nearest_depth(snapshots);
    if (rewind_on >= 0) rewind_depth = rewind_setting_depth;
}

void rewind_snap_interval(u32 frames) {
    rewind_setting_interval = nearest_interval(frames);
    if (rewind_on >= 0) rewind_interval = rewind_setting_interval;
}

void rewind_set_setting(i32 on) {
    rewind_setting_on = on;
    if (rewind_on >= 0 && !env_text("PSX_REWIND")) rewind_on = on >= 1;
}

// A negative number counts as the largest.
static u32 env_within(const char* name, u32 lowest, u32 highest, u32 standard) {
    return env_text(name) ? std::clamp((u32)env_decimal(name, 0), lowest, highest) : standard;
}

int rewind_enabled() {
    if (rewind_on >= 0) return rewind_on;
    rewind_on = env_flag("PSX_REWIND", rewind_setting_on >= 1);
    rewind_interval = nearest_interval(env_within("PSX_REWIND_INTERVAL", 1, 60, rewind_setting_interval));
    rewind_fmv_interval = env_within("PSX_REWIND_FMV_INTERVAL", 1, 16, 4);
    rewind_depth = nearest_depth(env_within("PSX_REWIND_DEPTH", 4, 200, rewind_setting_depth));
    return rewind_on;
}

void rewind_shutdown() {
    rewind_table.clear();
    fresh_slot = {};
    store = {};
    view = {};
}

// New memory costs more when it is first touched than a whole snapshot does later, so a thread does that.
static void prepare_slot() {
    if (fresh_slot.valid() || rewind_table.size() >= rewind_depth) return;
    fresh_slot = std::async([bytes = savestate_size_max() + MOVIE_BYTES] {
        auto slot = std::make_unique<SnapshotSlot>();
        slot->blob.resize(bytes);
        slot->blob.clear();
        return slot;
    });
}

void rewind_init(u32 entry) {
    if (!rewind_enabled()) return;
    rewind_shutdown();
    store = {.entry = entry,
             .ready = true,
             .capture_pending = false,
             .frame = 0,
             .tries = 0,
             .last_capture = -1,
             .disc = cdrom_current_disc_index()};
    prepare_slot();
    fprintf(stderr, "vantrel: rewind on (interval=%u fmv=%u depth=%u ~%.1fs) — F8 / View / L3\n",
            rewind_interval, rewind_fmv_interval, rewind_depth, rewind_depth * rewind_interval / 60.0);
}

// Snapshots

static bool movie_or_music() {
    return gpu_is_colour24() || cdrom_playing_audio() ||
           (cycle_counter >= mdec_last_decode_cycle && cycle_counter - mdec_last_decode_cycle < MOVIE_CYCLES);
}

// What was played with another disc in the drive can't go on with this one.
static void follow_disc() {
    if (store.disc == cdrom_current_disc_index()) return;
    store.disc = cdrom_current_disc_index();
    rewind_table.clear();
    view.selected = 0;
    view.load_pending = view.drawn = false;
}

void rewind_capture_due() {
    if (!store.ready || !rewind_on) return;
    follow_disc();
    prepare_slot();
    if (view.load_pending) want_safe_point(1);
    if (view.open) return;
    const u32 frame = store.frame++;
    const u32 interval = movie_or_music() ? std::min(rewind_interval, rewind_fmv_interval) : rewind_interval;
    if (store.last_capture < 0 || frame - (u32)store.last_capture + 1 >= interval)
        store.capture_pending = true;
    store.tries = 0;
    if (store.capture_pending) want_safe_point(1);
}

// A full table gives its oldest place.
static SlotPointer free_slot() {
    if (rewind_table.size() < rewind_depth) {
        prepare_slot();
        return fresh_slot.get();
    }
    const auto kept = rewind_table.end() - rewind_depth + 1;
    SlotPointer slot = std::move(kept[-1]);
    rewind_table.erase(rewind_table.begin(), kept);
    return slot;
}

// Null when there is no memory left; rewind is off then, and gives back what it had.
static SlotPointer slot_or_off() {
    try {
        return free_slot();
    } catch (const std::exception&) {
        fprintf(stderr, "vantrel: rewind alloc failed — disabled\n");
        rewind_shutdown();
        rewind_on = 0;
        return nullptr;
    }
}

static void capture(CpuContext* cpu, u32 resume_hint) {
    static CpuContext machine;
    if (!savestate_context_at(cpu, resume_hint, &machine)) {
        store.tries++;
        return;
    }
    SlotPointer slot = slot_or_off();
    if (!slot) return;
    savestate_write(slot->blob, machine, bios_checksum, store.entry, false);
    slot->key = store.frame;
    sample_displayed_picture(slot->picture);
    rewind_table.push_back(std::move(slot));
    view.selected = count() - 1;
    view.drawn = false;
    store.last_capture = (i32)store.frame;
    store.capture_pending = false;
}

// The pc to go on at; 0 = the running game goes on.
static u32 load_snapshot(CpuContext* cpu) {
    view.load_pending = false;
    if (!hle_scheduler_enabled()) {
        fprintf(stderr, "vantrel: rewind load needs HLE scheduler\n");
        return 0;
    }
    const auto slot = std::ranges::find(rewind_table, view.load_key, [](const auto& s) { return s->key; });
    const u32 pc =
        slot == rewind_table.end() ? 0 : savestate_restore((*slot)->blob, bios_checksum, store.entry, cpu);
    osd_show_toast(pc ? "Rewind loaded" : "Rewind failed", 1200);
    if (!pc) return 0;
    savestate_post_load_reset(cpu);
    rewind_table.erase(slot + 1, rewind_table.end());
    view.selected = std::clamp(view.selected, 0, count() - 1);
    view.drawn = false;
    store.frame = view.load_key;
    store.last_capture = (i32)view.load_key;
    store.capture_pending = false;
    return pc;
}

bool rewind_forget_load() { return std::exchange(view.load_pending, false); }

bool rewind_is_waiting() {
    return view.load_pending || (store.capture_pending && store.tries < TRIES_A_FRAME && !view.open);
}

void rewind_service(CpuContext* cpu, u32 resume_hint) {
    if (!store.ready || !rewind_on || exception_state) return;
    if (view.load_pending) {
        if (const u32 pc = load_snapshot(cpu)) resume_after_state_restore(pc);
    } else if (store.capture_pending && !view.open) {
        capture(cpu, resume_hint);
    }
}

// The view

bool rewind_view_is_open() { return view.open; }

static void close_view() {
    view.open = false;
    view.fade_direction = -1;
    view.fade_start = 0;
}

int rewind_toggle_view() {
    if (!store.ready || !rewind_enabled()) {
        osd_show_toast("Rewind is off — enable it in Settings", 1800);
        return 0;
    }
    if (view.open) {
        close_view();
        return 1;
    }
    view.open = true;
    view.fade_direction = 1;
    view.fade_start = 0;
    view.held = 0;
    view.left = view.right = view.load = view.close = true; // what is held already doesn't act
    view.selected = std::max(count() - 1, 0);
    view.drawn = false;
    osd_show_toast(count() ? "Rewind" : "Rewind (no snaps yet)", 1200);
    return 1;
}

void rewind_seek(i32 delta) {
    if (!view.open || !delta || !count()) return;
    view.selected = std::clamp(view.selected + delta, 0, count() - 1);
    view.drawn = false;
}

static void begin_step(i32 direction, u32 now) {
    rewind_seek(direction);
    view.held = direction;
    view.next_repeat = now + 280;
}

void rewind_view_input(bool left, bool right, bool load, bool close, u32 now) {
    if (!view.open) return;
    const bool new_left = left && !view.left, new_right = right && !view.right;
    const bool new_load = load && !view.load, new_close = close && !view.close;
    view.left = left, view.right = right, view.load = load, view.close = close;
    const i32 direction = left ? -1 : right;
    if (new_close) return close_view();
    if (new_load) {
        if (!count()) return;
        view.load_key = rewind_table[(size_t)view.selected]->key;
        view.load_pending = true;
        want_safe_point(1);
        return close_view();
    }
    if (new_left) return begin_step(-1, now);
    if (new_right) return begin_step(1, now);
    if (!direction) view.held = 0;
    if (!direction || direction != view.held || (i32)(now - view.next_repeat) < 0) return;
    rewind_seek(direction);
    view.next_repeat = now + 70;
}

void rewind_fade_step(u32 now) {
    if (!view.fade_direction) return;
    if (!view.fade_start) view.fade_start = now ? now : 1;
    const float left = 1 - std::min((float)(now - view.fade_start) / 180, 1.0f), eased = 1 - left * left;
    const bool opening = view.fade_direction > 0;
    view.fade = opening ? eased : 1 - eased;
    if (eased < 0.999f) return;
    view.fade = opening;
    view.fade_direction = 0;
    view.fade_start = 0;
}

// The strip

enum : u32 {
    BACKGROUND = 0xE0101218,
    YELLOW = 0xFFFFD24D,
    LIGHT = 0xFFE8E8E8,
    HELP = 0xFFE2E5EB,
    GREY = 0xFF888888,
};

static void rewind_draw_button_icons(MenuCanvas& canvas) {
    canvas.fill(14, 161, 15, 5, 0xFFD7DCE6);
    canvas.fill(19, 156, 5, 15, 0xFFD7DCE6);
    for (i32 row = 0; row < 12; row++) {
        const i32 along = row * 10 / 11;
        canvas.fill(119 + along, 157 + row, 3, 1, 0xFF5FA8FF);
        canvas.fill(129 - along, 157 + row, 3, 1, 0xFF5FA8FF);
    }
    for (i32 y = -8; y <= 8; y++)
        for (i32 x = -8; x <= 8; x++)
            if (const i32 distance = x * x + y * y; distance >= 25 && distance <= 68)
                canvas.fill(224 + x, 163 + y, 1, 1, 0xFFFF6B6B);
}

static void draw_snapshot(MenuCanvas& canvas, i32 index) {
    const bool chosen = index == view.selected;
    const i32 x = (index - view.selected) * 106 + (index <= view.selected ? 260 : 284);
    const i32 y = chosen ? 20 : 28, width = chosen ? 120 : 96, height = chosen ? 90 : 72,
              frame = chosen ? 3 : 1;
    if (x >= STRIP_WIDTH - 1 || x + width < 0) return;
    canvas.fill(x - frame, y - frame, width + 2 * frame, height + 2 * frame, chosen ? YELLOW : 0xFF3A3A3A);
    canvas.picture(x, y, width, height, rewind_table[(size_t)index]->picture, SLOT_PICTURE_WIDTH,
                   SLOT_PICTURE_HEIGHT);
}

static void draw_strip(MenuCanvas canvas) {
    canvas.fill(0, 0, STRIP_WIDTH, STRIP_HEIGHT, BACKGROUND);
    canvas.text(12, 8, "REWIND", YELLOW);
    char text[64] = "NO SNAPSHOTS YET";
    if (count())
        snprintf(text, sizeof text, "%d / %d   F%u", view.selected + 1, count(),
                 rewind_table[(size_t)view.selected]->key);
    canvas.text(120, 8, text, count() ? LIGHT : GREY);
    rewind_draw_button_icons(canvas);
    canvas.text(36, 159, "SEEK", HELP);
    canvas.text(140, 159, "LOAD", HELP);
    canvas.text(240, 159, "CLOSE", HELP);
    snprintf(text, sizeof text, "%s %s", *osd_rewind_key ? osd_rewind_key : "ESC",
             *osd_rewind_key ? "MENU" : "CLOSE");
    canvas.text(512, 159, text, 0xFFAAAAAA);
    for (i32 index = 0; index < count(); index++) draw_snapshot(canvas, index);
}

float rewind_menu_render(const u32** pixels, i32* width, i32* height) {
    static u32 rewind_strip[STRIP_WIDTH * STRIP_HEIGHT];
    if (view.fade <= 0.01f) return 0;
    if (!view.drawn) draw_strip({rewind_strip, STRIP_WIDTH, STRIP_HEIGHT});
    view.drawn = true;
    *pixels = rewind_strip, *width = STRIP_WIDTH, *height = STRIP_HEIGHT;
    return view.fade;
}
