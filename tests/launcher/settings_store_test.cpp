// How texts in a settings file are understood.
#include "settings/settings_store.h"

#include <climits>
#include <gtest/gtest.h>

using namespace cvf;

// Writes texts into MemorySettings and CallbackSettings and reads them back as switches and
// numbers. Values are kept as text, so the getters take a fallback for what they can't use, and
// the setters decide which form is written. The later tests cover a switch that can be overridden
// and a store whose data lives in its owner's functions.
TEST(SettingsStore, UnderstandsWhatPeopleWrite) {
    MemorySettings store;
    for (const char* text : {"on", "1", "yes", "true"}) {
        store.Set("key", text);
        EXPECT_TRUE(store.GetBool("key", false)) << text;
    }
    for (const char* text : {"off", "0", "no", "false"}) {
        store.Set("key", text);
        EXPECT_FALSE(store.GetBool("key", true)) << text;
    }
    // Only the exact lower case words count, so each of these must give back whichever fallback
    // was passed.
    for (const char* text : {"", "Yes", "2", " on"}) {
        store.Set("key", text);
        EXPECT_TRUE(store.GetBool("key", true) && !store.GetBool("key", false)) << text;
    }
    // A number is read from the front as far as it goes: "1,5" stops at the comma and gives 1.
    // With no usable number there the fallback 99 is returned, and an integer that is too large
    // becomes INT_MAX.
    const struct {
        const char* text;
        int number;
        float fraction;
    } cases[] = {{"12abc", 12, 12}, {" -7", -7, -7},   {"+5", 5, 5},
                 {"1,5", 1, 1},     {"1.5x", 1, 1.5f}, {"abc", 99, 99},
                 {"", 99, 99},      {"nan", 99, 99},   {"9999999999", INT_MAX, 1e10f}};
    for (const auto& each : cases) {
        store.Set("key", each.text);
        EXPECT_EQ(store.GetInt("key", 99), each.number) << each.text;
        EXPECT_EQ(store.GetFloat("key", 99), each.fraction) << each.text;
    }
    // The 2 is the number of decimals and the 1 is the value.
    store.SetFloat("key", 2, 1);
    EXPECT_EQ(store.Get("key", ""), "1.00");
    store.SetInt("key", -42);
    EXPECT_EQ(store.Get("key", ""), "-42");
}

TEST(SettingsStore, SwitchesThatAreOnCanBeOverridden) {
    MemorySettings store;
    EXPECT_TRUE(SettingOrOverride(store, "key", true, false)) << "nobody has chosen";
    store.SetBool("key", false);
    EXPECT_FALSE(SettingOrOverride(store, "key", true, false));
    EXPECT_TRUE(SettingOrOverride(store, "key", true, true));
    // The stored false counts only while the third argument is true and the fourth is false.
    EXPECT_TRUE(SettingOrOverride(store, "key", false, false));
}

TEST(SettingsStore, CanBeKeptByWhoeverMadeIt) {
    CallbackSettings store("true", "false");
    // Without functions a written value is dropped, yet Save reports success.
    store.Set("key", "lost");
    store.ResetAll();
    EXPECT_EQ(store.Get("key", "fallback"), "fallback");
    EXPECT_TRUE(store.Save());

    std::string kept;
    store.get_fn = [&](std::string_view key) { return key == "key" ? kept : ""; };
    store.set_fn = [&](std::string_view, const std::string& value) { kept = value; };
    store.save_fn = [] { return false; };
    store.reset_fn = [&] { kept.clear(); };
    EXPECT_TRUE(store.GetBool("key", true)) << "an empty value is none";
    store.SetBool("key", true);
    EXPECT_EQ(kept, "true");
    EXPECT_TRUE(store.GetBool("key", false));
    EXPECT_FALSE(store.Save());
    store.ResetAll();
    EXPECT_EQ(store.Get("key", "fallback"), "fallback");
}
