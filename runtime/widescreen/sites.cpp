#include "widescreen/sites.h"

#include "gpu/widescreen.h"
#include "widescreen/aspect_cone.h"
#include "widescreen/draw_distance.h"
#include "widescreen/site_values.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>

enum ListKind {
    BIAS,
    BIAS_LOWER,
    SLTI,
    SLTI_LOWER,
    RANGE,
    VXRANGE,
    DEPTH,
    NEGSUB,
    PLANE_NX,
    XCLIP_LOAD,
    CLIP_EDGE_LOAD,
    BLTZ,
    BGEZ,
    BRANCH_KEEP,
    SCREEN_X,
    A1,
    NCLIP_KEEP,
    NCLIP_EXACT,
    SPRITE_FUNCTION,
    RESCALE_STORE,
    LIST_KINDS
};

static const char* const list_names[LIST_KINDS] = {"bias_sites",
                                                   "bias_lower_sites",
                                                   "slti_sites",
                                                   "slti_lower_sites",
                                                   "range_sites",
                                                   "vxrange_sites",
                                                   "depth_sites",
                                                   "negsub_sites",
                                                   "plane_nx_sites",
                                                   "xclip_load_sites",
                                                   "clip_edge_x_load_sites",
                                                   "bltz_sites",
                                                   "bgez_sites",
                                                   "branch_keep_sites",
                                                   "screen_x_sites",
                                                   "a1_sites",
                                                   "nclip_keep_sites",
                                                   "nclip_exact_sites",
                                                   "sprite_tag_funcs",
                                                   "backdrop x_sites"};

static u32 physical(u32 address) { return address & 0x1FFFFFFF; }

template <typename Entry, size_t Most> struct FixedList {
    std::array<Entry, Most> entries;
    size_t count = 0;

    const Entry* begin() const { return entries.data(); }
    const Entry* end() const { return entries.data() + count; }
};

static FixedList<u32, WIDESCREEN_SITES_MAX> lists[LIST_KINDS]; // sorted
static FixedList<MaskedRejectDecl, 256> masked_rejects;
static FixedList<CullKeepDecl, 256> keeps;
static FixedList<CullAngleDecl, 256> angles;
static FixedList<SignedXBoundDecl, 64> signed_edges;
static struct {
    u32 address;
    i32 offset;
} bg2d_sites[5];

static i32 clip_edge_width = 320;

std::bitset<SITE_MARKS> site_marks;
i32 interpreter_sites_on;

static FixedList<u16, 8> clip_widths{{320, 321}, 2}, clip_heights{{224, 241}, 2};
static i32 auto_sites, auto_anchors;

static void mark(u32 address) { site_marks.set(address >> 2 & (SITE_MARKS - 1)); }

static void mark_widescreen_sites() {
    for (const auto& list : lists) std::for_each(list.begin(), list.end(), mark);
    const auto mark_all = [](const auto& records) {
        for (const auto& record : records) mark(record.address);
    };
    mark_all(masked_rejects), mark_all(keeps), mark_all(angles), mark_all(signed_edges);
    mark_all(aspect_cone_sites());
    for (const auto& site : bg2d_sites)
        if (site.address) mark(site.address);
    if (auto_sites || auto_anchors) site_marks.set(); // anywhere
}

void interpreter_sites_update() {
    site_marks.reset();
    if (widescreen_mode || widescreen_margin_override > 0) mark_widescreen_sites();
    for (const DrawDistanceClampSite& site : active_draw_distance_clamps()) mark(site.address);
    interpreter_sites_on = site_marks.any();
}

static void set_list(ListKind kind, SiteAddresses addresses, size_t most = WIDESCREEN_SITES_MAX) {
    if (addresses.size() > most)
        fprintf(
            stderr,
            "[widescreen] %s: %d sites exceed the interpreter cap of %d; sites past the cap stay vanilla in interpreted code\n",
            list_names[kind], (int)addresses.size(), (int)most);
    addresses = addresses.first(std::min(addresses.size(), most));
    auto& list = lists[kind];
    const auto begin = list.entries.begin(), end = std::ranges::transform(addresses, begin, physical).out;
    std::sort(begin, end);
    list.count = (size_t)(std::unique(begin, end) - begin);
    interpreter_sites_update();
}

static i32 listed(ListKind kind, u32 pc) {
    const auto& list = lists[kind];
    return list.count && std::binary_search(list.begin(), list.end(), physical(pc));
}

