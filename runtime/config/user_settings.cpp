// Reads settings.toml: first what stands in player_settings, then the keys with rules of their own. Each
// small reader below is one kind of rule; a value it can't use leaves the entry alone.
#include "config/user_settings.h"

#include "config/runtime_config.h"
#include "config/toml_file.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <stdexcept>

#include <fmt/format.h>

constexpr i64 PAD_CODE_MAX = 1000 + ((1 << 21) - 1); // a chord of all 21 buttons
constexpr i64 STICK_MAX = 32767;

std::vector<std::string> setting_words(std::string_view list) {
    std::vector<std::string> words;
    while (!list.empty()) {
        words.emplace_back(list.substr(0, list.find(',')));
        list.remove_prefix(std::min(words.back().size() + 1, list.size()));
    }
    return words;
}

i32 word_place(std::string_view list, std::string_view word) {
    const std::vector<std::string> words = setting_words(list);
    const auto found = std::find(words.begin(), words.end(), word);
    return found == words.end() ? -1 : (i32)(found - words.begin());
}

const char* written_words(const PlayerSetting& setting) {
    if (*setting.written) return setting.written;
    return setting.values.is_switch() ? "false,true" : setting.values.words;
}

const PlayerSetting& player_setting(std::string_view choice) {
    for (const PlayerSetting& setting : player_settings)
        if (setting.choice == choice) return setting;
    throw std::logic_error(fmt::format("player_settings has no {}", choice));
}

i32 usual_setting(const char* choice) {
    const PlayerSetting& setting = player_setting(choice);
    const char* const value = setting.by_itself ? setting.by_itself : setting.initial;
    return *setting.values.words ? word_place(setting.values.words, value) : atoi(value);
}

UserSettings::UserSettings() {
    for (const PlayerSetting& setting : player_settings) {
        const auto [flag, number] = setting.field;
        if (flag) this->*flag = usual_setting(setting.choice) != 0;
        if (number) this->*number = usual_setting(setting.choice);
    }
}

static const toml::value& find_section(const toml::value& document, const char* name) {
    static const toml::value none = toml::table{};
    const toml::value* found = find_key(document, name);
    return found && found->is_table() ? *found : none;
}

static void read_flag(const toml::value& section, const std::string& key, Setting<bool>& out) {
    const toml::value* found = find_key(section, key.c_str());
    if (found && found->is_boolean()) out.take(found->as_boolean());
}

// An empty text counts as not given.
template <typename Text>
static void read_text(const toml::value& section, const std::string& key, Setting<Text>& out) {
    const toml::value* found = find_key(section, key.c_str());
    if (found && found->is_string() && !found->as_string().empty()) out.take(found->as_string());
}

// One of `words`, whose places in the list are the stored numbers.
static void read_word(const toml::value& section, const std::string& key, const char* words,
                      Setting<i32>& out) {
    Setting<std::string> text;
    read_text(section, key, text);
    const i32 place = word_place(words, text.value);
    if (place >= 0) out.take(place);
}

static bool read_integer(const toml::value& section, const std::string& key, i64& out) {
    const toml::value* found = find_key(section, key.c_str());
    if (!found || !found->is_integer()) return false;
    out = found->as_integer();
    return true;
}

static void read_within(const toml::value& section, const std::string& key, i64 low, i64 high,
                        Setting<i32>& out) {
    i64 value;
    if (read_integer(section, key, value) && value >= low && value <= high) out.take((i32)value);
}

static void read_clamped(const toml::value& section, const std::string& key, i32 low, i32 high,
                         Setting<i32>& out) {
    i64 value;
    if (read_integer(section, key, value)) out.take(std::clamp((i32)value, low, high));
}

// The nearest of the rising `steps`; a tie goes to the smaller.
static void read_nearest(const toml::value& section, const char* key, std::initializer_list<i32> steps,
                         Setting<i32>& out) {
    i64 value;
    if (!read_integer(section, key, value)) return;
    auto distance = [&](i32 step) { return std::abs((i64)(i32)value - step); };
    out.take(*std::min_element(steps.begin(), steps.end(),
                               [&](i32 a, i32 b) { return distance(a) < distance(b); }));
}

