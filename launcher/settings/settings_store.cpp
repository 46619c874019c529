#include "settings/settings_store.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <fmt/format.h>

namespace cvf {

bool SettingsStore::GetBool(std::string_view key, bool fallback) {
    const std::string text = Get(key, "");
    const auto is = [&](auto... words) { return ((text == words) || ...); };
    if (is(true_word, "1", "on", "yes", "true")) return true;
    return is(false_word, "0", "off", "no", "false") ? false : fallback;
}

int SettingsStore::GetInt(std::string_view key, int fallback) {
    const std::string text = Get(key, "");
    char* end;
    const long number = std::strtol(text.c_str(), &end, 10);
    return end == text.c_str() ? fallback : (int)std::clamp<long>(number, INT_MIN, INT_MAX);
}

float SettingsStore::GetFloat(std::string_view key, float fallback) {
    const std::string text = Get(key, "");
    char* end;
    const float number = std::strtof(text.c_str(), &end);
    return end == text.c_str() || !std::isfinite(number) ? fallback : number;
}

void SettingsStore::SetBool(std::string_view key, bool value) { Set(key, value ? true_word : false_word); }
void SettingsStore::SetInt(std::string_view key, int value) { Set(key, std::to_string(value)); }
void SettingsStore::SetFloat(std::string_view key, int decimals, float value) {
    Set(key, fmt::format("{:.{}f}", value, decimals));
}

bool SettingOrOverride(SettingsStore& store, std::string_view key, bool applies, bool forced) {
    return !applies || forced || store.GetBool(key, true);
}

std::string MemorySettings::Get(std::string_view key, std::string_view fallback) {
    const auto found = values.find(key);
    return std::string(found == values.end() || found->second.empty() ? fallback : found->second);
}

void MemorySettings::Set(std::string_view key, std::string value) {
    values.insert_or_assign(std::string(key), std::move(value));
}

CallbackSettings::CallbackSettings(std::string its_true, std::string its_false) {
    true_word = std::move(its_true), false_word = std::move(its_false);
}

std::string CallbackSettings::Get(std::string_view key, std::string_view fallback) {
    std::string value = get_fn ? get_fn(key) : "";
    return value.empty() ? std::string(fallback) : value;
}

void CallbackSettings::Set(std::string_view key, std::string value) {
    if (set_fn) set_fn(key, value);
}

void CallbackSettings::ResetAll() {
    if (reset_fn) reset_fn();
}

} // namespace cvf
