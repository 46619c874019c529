// Widescreen placement of 2D elements. A fixed display ratio squashes sprites and HUD pieces toward an anchor
// column; an adaptive one widens full-screen pieces and moves HUD pieces into the margins.
#include "gpu/widescreen_hooks.h"

#include "base/host_services.h"
#include "board/guest_memory.h"
#include "board/report_text.h"
#include "gpu/display.h"
#include "gpu/gpu_state.h"
#include "gpu/hud_analysis.h"
#include "gpu/widescreen.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

WidescreenHookSettings widescreen_hook_settings;
static WidescreenHookSettings& settings = widescreen_hook_settings;
SpriteTag sprite_tags[SPRITE_TAGS];
i32 hud_copy_pass = -1;

int gpu_set_hud_shift_all(int on) { return settings.hud_shift_all = on != 0; }
int gpu_set_hud_keep_tagged(int on) { return settings.hud_keep_tagged = on != 0; }
int gpu_set_nw_first_packets(int on) { return settings.nw_first_packets = on != 0; }
// With a percent of 0 or less, nw_edge_factor goes by the ratio of the two widths instead.
void gpu_set_nw_skip_textured(int on, int percent) {
    settings.nw_skip_textured_polygons = on != 0;
    settings.nw_edge_percent = percent;
}

// The top three address bits are dropped here, while is_hud_packet compares the packet's source as
// it is. With both limits 0 no source lies in the range.
void gpu_set_hud_source_range(u32 lo, u32 hi) {
    settings.hud_source_lo = lo & 0x1FFFFFFF;
    settings.hud_source_hi = hi & 0x1FFFFFFF;
}

void gpu_set_gameplay_state(u32 addr, const u32* values, int count) {
    // Null values or a count below 1 clear the condition. The address then becomes 0 as well, so
    // gpu_in_gameplay_state asks about the split screen alone, and copying 0 words leaves a null
    // pointer unread.
    settings.gameplay_state_count = values ? std::clamp(count, 0, 16) : 0;
    settings.gameplay_state_addr = settings.gameplay_state_count ? addr : 0;
    std::copy_n(values, settings.gameplay_state_count, settings.gameplay_state_values);
}

// The two widescreen modes, each off while the game shows a 2D screen.
static bool squashes() { return widescreen_ratio_num != widescreen_ratio_den && !widescreen_is_2d_screen(); }
static bool widens() { return widescreen_mode == 2 && !widescreen_is_2d_screen(); }

// Brings an address to the form in which tags are stored and looked up: mirrors fold together and
// the two low bits go. With a RAM mask of 0x1FFFFF, 0x80012346 becomes 0x12344.
static u32 ram_word(u32 address) { return address & guest_ram_mask & 0x7FFFFC; }
u32 gpu_packet_address() { return ram_word((u32)gpu_packet_source); }

static const SpriteTag* find_tag(u32 address) {
    // A free slot doesn't end the search, so all probes are tried. The unsigned difference accepts
    // ages 0 to 2, also where the frame number wraps around.
    for (u32 probe = 0; probe < SPRITE_TAG_PROBES; probe++) {
        const SpriteTag& tag = sprite_tags[(address / 4 + probe) % SPRITE_TAGS];
        if (tag.address == address && (u32)frame_number - tag.frame <= 2) return &tag;
    }
    return nullptr;
}

// Where no slot is free, an old tag makes room, else the first.
void gpu_tag_sprite(u32 packet, i32 anchor) {
    const u32 address = ram_word(packet), frame = (u32)frame_number;
    const auto slot = [=](u32 probe) -> SpriteTag& {
        return sprite_tags[(address / 4 + probe) % SPRITE_TAGS];
    };
    SpriteTag* taken = nullptr;
    // An address of 0 marks a free slot. A packet that is tagged again reuses its own slot, which
    // replaces both anchor and frame.
    for (u32 probe = 0; probe < SPRITE_TAG_PROBES && !taken; probe++)
        if (!slot(probe).address || slot(probe).address == address) taken = &slot(probe);
    // Ages above 2 are those that find_tag no longer accepts, so no tag in use is lost here. Slot
    // 0 is left out because it is the last resort, where even a fresh tag is overwritten.
    for (u32 probe = SPRITE_TAG_PROBES - 1; probe > 0 && !taken; probe--)
        if (frame - slot(probe).frame > 2) taken = &slot(probe);
    if (!taken) taken = &slot(0);
    *taken = {address, frame, anchor};
    gpu_bookkeeping.scene.sprite_tag_frame = frame;
}

