// [video], [audio] and [controller] of game.toml: the game's defaults, which the player's
// settings may override.
#include "config/game_sections.h"
#include "config/user_settings.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstring>

// Takes a word in any letter case, such as "4K" for 2160, or a plain number of lines from 2 to
// 8640. `resolution` is written only on success, so a caller's default survives a refused text.
bool parse_resolution_word(const std::string& text, i32& resolution) {
    constexpr struct {
        const char* word;
        i32 value;
    } words[] = {{"native", RESOLUTION_NATIVE},
                 {"display", RESOLUTION_DISPLAY},
                 {"720p", 720},
                 {"1080p", 1080},
                 {"1440p", 1440},
                 {"4k", 2160},
                 {"5k", 2880},
                 {"8k", 4320}};
    std::string lower = ascii_lower(text);
    for (const auto& [word, value] : words) {
        if (lower != word) continue;
        resolution = value;
        return true;
    }
    i32 lines = 0;
    // Only digits are allowed, so a sign, a blank or a trailing "p" ends the attempt. "1440" grows
    // as 1, 14, 144, 1440.
    for (char digit : text) {
        if (digit < '0' || digit > '9') return false;
        lines = lines * 10 + (digit - '0');
        // Checked after each digit and not once at the end: `lines` is at most 8640 before the
        // next multiplication, so a text of any length can't overflow it.
        if (lines > 8640) return false;
    }
    // Also catches the empty text, which skips the loop and leaves 0.
    if (lines < 2) return false;
    resolution = lines;
    return true;
}

// A whole text that strtol reads as a number of 1..99.
static bool parse_term(const std::string& text, i32& out) {
    char* end;
    // strtol sets errno on overflow but never clears it, so a leftover value would refuse a good
    // number.
    errno = 0;
    i64 value = strtol(text.c_str(), &end, 10);
    // For an empty text `end` equals both start and finish, so the end test alone would not catch
    // it. Trailing characters are refused, but strtol itself skips leading blanks and takes a plus
    // sign.
    if (text.empty() || end != text.c_str() + text.size() || errno || !in_range(value, 1, 99)) return false;
    out = (i32)value;
    return true;
}

// Splits at the first colon; in "16:9:1" the second term is "9:1", which parse_term refuses. Both
// outputs are written together or not at all, and the ratio isn't reduced: "32:18" yields 32 and
// 18.
bool parse_ratio(const std::string& text, i32& num, i32& den) {
    size_t colon = text.find(':');
    i32 w, h;
    if (colon == std::string::npos || !parse_term(text.substr(0, colon), w) ||
        !parse_term(text.substr(colon + 1), h))
        return false;
    // Cross-multiplied to stay in whole numbers, with both limits included. 16:9 passes with 48 >=
    // 36 and 144 <= 288; 5:4 fails as 15 < 16; 32:9 just passes as 288 equals 288. Terms of at
    // most 99 keep the products small.
    if (3 * w < 4 * h || 9 * w > 32 * h) return false;
    num = w;
    den = h;
    return true;
}

bool parse_vsync(const std::string& text, i32& interval) {
    // Indexed by the word's place in the setting's list, so the list and this array must keep the
    // same order, and the list may not have more words than the array has entries.
    constexpr i32 intervals[] = {0, 1, -1, 0, 1}; // by the setting's words
    const i32 place = word_place(player_setting("vsync").values.words, text);
    // A negative place means that the word is unknown; the interval then stays as it was and the
    // caller reports the error.
    if (place >= 0) interval = intervals[place];
    return place >= 0;
}

static i32 parse_pad_mode(const std::string& text) {
    std::string lower = ascii_lower(text);
    // Refused by name because it would otherwise fall through to the last line, where every word
    // but "digital" gives PAD_ANALOG.
    if (lower == "hybrid")
        refuse(
            "[controller] pad mode \"hybrid\" is not selectable. Hybrid is a game-owned mod policy, not a game.toml value. Use \"analog\" or \"digital\" here.");
    return lower == "digital" ? PAD_DIGITAL : PAD_ANALOG;
}

// One of `words`, stored as its number; `listed` is how the message names them.
static void read_word(const toml::value& video, const char* key, const char* words, const char* listed,
                      i32& out) {
    std::string text;
    if (!read_optional(video, key, text)) return;
    // The stored number is the word's place in the list, so reordering `words` changes what a
    // setting means to its readers. An absent key returns earlier and keeps the default.
    i32 number = word_place(words, text);
    if (number < 0) refuse("[video] {} must be {}: {}", key, listed, text);
    out = number;
}

