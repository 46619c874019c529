// Rectangles of VRAM that wait for something, few and close to what was asked for.
#pragma once

#include "base/types.h"

#include <algorithm>

struct VramRect {
    i32 x0, y0, x1, y1; // inclusive

    bool empty() const { return x1 < x0 || y1 < y0; }
    i32 width() const { return x1 - x0 + 1; }
    i32 height() const { return y1 - y0 + 1; }
    i32 area() const { return width() * height(); }
    bool holds(const VramRect& r) const { return x0 <= r.x0 && y0 <= r.y0 && x1 >= r.x1 && y1 >= r.y1; }
    bool meets(const VramRect& r) const { return x0 <= r.x1 && x1 >= r.x0 && y0 <= r.y1 && y1 >= r.y0; }
    VramRect with(const VramRect& r) const {
        return {std::min(x0, r.x0), std::min(y0, r.y0), std::max(x1, r.x1), std::max(y1, r.y1)};
    }
    VramRect within(const VramRect& r) const {
        return {std::max(x0, r.x0), std::max(y0, r.y0), std::min(x1, r.x1), std::min(y1, r.y1)};
    }
    bool operator==(const VramRect&) const = default;
};

constexpr VramRect ALL_OF_VRAM = {0, 0, 1023, 511};

template <i32 Capacity> struct VramRects {
    VramRect rects[Capacity];
    i32 count;

    const VramRect* begin() const { return rects; }
    const VramRect* end() const { return rects + count; }
    void remove(i32 index) { rects[index] = rects[--count]; }

    bool meets(const VramRect& rect) const {
        return std::any_of(begin(), end(), [&](const VramRect& r) { return r.meets(rect); });
    }

    // False when the list is full and no entry joins the new one without covering more.
    bool add(VramRect rect) {
        for (const VramRect& r : *this)
            if (r.holds(rect)) return true;
        for (i32 i = 0; i < count;) {
            const VramRect both = rects[i].with(rect), common = rects[i].within(rect);
            if (both.area() > rects[i].area() + rect.area() - (common.empty() ? 0 : common.area())) {
                i++;
                continue;
            }
            rect = both;
            remove(i);
            i = 0;
        }
        if (count == Capacity) return false;
        rects[count++] = rect;
        return true;
    }

    // When full, joins the entry that grows least.
    void add_anyhow(const VramRect& rect) {
        if (add(rect)) return;
        i32 best = 0, least = INT32_MAX;
        for (i32 i = 0; i < count; i++) {
            const i32 growth = rects[i].with(rect).area() - rects[i].area();
            if (growth < least) least = growth, best = i;
        }
        const VramRect both = rects[best].with(rect);
        remove(best);
        add(both);
    }
};