// Tags stand at the list node in front of the packet, or at the packet itself.
static const SpriteTag* packet_tag() {
    // -1 stands for a packet without a guest address. It has to be caught before the subtraction,
    // because ram_word would turn it into an ordinary RAM address.
    if (gpu_packet_source == -1) return nullptr;
    const SpriteTag* tag = find_tag(ram_word((u32)gpu_packet_source - 4));
    return tag ? tag : find_tag(gpu_packet_address());
}

int nw_packet_tagged() { return widescreen_mode && packet_tag(); }

NativeWideFilter nw_filter;

u32 gpu_nw_counters_take() {
    nw_filter.last_selected = std::exchange(nw_filter.selected, 0);
    return nw_filter.last_selected_untagged = std::exchange(nw_filter.selected_untagged, 0);
}

static void note_packet_source() {
    const u32 source = (u32)gpu_packet_source, frame = (u32)frame_number;
    if (gpu_packet_source == -1) return;
    // The limits start crossed over, so a frame's first packet sets both. Packets without an
    // address start no new frame, and the range of the last frame that had one stays readable.
    if (nw_filter.frame != frame) nw_filter.lowest_source = ~0u, nw_filter.highest_source = 0;
    nw_filter.frame = frame;
    nw_filter.lowest_source = std::min(nw_filter.lowest_source, source);
    nw_filter.highest_source = std::max(nw_filter.highest_source, source);
}

static bool filter_selects(bool tagged) {
    const u32 command = gpu.gp0_fifo[0] >> 24, source = (u32)gpu_packet_source;
    // Polygons count by their texture bit (0x24 to 0x27, 0x2C to 0x2F and so on), rectangles only
    // where the packet carries their size.
    const bool textured = (command & 0xE4) == 0x24 || (command >= 0x64 && command <= 0x67);
    switch (nw_filter.mode) {
    case NW_SOURCE: return source >= nw_filter.lo && source <= nw_filter.hi;
    case NW_CLUT: return textured && gpu.gp0_fifo[2] >> 16 == nw_filter.value;
    case NW_TEXPAGE: return textured && (gpu.gp0_fifo[4] >> 16 & 0x1FF) == (nw_filter.value & 0x1FF);
    case NW_TAGGED: return tagged;
    case NW_TEXTURED_UNTAGGED: return textured && !tagged;
    case NW_TEXTURED: return textured;
    case NW_NOT_TEXTURED: return !textured;
    default: return true;
    }
}

static int filtered_selection() {
    const bool tagged = nw_packet_tagged(), selected = filter_selects(tagged);
    nw_filter.selected += selected;
    nw_filter.selected_untagged += selected && !tagged;
    return selected;
}

int nw_primitive_selected() {
    // Noted before any decision, so that the range also covers packets that aren't selected.
    note_packet_source();
    if (nw_filter.mode) return filtered_selection();
    // This comes before the shaded polygon test, so textured polygons answer 2 during the whole
    // frame, not just at its start.
    if (settings.nw_skip_textured_polygons && (gpu.gp0_fifo[0] & 0xE4000000) == 0x24000000) return 2;
    const bool shaded_polygon_seen = gpu_bookkeeping.scene.shaded_polygon_frame == (u32)frame_number;
    if (shaded_polygon_seen) return 0;
    return settings.nw_first_packets || nw_packet_tagged();
}

float nw_edge_factor(i32 wide_width, i32 base_width) {
    // A percentage of 120 gives 1.2. Without one, a wide width of 512 over a base of 384 gives
    // 1.33, for which the base mustn't be 0.
    return settings.nw_edge_percent > 0 ? (float)settings.nw_edge_percent / 100
                                        : (float)wide_width / (float)base_width;
}

int gpu_in_gameplay_state() {
    const SplitScreen& split = gpu_bookkeeping.split;
    // Both halves of a split screen must have an age of 8 or less, whatever the game's own word
    // says. Without an address or values that alone is enough.
    if (split.left_age > 8 || split.right_age > 8) return 0;
    if (!settings.gameplay_state_addr || !settings.gameplay_state_count) return 1;
    const u32* values = settings.gameplay_state_values;
    const u32* end = values + settings.gameplay_state_count;
    return std::find(values, end, report_word_at(settings.gameplay_state_addr)) != end;
}

void gpu_gameplay_state_report(int* in_state, int* left_age, int* right_age) {
    if (in_state) *in_state = gpu_in_gameplay_state();
    if (left_age) *left_age = gpu_bookkeeping.split.left_age;
    if (right_age) *right_age = gpu_bookkeeping.split.right_age;
}