static void read_internal_resolution(const toml::value& video, i32& out) {
    const toml::value* found = find_key(video, "internal_resolution");
    if (!found) return;
    // Accepts a bare integer as well as text, so 1080 and "1080p" give the same result. An integer
    // out of range, say 9000, drops to the next branch and is refused there because it isn't a
    // string; as_string is reached only for strings.
    if (found->is_integer() && in_range(found->as_integer(), 2, 8640)) {
        out = (i32)found->as_integer();
    } else if (!found->is_string() || !parse_resolution_word(found->as_string(), out)) {
        refuse(
            "[video] internal_resolution must be native, 720p, 1080p, 1440p, 4k, 5k, 8k, display, or a number of lines");
    }
}

// Fields whose key is absent keep the value they had in `out`. The ranged ones are checked before
// they are narrowed and stored.
static void read_picture(RuntimeConfig& out, const toml::value& video) {
    read_ranged(video, "video", "supersampling", 1, 32, out.supersampling);
    read_ranged(video, "video", "depth24_trailing_margin", 0, 64, out.depth24_trailing_margin);
    read_internal_resolution(video, out.internal_resolution);
    read_ranged(video, "video", "resolution_reference_lines", 120, 1024, out.resolution_reference_lines);
    read_ranged(video, "video", "window_width", 640, 7680, out.window_width);
    read_optional(video, "antialiasing", out.antialiasing);
    read_word(video, "texture_filtering", player_setting("texture_filtering").written,
              "\"nearest\" or \"bilinear\"", out.texture_filtering);
    read_word(video, "fmv_filter", "nearest,bilinear,sharp,bicubic",
              "\"nearest\", \"bilinear\", \"sharp\" or \"bicubic\"", out.fmv_filter);
    read_word(video, "renderer", "software,opengl,vulkan", "\"software\", \"opengl\" or \"vulkan\"",
              out.renderer);
    read_optional(video, "offer_vulkan", out.offer_vulkan);
}

static void read_precision(RuntimeConfig& out, const toml::value& video) {
    read_optional(video, "geometry_correction", out.geometry_correction);
    read_optional(video, "perspective_texturing", out.perspective_texturing);
    read_optional(video, "pgxp_cpu_mode", out.pgxp_cpu_mode);
    read_optional(video, "pgxp_tolerance", out.pgxp_tolerance);
    read_optional(video, "pgxp_position_fallback", out.pgxp_position_fallback);
    read_optional(video, "pgxp_preserve_projection", out.pgxp_preserve_projection);
    read_optional(video, "pgxp_mod_only", out.pgxp_mod_only);
}

static void read_filters(RuntimeConfig& out, const toml::value& video) {
    read_word(video, "crt_filter", player_setting("screen_filter").written,
              "\"raw\"|\"crt\"|\"composite\"|\"trinitron\"", out.crt_filter);
    read_optional(video, "scanlines", out.scanlines);
    read_optional(video, "scanline_strength", out.scanline_strength);
    // A strength out of range is clamped and not refused: 1.5 becomes 1 and -0.2 becomes 0. fmin
    // has to be the inner call, as it returns its other operand for nan; std::clamp would pass nan
    // through.
    out.scanline_strength = std::fmax(0, std::fmin(out.scanline_strength, 1)); // nan becomes 1
}

static void read_movie_skipping(RuntimeConfig& out, const toml::value& video) {
    read_optional(video, "auto_skip_fmv", out.auto_skip_fmv);
    read_optional(video, "offer_skip_fmv", out.offer_skip_fmv);
    read_optional(video, "fmv_skip_total_table", out.fmv_skip_total_table);
    read_optional(video, "fmv_skip_movie_id", out.fmv_skip_movie_id);
    read_optional(video, "fmv_skip_end_total", out.fmv_skip_end_total);
    read_optional(video, "fmv_skip_no_xa", out.fmv_skip_no_xa);
    read_optional(video, "fmv_skip_no_xa_hold", out.fmv_skip_no_xa_hold);
    // Runs whether or not the key was given, so the default has to lie within 4..3600 as well.
    if (out.fmv_skip_no_xa_hold < 4 || out.fmv_skip_no_xa_hold > 3600)
        refuse("[video] fmv_skip_no_xa_hold must be between 4 and 3600 vblanks");
}

static void read_pacing(RuntimeConfig& out, const toml::value& video) {
    read_optional(video, "low_latency_input", out.low_latency_input);
    read_optional(video, "texture_window_batching", out.texture_window_batching);
    std::string vsync;
    // The parser runs only if the key is present; without it the default interval stays and
    // nothing is refused.
    if (read_optional(video, "vsync", vsync) && !parse_vsync(vsync, out.vsync))
        refuse("[video] vsync must be \"on\"|\"off\"|\"immediate\"|\"adaptive\": {}", vsync);
    read_optional(video, "frame_interpolation", out.frame_interpolation);
    read_optional(video, "frame_interpolation_fps", out.frame_interpolation_fps);
    // 0 is let through as the display's own rate; otherwise 90 is the lowest value, so 60 is
    // refused. The default goes through this test too.
    if (out.frame_interpolation_fps != 0 && out.frame_interpolation_fps < 90)
        refuse("[video] frame_interpolation_fps must be 0 (display) or >= 90");
    read_optional(video, "offer_frame_interpolation", out.offer_frame_interpolation);
    std::string ratio;
    if (read_optional(video, "aspect_ratio", ratio) &&
        !parse_ratio(ratio, out.aspect_ratio_num, out.aspect_ratio_den))
        refuse(
            "[video] aspect_ratio must be \"W:H\", no narrower than 4:3 and no wider than 32:9 (e.g. \"4:3\", \"16:9\"): {}",
            ratio);
}