void set_widescreen_bias_slti_range_sites(SiteAddresses bias, SiteAddresses slti, SiteAddresses range) {
    set_list(BIAS, bias);
    set_list(SLTI, slti);
    set_list(RANGE, range);
}
void set_widescreen_branch_sites(SiteAddresses bltz, SiteAddresses bgez, SiteAddresses branch_keep) {
    set_list(BLTZ, bltz);
    set_list(BGEZ, bgez);
    set_list(BRANCH_KEEP, branch_keep);
}
void set_widescreen_nclip_sites(SiteAddresses keep, SiteAddresses exact) {
    set_list(NCLIP_KEEP, keep);
    set_list(NCLIP_EXACT, exact);
}
void set_widescreen_clip_edge_x_load_sites(SiteAddresses addresses, i32 width) {
    set_list(CLIP_EDGE_LOAD, addresses);
    clip_edge_width = width ? width : 320;
}
void set_widescreen_sites(SiteAddresses slti_lower) { set_list(SLTI_LOWER, slti_lower); }
void set_widescreen_bias_lower_sites(SiteAddresses addresses) { set_list(BIAS_LOWER, addresses); }
void set_widescreen_negsub_sites(SiteAddresses addresses) { set_list(NEGSUB, addresses); }
void set_widescreen_vxrange_sites(SiteAddresses addresses) { set_list(VXRANGE, addresses); }
void set_widescreen_depth_sites(SiteAddresses addresses) { set_list(DEPTH, addresses); }
void set_widescreen_plane_nx_sites(SiteAddresses addresses) { set_list(PLANE_NX, addresses); }
void set_widescreen_xclip_load_sites(SiteAddresses addresses) { set_list(XCLIP_LOAD, addresses); }
void set_widescreen_rescale_store_sites(SiteAddresses addresses) { set_list(RESCALE_STORE, addresses, 16); }
void set_widescreen_screen_x_sites(SiteAddresses addresses) { set_list(SCREEN_X, addresses); }
void set_widescreen_a1_sites(SiteAddresses addresses) { set_list(A1, addresses); }
void set_widescreen_sprite_functions(SiteAddresses entries) { set_list(SPRITE_FUNCTION, entries); }

i32 widescreen_find_bias_site(u32 pc) { return listed(BIAS, pc); }
i32 widescreen_find_bias_lower_site(u32 pc) { return listed(BIAS_LOWER, pc); }
i32 widescreen_find_slti_site(u32 pc) { return listed(SLTI, pc); }
i32 widescreen_find_slti_lower_site(u32 pc) { return listed(SLTI_LOWER, pc); }
i32 widescreen_find_range_site(u32 pc) { return listed(RANGE, pc); }
i32 widescreen_find_vxrange_site(u32 pc) { return listed(VXRANGE, pc); }
i32 widescreen_find_depth_site(u32 pc) { return listed(DEPTH, pc); }
i32 widescreen_find_negsub_site(u32 pc) { return listed(NEGSUB, pc); }
i32 widescreen_find_plane_nx_site(u32 pc) { return listed(PLANE_NX, pc); }
i32 widescreen_find_xclip_load_site(u32 pc) { return listed(XCLIP_LOAD, pc); }
i32 widescreen_find_clip_edge_site(u32 pc) { return listed(CLIP_EDGE_LOAD, pc); }
i32 widescreen_find_bltz_site(u32 pc) { return listed(BLTZ, pc); }
i32 widescreen_find_bgez_site(u32 pc) { return listed(BGEZ, pc); }
i32 widescreen_find_branch_keep_site(u32 pc) { return listed(BRANCH_KEEP, pc); }
i32 widescreen_find_screen_x_site(u32 pc) { return listed(SCREEN_X, pc); }
i32 widescreen_find_a1_site(u32 pc) { return listed(A1, pc); }
i32 widescreen_find_nclip_keep_site(u32 pc) { return listed(NCLIP_KEEP, pc); }
i32 widescreen_find_nclip_exact_site(u32 pc) { return listed(NCLIP_EXACT, pc); }
i32 widescreen_find_sprite_function(u32 pc) { return listed(SPRITE_FUNCTION, pc); }
i32 widescreen_rescale_store_site(u32 pc) { return listed(RESCALE_STORE, pc); }
i32 widescreen_get_clip_edge_width() { return clip_edge_width; }

// The background's tiles are 16 pixels wide; the game draws columns from a first one on.
void set_widescreen_bg2d_sites(const Bg2dDecl& b) {
    const struct {
        u32 address;
        i32 offset;
    } sites[] = {{b.count_site, 2},
                 {b.startcol_site, -1},
                 {b.startx_site, -16},
                 {b.stream_left_site, -1},
                 {b.stream_right_site, 1}};
    for (size_t i = 0; i < std::size(sites); i++)
        bg2d_sites[i] = {physical(sites[i].address), sites[i].offset};
    interpreter_sites_update();
}

i32 widescreen_bg2d_offset(u32 pc) {
    for (const auto& site : bg2d_sites)
        if (site.address && site.address == physical(pc)) return site.offset;
    return 0;
}