int gpu_packet_tag_lookup(const PacketTag table[PACKET_TAGS], u32 address, u32 words, u32 frame, i32* value) {
    for (u32 probe = 0; probe < 8; probe++) {
        const PacketTag& tag = table[(address / 4 + probe) % PACKET_TAGS];
        // The guest may build another packet at the same address, so length and hash must agree
        // too. The hash comes last, as it reads the whole packet. The value is written only on a
        // match.
        if (!tag.valid || tag.address != address || tag.words != words || frame - tag.frame >= 3) continue;
        if (tag.hash != hud_packet_hash(gpu.gp0_fifo, words)) continue;
        *value = tag.value;
        return 1;
    }
    return 0;
}

// No game hook gives packets a shift of their own.
int gpu_packet_shift(int* out) {
    *out = 0;
    return 0;
}

static bool is_hud_packet() {
    // Counts packets without a guest address too, which the source range below can't.
    if (settings.hud_shift_all) return true;
    const u32 source = (u32)gpu_packet_source;
    return gpu_packet_source != -1 && source >= settings.hud_source_lo && source < settings.hud_source_hi;
}

// HUD pieces in the left or right third of the screen move out to its edge.
int gpu_hud_edge_shift(int x, int w) {
    if (!widens()) return 0;
    const int margin = std::max(widescreen_margin(), 0);
    int shift;
    if (gpu_packet_shift(&shift)) return shift;
    if (!is_hud_packet()) return 0;
    // Where the game has an anchor address, tagged sprites stay out of the shift unless the
    // setting lets them move too.
    if (widescreen_sprite_anchor_addr && !settings.hud_keep_tagged && nw_packet_tagged()) return 0;
    // Six times the piece's centre is compared with thirds of the width, which avoids fractions.
    // With a base of 320 and a width of 20, x = 250 gives 1560, above 1280, and moves right; x =
    // 10 gives 120, below 640, and moves left; x = 150 gives 960 and stays.
    const int centre = 3 * (2 * (x - widescreen_display_x_origin()) + w), base = widescreen_base_width();
    return centre > 4 * base ? margin : centre < 2 * base ? -margin : 0;
}

void gpu_widescreen_margins(WidescreenMargins* out) {
    const i32 margin = widens() ? widescreen_margin() : 0;
    *out = {margin, margin, 0, 0};
}

int quad_is_axis_rect(const int xs[4], const int ys[4]) {
    const auto [left, right] = std::minmax({xs[0], xs[1], xs[2], xs[3]});
    const auto [top, bottom] = std::minmax({ys[0], ys[1], ys[2], ys[3]});
    int corners = 0; // one bit each
    for (int i = 0; i < 4; i++) {
        if ((xs[i] != left && xs[i] != right) || (ys[i] != top && ys[i] != bottom)) return 0;
        // A flat box has a vertex at both ends of an axis at once.
        for (int corner = 0; corner < 4; corner++)
            if (xs[i] == (corner & 1 ? right : left) && ys[i] == (corner & 2 ? bottom : top))
                corners |= 1 << corner;
    }
    // The order of the vertices doesn't matter, but two on the same corner of a real box leave
    // another corner's bit unset, and the quad fails.
    return corners == 15;
}

int gpu_wide_area_extension() {
    if (!widens()) return 0;
    DisplayGeometry display;
    get_display_geometry(&display);
    int x, width;
    if (widescreen_native_wide_span(&x, &width, nullptr, nullptr) && width > 0 && display.height > 0 &&
        drawing_area_meets_display(x, width))
        return widescreen_margin();
    if (!display.colour24 && !display.display_off && display.width > 0 && display.height > 0 &&
        drawing_area_meets_display(display.x, display.width))
        return widescreen_margin();
    // An area that meets neither may still belong to a buffer that was displayed shortly before.
    // Here its left edge must match exactly.
    const i32* recent = gpu_bookkeeping.recent_display_x;
    const i32* end = recent + gpu_bookkeeping.recent_display_x_count;
    return std::find(recent, end, (i32)gpu.draw_area_x1) != end ? widescreen_margin() : 0;
}

int gpu_squash(int distance) {
    const int half = widescreen_ratio_num / 2;
    // Half the divisor is added away from zero, since the division cuts toward zero; both sides of
    // an anchor thus shrink alike. At 4 to 3, a distance of 10 gives 32 / 4 = 8 and -10 gives -8.
    return (distance * widescreen_ratio_den + (distance < 0 ? -half : half)) / widescreen_ratio_num;
}

