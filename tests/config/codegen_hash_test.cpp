// The code-generation hash: two known values, what changes it and what doesn't.
#include "config/game_config.h"

#include <gtest/gtest.h>

#include <functional>

// Everything empty and zero, without the defaults of a real description.
static GameConfig zero_config() {
    GameConfig config;
    config.screen_w_imms = {};
    config.screen_h_imms = {};
    return config;
}

TEST(CodegenHash, KnownValues) {
    GameConfig config = zero_config();
    EXPECT_EQ(codegen_config_hash(config), 0x670BF684u);
    config.sprite_tag_funcs = {0x80020000, 0x80010000, 0x80020000};
    EXPECT_EQ(codegen_config_hash(config), 0x51C248F1u);
}

TEST(CodegenHash, ChangesWithEveryInputAndOnlyWithThose) {
    using Change = std::function<void(GameConfig&)>;
    const Change base = [](GameConfig& c) {
        c.screen_w_imms = {400, 300};
        c.clip_edge_x_load_sites = {4};
        c.patches = {{"a", 0x80010000, 1, 2, ""}, {"b", 0x00020000, 3, 4, ""}};
        c.cull_keep = {{8, 42, 0}, {4, 42, 1}};
        c.load_charge_batch_funcs = {5, 5, 6};
    };
    const Change neutral[] = {
        [](auto& c) {
            c.patches = {{"x", 0xA0020000, 3, 4, "note"}, {"y", 0x00010000, 1, 2, ""}};
        },
        [](auto& c) {
            c.cull_keep = {{4, 42, 1}, {8, 42, 0}};
        },
        [](auto& c) {
            c.clip_edge_x_load_sites = {4, 4};
        },
        [](auto& c) { c.clip_edge_width = 400; }, // the first width as stored is the default
        [](auto& c) {
            c.load_charge_batch_funcs = {6, 5, 5};
        },
        [](auto& c) { c.hot_funcs = c.data_shard_funcs = {1}; },
    };
    const Change telling[] = {
        [](auto& c) { c.patches[0].replacement = 9; },
        [](auto& c) { c.cull_keep[0].address = 0x80000008; }, // addresses count as written
        [](auto& c) { c.cull_keep.push_back(c.cull_keep[0]); },
        [](auto& c) { c.bias_lower_sites = {1}; },
        [](auto& c) { c.bgez_sites = {1}; },
        [](auto& c) { c.clip_edge_width = 300; },
        [](auto& c) {
            c.masked_reject = {{4, 0x14400000, 1}};
        },
        [](auto& c) { c.load_charge_batch = true; },
        [](auto& c) {
            c.load_charge_batch_funcs = {5, 6};
        },
        [](auto& c) { c.bg2d.init_func = 1; },
        [](auto& c) { c.aspect_cone.queue_type_masks[2] = 1; },
        [](auto& c) {
            c.aspect_cone_sites = {{4, 42, 1, 0, 0, 0, 0, true}};
        },
    };
    GameConfig first = zero_config();
    base(first);
    const u32 hash = codegen_config_hash(first);
    for (const Change& change : neutral) {
        GameConfig config = first;
        change(config);
        EXPECT_EQ(codegen_config_hash(config), hash) << &change - neutral;
    }
    for (const Change& change : telling) {
        GameConfig config = first;
        change(config);
        EXPECT_NE(codegen_config_hash(config), hash) << &change - telling;
    }
}