// Records.

template <typename Record, size_t Most>
static void set_records(FixedList<Record, Most>& list, std::span<const Record> records) {
    list.count = std::min(records.size(), Most);
    std::copy_n(records.begin(), list.count, list.entries.begin());
    for (Record& record : std::span(list.entries).first(list.count))
        record.address = physical(record.address);
    interpreter_sites_update();
}

template <typename List> static auto find_record(const List& list, u32 pc, u32 word) {
    const auto here = [=](const auto& record) {
        return record.address == physical(pc) && record.expected == word;
    };
    const auto found = std::find_if(list.begin(), list.end(), here);
    return found == list.end() ? nullptr : found;
}

void set_widescreen_masked_reject_sites(std::span<const MaskedRejectDecl> sites) {
    if (sites.size() > 256) {
        fprintf(stderr, "vantrel: invalid masked reject site count %d\n", (int)sites.size());
        exit(1);
    }
    set_records(masked_rejects, sites);
}
void set_widescreen_keep_sites(std::span<const CullKeepDecl> sites) { set_records(keeps, sites); }
void set_widescreen_angle_sites(std::span<const CullAngleDecl> sites) {
    set_records(angles, sites);
    widen_angle_stats = {};
}
void set_widescreen_signed_edge_sites(std::span<const SignedXBoundDecl> sites) {
    set_records(signed_edges, sites);
}

const MaskedRejectDecl* widescreen_masked_reject_site(u32 pc, u32 word) {
    return find_record(masked_rejects, pc, word);
}
const CullKeepDecl* widescreen_keep_site(u32 pc, u32 word) { return find_record(keeps, pc, word); }
i32 widescreen_signed_edge_site(u32 pc, u32 word) { return find_record(signed_edges, pc, word) != nullptr; }

i32 widescreen_angle_site(u32 pc, u32 word, i32* angle) {
    if (!find_record(angles, pc, word)) return 0;
    if (angle) *angle = psx_ws_widen_angle((i16)word);
    return 1;
}

// Sites in code that no list names.

static void set_clip_sizes(FixedList<u16, 8>& list, SiteAddresses sizes) {
    list.count = std::min<size_t>(sizes.size(), 8);
    for (size_t i = 0; i < list.count; i++) list.entries[i] = (u16)sizes[i];
}

void set_widescreen_clip_compare_lists(SiteAddresses widths, SiteAddresses heights) {
    set_clip_sizes(clip_widths, widths);
    set_clip_sizes(clip_heights, heights);
}

void set_widescreen_auto_detect(int sites, int anchors) {
    auto_sites = sites != 0, auto_anchors = anchors != 0;
    interpreter_sites_update();
}

i32 widescreen_auto_detect_enabled() { return auto_sites; }
i32 widescreen_anchor_mode_active() { return auto_anchors && widescreen_active(); }

static bool is_in(const FixedList<u16, 8>& list, u32 size) {
    return std::find(list.begin(), list.end(), (u16)size) != list.end();
}
i32 widescreen_clip_compare_in_list_a(u32 immediate) { return is_in(clip_widths, immediate); }

static bool compares_with(const FixedList<u16, 8>& list, u32 word) { // SLTI, SLTIU
    return word >> 27 == 5 && is_in(list, word);
}

i32 widescreen_words_hold_clip_pair(const u32* words, u32 count) {
    const auto holds = [=](const auto& list) {
        return std::any_of(words, words + count, [&](u32 word) { return compares_with(list, word); });
    };
    return holds(clip_widths) && holds(clip_heights);
}

// An object from x to x + width: ADDU gives its right edge, which BLTZ tests; SUBU gives its left one, which
// is compared with the screen's width.
static bool tests_right_edge(std::span<const u32> words, u32 index) {
    if (!index) return false;
    const u32 sum = words[index - 1], branch = words[index];
    if (sum >> 26 || (sum & 63) != 0x21 || (sum >> 11 & 31) != (branch >> 21 & 31)) return false;
    for (u32 i = index + 1; i < std::min<size_t>(index + 5, words.size()); i++) {
        if ((words[i] & 63) != 0x23 || words[i] >> 16 != sum >> 16) continue;
        for (u32 next = i + 1; next < std::min<size_t>(i + 3, words.size()); next++)
            if (compares_with(clip_widths, words[next])) return true;
    }
    return false;
}

i32 widescreen_match_store_site(const u32* words, u32 count, u32 index) {
    if (index >= count || (words[index] & 0xFC1F0000) != 0x04000000) return 0;
    if (index + 1 < count && compares_with(clip_widths, words[index + 1])) return 1;
    return tests_right_edge({words, count}, index);
}