// At least one column remains, so a thin piece doesn't vanish, and gpu_squash_sprite_x can keep 0
// for "unchanged".
static int squashed_width(int width) { return std::max(gpu_squash(width), 1); }

int gpu_sprite_anchor_lookup(int* centre) {
    if (!squashes()) return 0;
    const SpriteTag* tag = packet_tag();
    if (tag) *centre = tag->anchor;
    return tag != nullptr;
}

int gpu_squash_sprite_x(int* x, int y, int width, int height) {
    if (!squashes()) return 0;
    int anchor;
    // A tag from the game comes first, then the HUD analysis, which moves x itself, and last the
    // guess by thirds. At 4 to 3 with a base of 320, an untagged sprite at 20, 16 wide, is
    // anchored at 0 and lands at 15, 12 wide.
    if (!gpu_sprite_anchor_lookup(&anchor)) {
        int squashed = width;
        if (gpu_squash_hud_rect(x, y, &squashed, height)) return squashed;
        if (!widescreen_sprite_anchor_flag) return 0;
        // The left edge, the middle or the right edge, by the third that the sprite's centre lies in.
        const int origin = widescreen_display_x_origin(), base = widescreen_base_width();
        const int centre = 6 * (*x - origin) + 3 * width;
        anchor = origin + (centre < 2 * base ? 0 : centre > 4 * base ? base : base / 2);
    }
    *x = anchor + gpu_squash(*x - anchor);
    return squashed_width(width);
}

int gpu_hud_squash_centre(int* centre) {
    if (!widescreen_hud_squash || !squashes() || gpu_packet_source == -1) return 0;
    const HudItem* item = widescreen_hud_item(gpu_packet_address());
    if (!item) return 0;
    // The analysis holds only while the packet still has the words it was made from. One mismatch
    // discards it as a whole, not just this item.
    if (item->words != (u32)gpu.gp0_capacity || item->hash != hud_packet_hash(gpu.gp0_fifo, item->words)) {
        widescreen_drop_hud_analysis();
        return 0;
    }
    widescreen_count_hud_piece(0);
    *centre = item->anchor;
    return 1;
}

// Backgrounds and large panels keep their shape.
static bool is_background(const PacketBox& box) {
    const int origin = widescreen_display_x_origin(), base = widescreen_base_width(),
              height = displayed_height();
    const bool covers_screen =
        box.x <= origin && box.y <= 0 && box.x + box.w >= origin + base && box.y + box.h >= height;
    // With a base of 320 and a height of 240, a panel counts from 161 by 61 on.
    return covers_screen || (box.w > base / 2 && box.h > height / 4);
}

static PacketBox box_of(const int xs[4], const int ys[4]) {
    const auto [left, right] = std::minmax({xs[0], xs[1], xs[2], xs[3]});
    const auto [top, bottom] = std::minmax({ys[0], ys[1], ys[2], ys[3]});
    return {left, top, right - left, bottom - top};
}

int gpu_upright_box(const u32* words, PacketBox* box) {
    const u32 command = words[0] >> 24;
    // Commands 0x60 to 0x7F are rectangles. Anything else is read as four vertices, so the caller
    // must pass no triangle or line. The box is filled in even if the answer is 0.
    if (command >> 5 == 3) return *box = rectangle_box(words), 1;
    int xs[4], ys[4];
    for (int i = 0; i < 4; i++) {
        const u32 corner = words[1 + i * vertex_stride(command)];
        xs[i] = signed_11(corner), ys[i] = signed_11(corner >> 16);
    }
    *box = box_of(xs, ys);
    return quad_is_axis_rect(xs, ys);
}

// Whether the packet is a piece of the HUD, and which column that keeps its distance to.
static bool hud_centre(const PacketBox& box, int* centre) {
    if (!widescreen_hud_squash || gpu_packet_source == -1 || !widescreen_hud_item(gpu_packet_address()))
        return false; // most packets
    // gpu_hud_squash_centre stands last because it hashes the packet, counts it and may drop the
    // analysis.
    return box.w > 0 && !nw_packet_tagged() && !is_background(box) && gpu_hud_squash_centre(centre);
}

// Asking has effects: a hit is counted, and a changed packet drops the HUD analysis.
int gpu_is_hud_piece() {
    PacketBox box;
    int centre;
    return gpu_upright_box(gpu.gp0_fifo, &box) && hud_centre(box, &centre);
}