static void read_player_setting(UserSettings& out, const toml::value& document,
                                const PlayerSetting& setting) {
    const auto [flag, number] = setting.field;
    if (!flag && !number) return;
    const toml::value& section = find_section(document, setting.section);
    const std::string key = setting_words(setting.keys)[0];
    if (flag)
        read_flag(section, key, out.*flag);
    else if (*setting.values.words)
        read_word(section, key, written_words(setting), out.*number);
    else
        read_clamped(section, key, setting.values.low, setting.values.high, out.*number);
}

static void read_internal_resolution(const toml::value& video, Setting<i32>& out) {
    read_within(video, "internal_resolution", 2, 8640, out);
    Setting<std::string> word;
    i32 resolution;
    read_text(video, "internal_resolution", word);
    if (word.set && parse_resolution_word(word.value, resolution)) out.take(resolution);
}

static void read_picture(UserSettings& out, const toml::value& video) {
    read_word(video, "renderer", "software,opengl,vulkan", out.renderer);
    read_within(video, "supersampling", 1, 32, out.supersampling);
    read_internal_resolution(video, out.internal_resolution);
    read_within(video, "window_width", 640, 7680, out.window_width);
    read_word(video, "fmv_filter", "nearest,bilinear,sharp,bicubic", out.fmv_filter);
    read_flag(video, "perspective_texturing", out.perspective_texturing);
    read_flag(video, "scanlines", out.scanlines);
    const toml::value* strength = find_key(video, "scanline_strength");
    if (strength && strength->is_floating() && !std::isnan(strength->as_floating()))
        out.scanline_strength.take(std::clamp(strength->as_floating(), 0.0, 1.0));
    read_flag(video, "fxaa", out.fxaa);
}

static void read_fullscreen(const toml::value& video, Setting<i32>& out) {
    i64 mode;
    Setting<bool> borderless;
    read_flag(video, "fullscreen", borderless);
    if (borderless.set) out.take(borderless.value);
    if (read_integer(video, "fullscreen", mode)) out.take(mode >= 0 && mode <= 2 ? (i32)mode : 0);
}

static void read_vsync(const toml::value& video, Setting<i32>& out) {
    Setting<std::string> word;
    i32 interval;
    read_text(video, "vsync", word);
    if (parse_vsync(word.value, interval)) out.take(interval);
}

static void read_presentation(UserSettings& out, const toml::value& video) {
    read_flag(video, "auto_skip_fmv", out.auto_skip_fmv);
    read_flag(video, "turbo_loads", out.turbo_loads);
    read_flag(video, "fast_boot", out.fast_boot);
    read_flag(video, "bios_hle", out.bios_hle);
    read_fullscreen(video, out.fullscreen);
    read_flag(video, "low_latency_input", out.low_latency_input);
    read_vsync(video, out.vsync);
    read_flag(video, "frame_interpolation", out.frame_interpolation);
    i64 number;
    if (read_integer(video, "frame_interpolation_fps", number) && ((i32)number == 0 || (i32)number >= 90))
        out.frame_interpolation_fps.take((i32)number);
    Setting<std::string> ratio;
    AspectRatio aspect;
    read_text(video, "aspect_ratio", ratio);
    if (ratio.set && parse_ratio(ratio.value, aspect.num, aspect.den)) out.aspect_ratio.take(aspect);
    read_flag(video, "adaptive_view", out.adaptive_view);
    read_nearest(video, "rewind_depth", {50, 100, 150, 200}, out.rewind_depth);
    read_nearest(video, "rewind_interval", {1, 4, 8, 12, 15}, out.rewind_interval);
}

static void read_gun_and_audio(UserSettings& out, const toml::value& gun, const toml::value& audio) {
    read_clamped(gun, "crosshair", 0, 2, out.crosshair);
    read_clamped(gun, "crosshair_style", 0, 2, out.crosshair_style);
    read_clamped(gun, "crosshair_size", 0, 2, out.crosshair_size);
    read_clamped(gun, "aim_speed", 25, 300, out.aim_speed);
    i64 rate;
    constexpr i32 rates[] = {32000, 32040, 44100, 48000};
    if (read_integer(audio, "frequency", rate) &&
        std::find(std::begin(rates), std::end(rates), (i32)rate) != std::end(rates))
        out.frequency.take((i32)rate);
    read_clamped(audio, "latency_ms", 40, 250, out.latency_ms);
}

