#include "widescreen/site_values.h"

#include "board/guest_memory.h"
#include "geometry/perspective.h"
#include "gpu/display.h"
#include "gpu/widescreen.h"
#include "gpu/widescreen_hooks.h"
#include "gpu/widescreen_log.h"
#include "widescreen/sites.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>

static bool is_wider_than_console() { return 3 * display_aspect_num > 4 * display_aspect_den; }

i32 psx_ws_negsub_margin() {
    if (widescreen_margin_override >= 0) return widescreen_margin_override;
    if (widescreen_mode == 2 && is_wider_than_console()) return widescreen_margin() + widescreen_margin_extra;
    const i32 num = widescreen_ratio_num, den = widescreen_ratio_den;
    if (num == den || widescreen_is_2d_screen()) return 0;
    return ((num - den) * 160 + den / 2) / den + widescreen_margin_extra;
}
static i32 margin() { return psx_ws_negsub_margin(); }

i32 psx_ws_bias() { return margin() > 0 ? margin() + widescreen_bias_extra : 0; }

i32 psx_ws_bgez(i32 x) { return x >= -margin(); }
i32 psx_ws_bltz(i32 x) { return x < -margin(); }
i32 psx_ws_bltz_hi(i32 x) { return x < -margin() * 65536; }
i32 psx_ws_slti(i32 a, i32 b) { return a < (i64)b + margin(); }
i32 psx_ws_slti_lower(i32 a, i32 b) { return a < (i16)b - margin(); }

i32 psx_ws_range(i32 x, i32 bound) {
    const i32 m = margin();
    return m > 0 ? (u32)((i16)x + m) < (u32)bound + 2 * (u32)m : (u32)x < (u32)bound;
}
i32 psx_ws_vxrange(i32 x, i32 bound) {
    const i32 m = margin();
    return m > 0 ? (u16)(x + m) < (u32)((i16)bound + 2 * m) : (u32)x < (u32)bound;
}

i32 psx_ws_clip_edge_value(i32 value, i32 width) {
    return value == 0 ? -margin() : value == width ? value + margin() : value;
}
i32 psx_ws_widen_signed(i32 x) { return x < 0 ? x - margin() : x > 0 ? x + margin() : 0; }
i32 psx_ws_widen_signed_hi(i32 x) { return (i32)((u32)psx_ws_widen_signed((i16)x) << 16); }
i32 psx_ws_scale_x(i32 x) { return (i32)((i64)x * (2 * margin() + 320) / 320); }

// Halves are rounded away from zero.
static i32 scaled(i32 value, i64 num, i64 den) {
    const i64 product = value * num;
    return (i32)((product + (product < 0 ? -den / 2 : den / 2)) / den);
}

i32 psx_ws_depth_bound(i32 bound) {
    if (margin() <= 0 || display_aspect_den <= 0) return bound;
    return scaled(bound, 3 * display_aspect_num, 4 * display_aspect_den);
}

i32 psx_ws_plane_nx_scale(i32 value) {
    if (margin() <= 0) return value;
    int half, wide;
    if (widescreen_native_wide_span(nullptr, &half, &wide, nullptr)) return scaled(value, half, wide);
    return display_aspect_num > 0 ? scaled(value, 4 * display_aspect_den, 3 * display_aspect_num) : value;
}

i32 psx_ws_xclip_load(i32 value) { return margin() > 0 ? INT32_MAX : value; }

// The bound rises with the distance; a wider view has flatter sides.
i32 psx_ws_side_bound(i32 bound) {
    const i32 m = margin(), half = gpu_display_width() / 2;
    return m > 0 && bound > 0 ? (i32)((i64)bound * half / (half + m)) : bound;
}

i32 psx_ws_rescale_x(i32 x) {
    const bool fixed_ratio = widescreen_ratio_num != widescreen_ratio_den && !widescreen_is_2d_screen();
    if (!widescreen_active() && !fixed_ratio) return x;
    const i32 width = widescreen_base_width(), centre = widescreen_display_x_origin() + width / 2,
              distance = (i16)x - centre;
    if (!widescreen_active()) return centre + scaled(distance, widescreen_ratio_den, widescreen_ratio_num);
    return centre + scaled(distance, width + 2 * widescreen_margin(), width);
}