// A packet drawn twice stands in the middle of the left half and of the right half.
static int copy_offset() {
    const int base = widescreen_base_width();
    // With a base of 320 the first copy moves by 80 - 160 = -80 and the second by 240 - 160 = 80.
    // Callers add this after squashing, so the offset itself isn't squashed.
    return hud_copy_pass < 0 ? 0 : (hud_copy_pass ? 3 * base / 4 : base / 4) - base / 2;
}

int gpu_squash_hud_rect(int* x, int y, int* width, int height) {
    int centre;
    if (!hud_centre({*x, y, *width, height}, &centre)) return 0;
    *x = centre + gpu_squash(*x - centre) + copy_offset();
    *width = squashed_width(*width);
    widescreen_count_hud_piece(1);
    return 1;
}

void gpu_squash_hud_quad(int xs[4], int ys[4]) {
    int centre;
    if (!widescreen_hud_squash || !quad_is_axis_rect(xs, ys) || !hud_centre(box_of(xs, ys), &centre)) return;
    // Vertices in the same column get the same result, so the quad stays upright.
    for (int i = 0; i < 4; i++) xs[i] = centre + gpu_squash(xs[i] - centre) + copy_offset();
    widescreen_count_hud_piece(1);
}

void gpu_widen_fullscreen_rect(int* x, int y, int* width, int height) {
    if (!widens()) return;
    const int origin = widescreen_display_x_origin();
    // The rectangle must cover the display completely; one that is a column short keeps its size.
    if (*x > origin || y > 0 || *x + *width < origin + widescreen_base_width() ||
        y + height < displayed_height())
        return;
    *x -= widescreen_margin();
    *width += 2 * widescreen_margin();
}

// A frame around the whole width is stretched to the wide display.
void gpu_widen_corner_hud_quad(int xs[4], int ys[4]) {
    if (!widescreen_corner_hud || !widens() || widescreen_margin() < 1) return;
    const int origin = widescreen_display_x_origin(), base = widescreen_base_width();
    const PacketBox box = box_of(xs, ys);
    const int left = box.x, top = box.y, right = left + box.w, bottom = top + box.h;
    if (left > origin + 24 || right < origin + base - 24 || bottom - top < 64) return;
    // Each vertex must lie within 24 of the box's sides in both directions, which leaves out quads
    // with a vertex further inside.
    for (int i = 0; i < 4; i++)
        if (std::min(xs[i] - left, right - xs[i]) > 24 || std::min(ys[i] - top, bottom - ys[i]) > 24) return;
    const int centre = origin + base / 2, wide = base + 2 * widescreen_margin();
    for (int i = 0; i < 4; i++) {
        const int distance = xs[i] - centre;
        // Scales around the middle with rounding. With a base of 320 and a margin of 53, x = 0
        // lies at -160, becomes -213 and ends at -53, while x = 320 ends at 373.
        xs[i] = centre + (distance * wide + (distance < 0 ? -base / 2 : base / 2)) / base;
    }
}

// Two drawing areas side by side in one frame are a split screen.
void gpu_note_split_screen() {
    DisplayGeometry display;
    get_display_geometry(&display);
    const int x1 = (int)gpu.draw_area_x1, x2 = (int)gpu.draw_area_x2;
    const int x = display.x, y = display.y, width = display.width, height = display.height;
    if (width % 2 || width < 256 || height < 128 || display.colour24 || display.display_off) return;
    if (x + width > VRAM_WIDTH || y + height > VRAM_HEIGHT || x1 >= x2 ||
        gpu.draw_area_y1 >= gpu.draw_area_y2)
        return;

    SplitScreen& split = gpu_bookkeeping.split;
    // Halves seen at another display size prove nothing about this one. A stored width of 0 means
    // that none was noted yet.
    if (split.display_w && (width != split.display_w || height != split.display_h))
        split.left_seen = split.right_seen = 0;
    split.display_w = (u16)width;
    split.display_h = (u16)height;
    // The right edge x2 is inclusive, hence the - 1 below. For a display at 0 that is 320 wide the
    // tolerance is 10: a left half starts at 10 or before and ends from 149 to 169, a right half
    // starts from 150 to 170 and ends at 309 or later.
    const int tolerance = width < 288 ? 8 : width / 32, middle = x + width / 2;
    if (x1 <= x + tolerance && x2 >= middle - tolerance - 1 && x2 <= middle + tolerance - 1)
        split.left_seen = 1;
    if (std::abs(x1 - middle) <= tolerance && x2 >= x + width - tolerance - 1) split.right_seen = 1;
}