// A port's later key wins over an earlier one.
static void read_pad_modes(RuntimeConfig& out, const toml::value& controller) {
    // Each lambda takes pointers to the modes that its key governs, so one key can set both ports.
    // Any key that is present raises has_pad_modes, even if it names the mode that the port
    // already had.
    auto read_analog = [&](const char* key, std::initializer_list<i32*> modes) {
        bool analog;
        if (!read_optional(controller, key, analog)) return;
        for (i32* mode : modes) *mode = analog ? PAD_ANALOG : PAD_DIGITAL;
        out.has_pad_modes = true;
    };
    auto read_mode = [&](const char* key, std::initializer_list<i32*> modes) {
        std::string text;
        if (!read_optional(controller, key, text)) return;
        for (i32* mode : modes) *mode = parse_pad_mode(text);
        out.has_pad_modes = true;
    };
    // The order of these six calls is the precedence. With default_analog = true, p1_analog =
    // false and default_mode = "analog", port 1 goes analog, digital, analog: a default_mode
    // overrides even a port's own analog key. Only p1_mode and p2_mode have the last word.
    read_analog("default_analog", {&out.p1_mode, &out.p2_mode});
    read_analog("p1_analog", {&out.p1_mode});
    read_analog("p2_analog", {&out.p2_mode});
    read_mode("default_mode", {&out.p1_mode, &out.p2_mode});
    read_mode("p1_mode", {&out.p1_mode});
    read_mode("p2_mode", {&out.p2_mode});
}

static void read_controller(RuntimeConfig& out, const toml::value& controller) {
    constexpr const char* section = "controller";
    read_pad_modes(out, controller);
    read_optional(controller, "p1_device", out.p1_device);
    read_optional(controller, "p2_device", out.p2_device);
    // Judged by the text and not by whether the key is present: an empty string counts as no
    // device.
    out.has_p1_device = !out.p1_device.empty();
    out.has_p2_device = !out.p2_device.empty();
    read_optional(controller, "lock_mode", out.lock_mode);
    read_optional(controller, "lock_device", out.lock_device);
    std::vector<i64> guncon_ports;
    read_optional(controller, "guncon_ports", guncon_ports);
    // Ports count from 1. They are read as 64-bit numbers and checked before narrowing, so -1 or a
    // huge value is refused and can't wrap into a valid port. File order is kept, and so are
    // repeats.
    for (i64 port : guncon_ports) {
        if (!in_range(port, 1, 2)) refuse("[controller] guncon_ports entries must be 1 or 2, got {}", port);
        out.guncon_ports.push_back((u32)port);
    }
    // The flag records that the key was given, which tells an explicit 0 apart from an absent key.
    // The same holds for anti_deadzone below.
    out.has_deadzone = read_ranged(controller, section, "deadzone", 0, 32767, out.deadzone);
    i64 multitap_port;
    out.has_multitap_port = read_optional(controller, "multitap_port", multitap_port);
    // The local is uninitialised unless the key was found, so it may be read only inside this
    // branch.
    if (out.has_multitap_port) {
        if (!in_range(multitap_port, 1, 2))
            refuse("[controller] multitap_port must be 1 or 2, got {}", multitap_port);
        out.multitap_port = (u32)multitap_port;
    }
    out.has_multitap_analog = read_optional(controller, "multitap_analog", out.multitap_analog);
    read_optional(controller, "legacy_pad_config", out.legacy_pad_config);
    out.has_anti_deadzone = read_ranged(controller, section, "anti_deadzone", 0, 32767, out.anti_deadzone);
}

// A section that is absent leaves its fields in `out` untouched. The readers fill separate fields,
// so their order decides only which broken rule is reported first. Since a throw can leave `out`
// partly filled, a caller that catches it must not go on using the result.
void read_presentation_sections(RuntimeConfig& out, const toml::value& document) {
    if (const toml::value* video = find_key(document, "video")) {
        read_picture(out, *video);
        read_precision(out, *video);
        read_filters(out, *video);
        read_movie_skipping(out, *video);
        read_pacing(out, *video);
    }
    if (const toml::value* audio = find_key(document, "audio")) {
        read_ranged(*audio, "audio", "buffer_ms", 30, 500, out.buffer_ms);
        read_optional(*audio, "spu_hq", out.spu_hq);
    }
    if (const toml::value* controller = find_key(document, "controller")) read_controller(out, *controller);
}