WidenAngleStats widen_angle_stats;

i32 widen_fov_angle(i32 angle, i32 margin) {
    if (margin <= 0 || angle == 0) return angle;
    if (angle >= 1024) return 1023;
    constexpr double unit = 2 * std::numbers::pi / 4096;
    const double slope = std::tan(angle * unit) * (margin + 160) / 160;
    return std::clamp((i32)std::lround(std::atan(slope) / unit), 1, 1023);
}

i32 psx_ws_widen_angle(i32 angle) {
    const i32 m = margin(), widened = widen_fov_angle(angle, m);
    widen_angle_stats.calls++;
    widen_angle_stats.unchanged += m <= 0;
    widen_angle_stats.largest_given = std::max(widen_angle_stats.largest_given, (u32)std::max(angle, 0));
    widen_angle_stats.largest_returned =
        std::max(widen_angle_stats.largest_returned, (u32)std::max(widened, 0));
    return widened;
}

static bool anchors_move;
void set_widescreen_anchor_shift_mode(int by_margin) { anchors_move = by_margin != 0; }

// The element goes as much of the margin as its distance is of the picture's width.
i32 widescreen_shift_anchor(i32 x, i32 toward_right, i32 distance) {
    if (!anchors_move || !widescreen_anchor_mode_active()) return x;
    const i64 width = widescreen_base_width(), m = margin();
    if (!distance || m < 1 || width < 1) return std::clamp(x, 0, 32767);
    const i32 shift = (i32)std::min<i64>((m * std::abs((i64)distance) + width - 1) / width, 16383);
    return std::clamp(toward_right ? x + shift : x - shift, 0, 32767);
}

i32 psx_ws_anchor_shift(i32 x, i32 toward_right, i32 distance) {
    const i32 shifted = widescreen_shift_anchor(x, toward_right, distance);
    const WidescreenEvent event{
        .o = (i16)x, .fin = (i16)shifted, .kind = toward_right ? 2 : 1, .ext = std::abs(distance)};
    if (widescreen_anchor_mode_active()) widescreen_log_event(event);
    return shifted;
}

i32 psx_ws_select_condition(i32 value, i32 forced) { return margin() > 0 ? forced != 0 : value; }
i32 psx_ws_mask_condition(i32 condition, i32 mask) {
    return (margin() > 0 ? condition & mask : condition) != 0;
}
i32 psx_ws_branch_condition(u32, u32, i32, i32 condition) { return condition; }

i32 psx_ws_masked_reject(u32 pc, u32 word, i32 value, i32 condition) {
    const MaskedRejectDecl* const site = widescreen_masked_reject_site(pc, word);
    return site ? psx_ws_mask_condition(value, (i32)site->reject_mask) : condition;
}

i32 psx_ws_keep_site(u32 pc, u32 word, i32 condition, i32* result) {
    const CullKeepDecl* const site = widescreen_keep_site(pc, word);
    if (site) *result = psx_ws_select_condition(condition, (i32)site->result);
    return site != nullptr;
}

i32 psx_ws_exact_winding(i32 mac0) {
    i32 sign;
    return margin() > 0 && gte_nclip_last_precise(mac0, &sign) ? sign : mac0;
}

i32 psx_ws_winding_is_unknown(const CpuContext* ctx) {
    enum { SXY0 = 12, CORNERS = 3 };
    i32 sign;
    if (margin() <= 0 || gte_nclip_last_precise((i32)ctx->gte_data[24], &sign)) return 0;
    return std::any_of(ctx->gte_data + SXY0, ctx->gte_data + SXY0 + CORNERS, [](u32 corner) {
        const i32 x = (i16)corner;
        return x == 1023 || x == -1024;
    });
}

i32 psx_ws_sprite_tag(CpuContext* ctx) {
    const u32 packet = ctx->gpr[4], physical = packet & 0x1FFFFFFF;
    if (!widescreen_mode || !widescreen_sprite_anchor_addr || physical >= RAM_BYTES_MAX ||
        !(packet & guest_ram_mask & ~3u))
        return (i32)widescreen_sprite_anchor_addr;
    const i32 anchor = (i16)ctx->read16(widescreen_sprite_anchor_addr);
    gpu_tag_sprite(packet, anchor);
    return anchor;
}
