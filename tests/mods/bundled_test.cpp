// The packages that ship with the program: their manifests are sound, and a player may switch on all of them.
#include "mods/packages/plan.h"

#include <gtest/gtest.h>

TEST(Bundled, EverythingSwitchedOn) {
    VantrelV4::ModPackageManager manager{SOURCE_FOLDER "/assets/mods"};
    std::string error;
    ASSERT_TRUE(manager.load_catalog(&error)) << error;
    EXPECT_EQ(manager.catalog_warnings, std::vector<std::string>());
    EXPECT_EQ(manager.catalog.size(), 6u);
    std::vector<std::string> keys;
    for (const auto& [id, versions] : manager.catalog)
        for (const ModFeature& feature : versions.begin()->second.features)
            manager.selections[id].features[feature.id] = {true, true, {}, {}};
    is_mod_plugin_usable = [](const std::string&) { return true; };
    const ModPlan plan = manager.resolve("any", "", "");
    is_mod_plugin_usable = nullptr;
    for (const ModPlanActiveFeature& feature : plan.active_features) keys.push_back(feature.key);
    EXPECT_EQ(plan.errors, std::vector<std::string>());
    EXPECT_EQ(keys, std::vector<std::string>({"pindle.widescreen", "pindle.framerate", "pindle.drawdistance",
                                              "pindle.pc", "psx.8mb-ram", "psx.bezel", "psx.cd-speed",
                                              "psx.fast-loading", "psx.pgxp"}));
}