static void read_hotkeys(UserSettings& out, const toml::value& hotkeys) {
    read_within(hotkeys, "rewind_pad", 0, PAD_CODE_MAX, out.rewind_pad);
    read_within(hotkeys, "save_state_menu_pad", 0, PAD_CODE_MAX, out.save_state_menu_pad);
    read_within(hotkeys, "fast_forward_pad", 0, PAD_CODE_MAX, out.fast_forward_pad);
    read_within(hotkeys, "fast_forward_toggle_pad", 0, PAD_CODE_MAX, out.fast_forward_toggle_pad);
}

static void read_media(UserSettings& out, const toml::value& document) {
    read_text(find_section(document, "bios"), "path", out.bios_path);
    const toml::value& disc = find_section(document, "disc");
    read_text(disc, "path", out.disc_path);
    i64 number;
    if (read_integer(disc, "selected", number)) out.disc_selected.take(std::max((i32)number, 1));
    const toml::value& memcard = find_section(document, "memcard");
    read_text(memcard, "dir", out.memcard_dir);
    read_text(memcard, "card1", out.memcard_card1);
    read_text(memcard, "card2", out.memcard_card2);
    read_flag(memcard, "enable1", out.memcard_enable1);
    read_flag(memcard, "enable2", out.memcard_enable2);
}

static void read_quillet_timing(UserSettings& out, const toml::value& section) {
    Setting<std::string> mode;
    read_text(section, "mode", mode);
    mode.value = ascii_lower(mode.value);
    for (const char* word : {"off", "easy", "stock", "medium", "custom", "permissive"})
        if (mode.value == word) out.quillet_mode.take(mode.value);
    read_within(section, "extra_early", 0, 60, out.extra_early);
    read_within(section, "extra_late", 0, 60, out.extra_late);
}

static void read_player(UserSettings& out, const toml::value& controller, u32 player) {
    auto key = [&](const char* ending) { return fmt::format("p{}_{}", player + 1, ending); };
    read_text(controller, key("device"), out.player_device[player]);
    Setting<bool> analog;
    read_flag(controller, key("analog"), analog);
    if (analog.set) out.player_mode[player].take(analog.value ? PAD_ANALOG : PAD_DIGITAL);
    const toml::value* mode = find_key(controller, key("mode").c_str());
    if (mode && mode->is_string())
        out.player_mode[player].take(ascii_lower(mode->as_string()) == "digital" ? PAD_DIGITAL : PAD_ANALOG);
    read_within(controller, key("deadzone"), 0, STICK_MAX, out.player_deadzone[player]);
}

static void read_controller(UserSettings& out, const toml::value& controller) {
    for (u32 player = 0; player < out.player_mode.size(); player++) read_player(out, controller, player);
    read_flag(controller, "multitap", out.multitap);
    read_flag(controller, "multitap_analog", out.multitap_analog);
    read_within(controller, "deadzone", 0, STICK_MAX, out.deadzone);
    for (Setting<i32>& own : out.player_deadzone)
        if (out.deadzone.set && !own.set) own = out.deadzone;
}

UserSettings load_user_settings(const std::filesystem::path& path) {
    UserSettings out;
    std::error_code error;
    if (path.empty() || !std::filesystem::exists(path, error)) return out;
    toml::value document;
    try {
        document = read_toml_file(path);
    } catch (const TomlSyntaxError&) {
        out.syntax_error = true;
        return out;
    } catch (const std::exception& failure) {
        out.read_error = failure.what();
        return out;
    }
    for (const PlayerSetting& setting : player_settings) read_player_setting(out, document, setting);
    const toml::value& video = find_section(document, "video");
    read_picture(out, video);
    read_presentation(out, video);
    read_gun_and_audio(out, find_section(document, "gun"), find_section(document, "audio"));
    read_hotkeys(out, find_section(document, "hotkeys"));
    read_flag(find_section(document, "launcher"), "skip_launcher", out.skip_launcher);
    read_text(find_section(document, "netplay"), "player_name", out.player_name);
    read_text(find_section(document, "netplay"), "lobby_url", out.lobby_url);
    read_media(out, document);
    read_text(find_section(document, "localization"), "language", out.language);
    read_quillet_timing(out, find_section(document, "quillet_timing"));
    read_controller(out, find_section(document, "controller"));
    return out;
}
