// Letters and pictures of a HUD stand in panels, each of which keeps together when the picture gets wider.
#include "gpu/hud_analysis.h"

#include <algorithm>
#include <span>
#include <vector>

// Between two stretches; negative when they overlap.
static i32 gap(i32 a, i32 a_size, i32 b, i32 b_size) { return std::max(b - (a + a_size), a - (b + b_size)); }

static bool belong_together(const HudItem& a, const HudItem& b, bool neighbours) {
    constexpr i32 LINE_GAP = 4;
    const i32 across = gap(a.x, a.w, b.x, b.w), down = gap(a.y, a.h, b.y, b.h);
    return (across < 0 && down <= LINE_GAP) || (a.key == b.key && across <= HUD_JOIN_GAP) ||
           (neighbours && across <= HUD_JOIN_GAP && down <= LINE_GAP);
}

static i32 root_of(HudItem* items, i32 i) {
    while (items[i].root != i) i = items[i].root = items[items[i].root].root;
    return i;
}

static i32 anchor_of(i32 left, i32 right, i32 width, int band_mode) {
    if (band_mode) return left + (right - left) / 2;
    const i32 thirds = 3 * (left + right); // its middle in sixths
    return thirds < 2 * width ? 0 : thirds <= 4 * width ? width / 2 : width;
}

void hud_assign_anchors(HudItem* items, int count, int width, int dense, int band_mode) {
    if (!items || width <= 0) return;
    for (i32 i = 0; i < count; i++) {
        items[i].root = i;
        items[i].anchor = width / 2;
    }
    if (dense) return; // a screen full of writing stays as it is
    for (i32 i = 0; i < count; i++)
        for (i32 j = i + 1; j < count; j++)
            if (belong_together(items[i], items[j], j == i + 1))
                items[root_of(items, j)].root = root_of(items, i);
    struct Extent {
        i32 left = INT32_MAX, right = INT32_MIN;
    };
    std::vector<Extent> panels(count > 0 ? (size_t)count : 0); // by their roots
    for (i32 i = 0; i < count; i++) {
        HudItem& item = items[i];
        item.root = root_of(items, i);
        Extent& panel = panels[(size_t)item.root];
        panel = {std::min(panel.left, item.x), std::max(panel.right, item.x + item.w)};
    }
    for (HudItem& item : std::span(items, panels.size())) {
        const Extent& panel = panels[(size_t)item.root];
        item.anchor = anchor_of(panel.left, panel.right, width, band_mode);
    }
}
