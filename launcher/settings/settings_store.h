// Every setting of the launcher is a text under a key. A store changes in memory; Save brings the changes to
// where they are kept. Interface thread only.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>

namespace cvf {

class SettingsStore {
  public:
    virtual ~SettingsStore() = default;
    virtual std::string Get(std::string_view key, std::string_view fallback) = 0; // an empty value is none
    virtual void Set(std::string_view key, std::string value) = 0;
    virtual bool Save() = 0;
    virtual void ResetAll() {} // forgets every key
    virtual void Refresh() {}  // takes what others have written, unless something here waits to be saved

    // A text that is no such value gives the fallback.
    bool GetBool(std::string_view key, bool fallback);
    int GetInt(std::string_view key, int fallback);
    float GetFloat(std::string_view key, float fallback);

    void SetBool(std::string_view key, bool value);
    void SetInt(std::string_view key, int value);
    void SetFloat(std::string_view key, int decimals, float value);

  protected:
    std::string true_word = "on", false_word = "off";
};

// A switch that is on until the player turns it off, where it counts at all and nothing asks for it anyway.
bool SettingOrOverride(SettingsStore& store, std::string_view key, bool applies, bool forced);

// Kept in memory only.
class MemorySettings : public SettingsStore {
  public:
    std::string Get(std::string_view key, std::string_view fallback) override;
    void Set(std::string_view key, std::string value) override;
    bool Save() override { return true; }
    void ResetAll() override { values.clear(); }

    std::map<std::string, std::string, std::less<>> values;
};

// Kept by whoever made it, who may leave any of the four out.
class CallbackSettings : public SettingsStore {
  public:
    explicit CallbackSettings(std::string its_true = "on", std::string its_false = "off");
    std::string Get(std::string_view key, std::string_view fallback) override;
    void Set(std::string_view key, std::string value) override;
    bool Save() override { return !save_fn || save_fn(); }
    void ResetAll() override;

    std::function<std::string(std::string_view key)> get_fn;
    std::function<void(std::string_view key, const std::string& value)> set_fn;
    std::function<bool()> save_fn;
    std::function<void()> reset_fn;
};

} // namespace cvf
