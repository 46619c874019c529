// game.toml: which values a description gives, and which of its faults is reported.
#include "config/game_config.h"
#include "config/psx_exe.h"
#include "description.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <functional>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
namespace fs = std::filesystem;

struct Refusal {
    const char* text;
    const char* message; // exact, or a part of a library's message when it begins with "~"
};

static void expect_refusals(std::initializer_list<Refusal> cases) {
    for (const auto& [text, message] : cases) {
        std::string got = Description().message(text);
        if (message[0] == '~')
            EXPECT_THAT(got, HasSubstr(message + 1)) << text;
        else
            EXPECT_EQ(got, message) << text;
    }
}

struct Acceptance {
    const char* text;
    std::function<void(const GameConfig&)> check;
};

static void expect_accepted(std::initializer_list<Acceptance> cases) {
    for (const auto& [text, check] : cases) {
        SCOPED_TRACE(text);
        ASSERT_NO_THROW(check(Description().load(text)));
    }
}

TEST(GameConfig, GameTable) {
    const struct {
        const char* game;
        std::function<void(const GameConfig&)> check;
    } cases[] = {
        {"load_address = ' 0x80010000 rest'", [](auto& c) { EXPECT_EQ(c.entry_pc, 0x80010000); }},
        {"load_address = '0x80010000'\nexe = 'a'\nrom = 'b'",
         [](auto& c) { EXPECT_EQ(c.exe_path, c.project_root / "a"); }},
        {"load_address = '100000000'", [](auto& c) { EXPECT_EQ(c.load_address, 0); }},
        {"load_address = '0'\ndiscs = []\ndisc = 'x.cue'", [](auto& c) { EXPECT_THAT(c.discs, IsEmpty()); }},
        {"load_address = '0'\ndisc = '/x.cue'", [](auto& c) { EXPECT_THAT(c.discs, ElementsAre("/x.cue")); }},
        {"load_address = '0'\nplayers = 4294967298\ndisc_crc = 'ff'\ndisc_sha1 = 'AB'",
         [](auto& c) {
             EXPECT_EQ(c.players, 2);
             EXPECT_TRUE(c.has_disc_crc);
             EXPECT_EQ(c.disc_sha1, "ab");
             EXPECT_EQ(c.stack_base, 0x801FFFF0);
         }},
    };
    for (const auto& [game, check] : cases) {
        SCOPED_TRACE(game);
        Description description;
        description.game = std::string("name = 'n'\ntext_size = '1000'\n") + game + "\n";
        if (!strstr(game, "exe")) description.game += "rom = 'b'\n";
        check(description.load());
    }
}

TEST(GameConfig, GameTableFaults) {
    const struct {
        const char* game;
        const char* message;
    } cases[] = {
        {"exe = 'x'", "~name"},
        {"name = 5\nexe = 'x'", "~"},
        {"name = 'n'", "{}: [game] missing 'exe' or 'rom' field"},
        {"name = 'n'\nexe = 'x'\ntext_size = '0'",
         "game.toml: missing 'load_address' in [game] and could not auto-detect from EXE header"},
        {"name = 'n'\nexe = 'x'\nload_address = '0'",
         "game.toml: missing 'text_size' in [game] and could not auto-detect from EXE header"},
        {"name = 'n'\nexe = 'x'\nload_address = ''",
         "config field 'game.load_address': expected hex string, got '' (stoul)"},
        {"name = 'n'\nexe = 'x'\nload_address = '0x11112222333344445'",
         "config field 'game.load_address': expected hex string, got '0x11112222333344445' (stoul)"},
    };
    for (const auto& [game, message] : cases) {
        Description description;
        description.game = std::string(game) + "\n";
        std::string got = description.message();
        EXPECT_FALSE(got.empty()) << game;
        if (message[0] == '~')
            EXPECT_THAT(got, HasSubstr(message + 1)) << game;
        else
            EXPECT_EQ(got, message);
    }
}

TEST(GameConfig, FileAndProjectRoot) {
    TempFolder folder;
    const std::string body = "name='n'\nexe='e'\nload_address='0'\ntext_size='0'\n[recompiler]\nseeds='s'\n";
    fs::current_path(folder.path);
    try {
        load_game_config("none.toml");
        FAIL();
    } catch (const std::exception& error) {
        EXPECT_EQ(error.what(), "game config not found: " + (folder.path / "none.toml").string());
    }
    EXPECT_THROW(load_game_config(folder.path), std::exception); // a folder

    // A mark seven folders up counts, one eight folders up doesn't.
    folder.write("1/.git", "");
    fs::path seven = folder.write("1/2/3/4/5/6/7/8/game.toml", "[program]\n" + body);
    fs::path eight =
        folder.write("1/2/3/4/5/6/7/8/9/game.toml", "[game]\n" + body + "[program]\nname='other'\n");
    EXPECT_EQ(load_game_config(seven).project_root, folder.path / "1");
    EXPECT_EQ(load_game_config(eight).project_root, eight.parent_path());
    EXPECT_EQ(load_game_config(eight).name, "n");

    Description broken;
    EXPECT_THAT(broken.message("[video\n"), testing::StartsWith("TOML syntax error in {}: "));
    fs::path bare = folder.write("bare.toml", "x = 1\n");
    EXPECT_THROW(
        {
            try {
                load_game_config(bare);
            } catch (const std::runtime_error& error) {
                EXPECT_EQ(error.what(), bare.string() + ": missing [game] (or [program]) block");
                throw;
            }
        },
        std::runtime_error);
}

TEST(GameConfig, Netplay) {
    expect_accepted({
        {"[netplay]\nlocal_viewport='Vertical_Split'\nlocal_viewport_aspect=''\nrequired_disc_fps=['AB','']\n",
         [](auto& c) {
             EXPECT_EQ(c.local_viewport, "vertical_split");
             EXPECT_THAT(c.required_disc_fps, ElementsAre("ab", ""));
         }},
        {"[netplay]\nrequired_leadout_lba=-1\n",
         [](auto& c) {
             EXPECT_TRUE(c.has_required_leadout_lba);
             EXPECT_EQ(c.required_leadout_lba, 0xFFFFFFFF);
         }},
    });
    expect_refusals({
        {"[netplay]\nlocal_viewport='Both'\n",
         "[netplay] local_viewport must be \"vertical_split\", got 'both'"},
        {"[netplay]\nlocal_viewport_aspect='4:3'\n",
         "[netplay] local_viewport_aspect must be \"16:9\", \"21:9\", or \"adaptive\", got '4:3'"},
        {"[netplay]\nlocal_viewport_aspect='21:9'\n",
         "[netplay] local_viewport_aspect requires local_viewport"},
        {"[netplay]\nlocal_viewport_renderer=''\n",
         "[netplay] local_viewport_renderer must be \"native_wide\" or \"projection\", got ''"},
        {"[netplay]\nlocal_viewport_renderer='projection'\n",
         "[netplay] local_viewport_renderer requires local_viewport"},
        {"[netplay]\nlocal_viewport_state_addr='1'\n",
         "[netplay] local_viewport_state_addr and local_viewport_state_values must be set together"},
        {"[netplay]\nlocal_viewport_state_addr='1'\nlocal_viewport_state_values=[]\n",
         "[netplay] local_viewport_state_addr requires local_viewport"},
        {"[netplay]\nlocal_viewport='vertical_split'\nlocal_viewport_state_addr='1'\n"
         "local_viewport_state_values=[]\n",
         "[netplay] local_viewport_state_values must not be empty"},
        {"[netplay]\nrequire_cue=1\n", "~"},
    });
}

TEST(GameConfig, Recompiler) {
    auto patch = [](const char* id, const char* address) {
        return std::string("[[recompiler.patch]]\nid='") + id + "'\naddress='" + address +
               "'\nexpected='0'\nreplacement='1'\n";
    };
    expect_accepted({
        {"",
         [](auto& c) {
             EXPECT_EQ(c.out_stem, "GAME");
             EXPECT_EQ(c.out_dir, c.project_root / "generated");
             EXPECT_TRUE(c.bios_thunks.empty());
         }},
        {"load_charge_batch=true\nhot_funcs=['2','1','2']\n",
         [](auto& c) { EXPECT_THAT(c.load_charge_batch_funcs, ElementsAre(2, 1, 2)); }},
        {"load_charge_batch=true\nhot_funcs=['2']\nload_charge_batch_funcs=['3']\n",
         [](auto& c) { EXPECT_THAT(c.load_charge_batch_funcs, ElementsAre(3)); }},
        {"mod_instruction_sites=['807FFFFC']\n",
         [](auto& c) { EXPECT_THAT(c.mod_instruction_sites, ElementsAre(0x807FFFFC)); }},
        {(patch("a", "80012340") + patch("b", "80012344")).c_str(),
         [](auto& c) { EXPECT_EQ(c.patches[1].address, 0x80012344); }},
        {"[load_accel.vsync_query]\nevent_horizon_sites=['1']\n",
         [](auto& c) { EXPECT_THAT(c.event_horizon_sites, IsEmpty()); }},
        {"[load_accel.vsync_query]\nevent_horizon_sites=['1']\nfunc='2'\ncounter_addr='3'\ngpustat_ptr_addr='4'\n"
         "timer1_ptr_addr='5'\ntimer1_cache_addr='6'\n",
         [](auto& c) {
             EXPECT_THAT(c.event_horizon_sites, ElementsAre(1));
             EXPECT_EQ(c.vsync_query_timer1_cache_addr, 6);
         }},
    });
    expect_refusals({
        {"discovery='Reachable'\n", "{}: [recompiler].discovery must be 'whole-image' or 'reachable'"},
        {patch("", "x").c_str(),
         "config field 'recompiler.patch.address': expected hex string, got 'x' (stoul)"},
        {patch("", "80012342").c_str(), "recompiler.patch.id must not be empty"},
        {patch("a", "80012342").c_str(),
         "{}: recompiler patch 'a' address 0x80012342 is not instruction-aligned"},
        {(patch("a", "0") + patch("a", "0")).c_str(), "{}: duplicate [[recompiler.patch]] id 'a'"},
        {(patch("a", "80012340") + patch("b", "00012340")).c_str(),
         "{}: duplicate [[recompiler.patch]] physical address 0x00012340 (KUSEG/KSEG aliases are one site)"},
        {"mod_instruction_sites=['80800000', 'x']\n", "mod instruction site must be aligned main RAM"},
        {"mod_instruction_sites=['80010002']\n", "mod instruction site must be aligned main RAM"},
        {"mod_instruction_sites=['C0000000']\n", "mod instruction site must be aligned main RAM"},
        {"[load_accel.vsync_query]\nfunc='2'\ncounter_addr='3'\ngpustat_ptr_addr='4'\ntimer1_ptr_addr='5'\n",
         "{}: [load_accel.vsync_query] func, counter_addr, gpustat_ptr_addr, timer1_ptr_addr, and timer1_cache_addr must be set together"},
    });
    for (auto [exe, stem] :
         {std::pair("data/GAME.EXE", "GAME"), {"MAIN.PSX", "MAIN.PSX"}, {".bin", ""}, {"x", "x"}}) {
        Description description;
        description.game = std::string("name='n'\nload_address='0'\ntext_size='0'\nexe='") + exe + "'\n";
        EXPECT_EQ(description.load().out_stem, stem);
        description.recompiler = "";
        EXPECT_EQ(description.message(), "{}: [recompiler] missing 'seeds' field");
    }
}

TEST(GameConfig, Widescreen) {
    auto bound = [](const char* address, const char* word) {
        return std::string("[[widescreen.signed_x_bound]]\naddress='") + address + "'\nexpected='" + word +
               "'\n";
    };
    expect_accepted({
        {"",
         [](auto& c) {
             EXPECT_TRUE(c.native_wide && c.offer);
             EXPECT_EQ(c.bg2d.layer_base, 0x800971F8);
             EXPECT_EQ(c.bg2d.packet_cap, 1000);
             EXPECT_THAT(c.screen_w_imms, ElementsAre(320, 321));
             EXPECT_THAT(c.screen_h_imms, ElementsAre(224, 241));
         }},
        {"[widescreen]\nsprite_tag_funcs=[]\nauto_ui_anchor='in_place'\nnw_left_hud_packet_lo='10'\n"
         "nw_left_hud_packet_hi='80000000'\nnw_textured_edge_scale=400\n",
         [](auto& c) { EXPECT_EQ(c.auto_ui_anchor, 1); }},
        {bound("80010002", "3C610000").c_str(), // LUI with rs set
         [](auto& c) { EXPECT_EQ(c.signed_x_bounds[0].address, 0x80010002); }},
        {"[widescreen.bg2d]\nring_cols=32\nring_base='0'\n",
         [](auto& c) {
             EXPECT_EQ(c.bg2d.layer_base, 0x800971F8);
             EXPECT_EQ(c.bg2d.ring_base, 0);
         }},
        {"[widescreen]\nbackdrop.x_sites=[]\ndome.call_sites=['1']\n",
         [](auto& c) { EXPECT_THAT(c.dome_call_sites, ElementsAre(1)); }},
    });
    expect_refusals({
        {"[widescreen]\nsprite_tag_funcs=['1']\nsprite_anchor_addr='0'\n",
         "{}: [widescreen] sprite_tag_funcs requires sprite_anchor_addr"},
        {"[widescreen]\nauto_ui_anchor='Edges'\n",
         "{}: [widescreen] auto_ui_anchor must be \"edges\" or \"in_place\", got \"Edges\""},
        {"[widescreen]\ngameplay_state_values=['x']\n",
         "{}: [widescreen] gameplay_state_addr and gameplay_state_values must be set together"},
        {"[widescreen]\ngameplay_state_addr='1'\ngameplay_state_values=[]\n",
         "{}: [widescreen] gameplay_state_values must not be empty"},
        {"[widescreen]\nnw_left_hud_packet_lo='1'\n",
         "{}: [widescreen] nw_left_hud_packet_lo and nw_left_hud_packet_hi must be set together"},
        {"[widescreen]\nnw_left_hud_packet_lo='10'\nnw_left_hud_packet_hi='10'\n",
         "{}: [widescreen] nw_left_hud_packet range is empty or reversed"},
        {"[widescreen]\nnw_textured_edge_scale=-1\n",
         "{}: [widescreen] nw_textured_edge_scale must be 0 or in [100, 400]"},
        {"[widescreen]\nnw_textured_edge_scale=99\n",
         "{}: [widescreen] nw_textured_edge_scale must be 0 or in [100, 400]"},
        {bound("0", "28410140").c_str(),
         "{}: [[widescreen.signed_x_bound]] expected must be LUI or ADDIU/ORI"},
        {bound("0", "24410140").c_str(),
         "{}: [[widescreen.signed_x_bound]] ADDIU/ORI expected must use rs=$zero"},
        {bound("0", "34000140").c_str(),
         "{}: [[widescreen.signed_x_bound]] ADDIU/ORI expected must not write $zero"},
        {bound("0", "24010000").c_str(),
         "{}: [[widescreen.signed_x_bound]] ADDIU/ORI expected must have a non-zero signed screen edge"},
        {(bound("80010000", "24010140") + bound("00010000", "24010140")).c_str(),
         "{}: duplicate [[widescreen.signed_x_bound]] address 0x00010000"},
        {"[widescreen.bg2d]\nring_cols=48\n", "widescreen.bg2d.ring_cols must be a power of two"},
        {"[widescreen.bg2d]\nring_cols=0\n", "widescreen.bg2d.ring_cols must be a positive 32-bit integer"},
        {"[widescreen.bg2d]\nring_cols=4294967296\n",
         "widescreen.bg2d.ring_cols must be a positive 32-bit integer"},
        {"[widescreen]\noffer=1\n", "~"},
        {"widescreen = 5\n", ""}, // that is a key of [recompiler]
    });
}

// One entry of an array of tables below [widescreen.cull].
static std::string cull_entry(const char* table, const char* address, const char* expected,
                              const char* rest = "") {
    return std::string("[[widescreen.cull.") + table + "]]\naddress='" + address + "'\nexpected='" +
           expected + "'\n" + rest + "\n";
}

TEST(GameConfig, CullSites) {
    std::string rejects;
    for (u32 i = 0; i < 256; i++) {
        char address[16];
        snprintf(address, sizeof address, "%X", 0x80010000 + 4 * i);
        rejects += cull_entry("masked_reject", address, "14400003", "reject_mask='1'");
    }
    const char* SLT = "0043082A";
    expect_accepted({
        {"[widescreen.cull]\nbias_sites=['2','1','2']\nscreen_w_imms=[]\nclip_edge_width=1024\nguard_pixels=256\n",
         [](auto& c) {
             EXPECT_THAT(c.bias_sites, ElementsAre(2, 1, 2));
             EXPECT_THAT(c.screen_w_imms, IsEmpty());
             EXPECT_THAT(c.screen_h_imms, ElementsAre(224, 241));
         }},
        {rejects.c_str(), [](auto& c) { EXPECT_EQ(c.masked_reject.size(), 256); }},
        {(cull_entry("keep", "80010000", SLT, "result=1") + cull_entry("keep", "80010002", SLT, "result=0") +
          cull_entry("angle", "80010000", "2000012C"))
             .c_str(),
         [](auto& c) {
             EXPECT_EQ(c.cull_keep.size(), 2);
             EXPECT_EQ(c.cull_angle.size(), 1);
         }},
    });
    const char* bad_reject = "masked_reject needs aligned BNE reg,zero and nonzero reject_mask";
    const char* bad_angle =
        "{}: [[widescreen.cull.angle]] expected must be ADDI/ADDIU rt,zero,imm with imm in [1, 1023]";
    expect_refusals({
        {"[widescreen.cull]\nclip_edge_width=0\n", "{}: [widescreen.cull] clip_edge_width must be 1..1024"},
        {"[widescreen.cull]\nclip_edge_width=4294967297\n",
         "{}: [widescreen.cull] clip_edge_width must be 1..1024"},
        {cull_entry("masked_reject", "80010002", "14400003", "reject_mask='1'").c_str(), bad_reject},
        {cull_entry("masked_reject", "80010000", "14410003", "reject_mask='1'").c_str(), bad_reject},
        {cull_entry("masked_reject", "80010000", "10400003", "reject_mask='1'").c_str(), bad_reject},
        {cull_entry("masked_reject", "80010000", "14400003", "reject_mask='0'").c_str(), bad_reject},
        {(rejects + cull_entry("masked_reject", "00010000", "14400003", "reject_mask='1'")).c_str(),
         "duplicate masked_reject address"},
        {(rejects + cull_entry("masked_reject", "0", "14400003", "reject_mask='1'")).c_str(),
         "masked_reject supports at most 256 sites"},
        {cull_entry("keep", "0", "24010140", "result=1").c_str(),
         "{}: [[widescreen.cull.keep]] expected must be SLT/SLTU/SLTI/SLTIU"},
        {cull_entry("keep", "0", SLT, "result=-1").c_str(),
         "{}: [[widescreen.cull.keep]] result must be 0 or 1"},
        {(cull_entry("keep", "80000000", SLT, "result=1") + cull_entry("keep", "A0000000", SLT, "result=1"))
             .c_str(),
         "{}: duplicate [[widescreen.cull.keep]] address 0xA0000000"},
        {cull_entry("angle", "0", "24020000").c_str(), bad_angle},
        {cull_entry("angle", "0", "24020400").c_str(), bad_angle},
        {cull_entry("angle", "0", "2402FFFF").c_str(), bad_angle},
        {cull_entry("angle", "0", "24220100").c_str(), bad_angle},
        {cull_entry("angle", "2", "24020100").c_str(),
         "{}: cull-angle address 0x00000002 is not instruction-aligned"},
        {"[widescreen.cull]\nguard_pixels=257\n", "{}: [widescreen.cull] guard_pixels must be in [0, 256]"},
        {"[widescreen.cull]\nactivation_guard_pixels=-1\n",
         "{}: [widescreen.cull] activation_guard_pixels must be in [0, 256]"},
    });
}

TEST(GameConfig, AspectCone) {
    // A valid section with one key replaced or left out, then its sites.
    auto cone = [](const std::string& key, const std::string& line, const std::string& sites) {
        const std::pair<const char*, const char*> keys[] = {{"forward_addr", "'80020000'"},
                                                            {"object_type_offset", "65535"},
                                                            {"object_reg", "4"},
                                                            {"x_reg", "31"},
                                                            {"z_reg", "6"},
                                                            {"y_reg", "7"},
                                                            {"queue_reserve", "0"},
                                                            {"queue_count_addrs", "['2','4','6']"},
                                                            {"queue_capacities", "[1,1,1]"},
                                                            {"queue_type_masks", "['1','2','4']"}};
        std::string text = "[widescreen.cull.aspect_cone]\n" + line + "\n";
        for (auto [name, value] : keys)
            if (name != key) text += std::string(name) + "=" + value + "\n";
        return text + sites;
    };
    auto site = [](const char* address, const char* expected, const char* rest = "") {
        return cull_entry("aspect_cone.sites", address, expected, rest);
    };
    const std::string good = site("80010000", "2842012C"); // SLTI ..., 300
    GameConfig config =
        Description().load(cone("", "", good + site("4", "0043082A", "cosine_threshold=7\nx_reg=9")));
    const auto& sites = config.aspect_cone_sites;
    EXPECT_EQ(sites[0].cosine_threshold, 300);
    EXPECT_EQ(sites[0].x_reg, 31);
    EXPECT_TRUE(sites[0].queue_guard);
    EXPECT_EQ(sites[1].x_reg, 9);
    EXPECT_EQ(config.aspect_cone.queue_type_masks[2], 4);

    const std::string section = "{}: [widescreen.cull.aspect_cone] ";
    const std::string entry = "{}: [[widescreen.cull.aspect_cone.sites]] ";
    const std::string threshold = entry + "cosine_threshold must be in [1, 1023] (and is required for SLT)";
    const struct {
        std::string text, message;
    } cases[] = {
        {cone("object_type_offset", "object_type_offset=65536", good),
         section + "object_type_offset must be in [0, 65535]"},
        {cone("x_reg", "x_reg=32", good), section + "register indices must be in [0, 31]"},
        {cone("", "hysteresis_pixels=257", good),
         section + "hysteresis_pixels and queue_reserve must be in [0, 256]"},
        {cone("forward_addr", "forward_addr='1'", good), section + "forward_addr must be halfword-aligned"},
        {cone("queue_capacities", "queue_capacities=[1,1]", good),
         section + "queue_capacities must contain exactly three values"},
        {cone("queue_capacities", "queue_capacities=[1,1,-1]", good),
         section + "queue_capacities values must be non-negative"},
        {cone("queue_capacities", "queue_capacities=[1,0,1]", good),
         section + "queue_capacities values must be in [1, 32767]"},
        {cone("queue_count_addrs", "queue_count_addrs=['2','3','4']", good),
         section + "queue_count_addrs values must be halfword-aligned"},
        {cone("queue_reserve", "queue_reserve=1", good),
         section + "queue_reserve must be smaller than every queue capacity"},
        {cone("queue_type_masks", "queue_type_masks=['1','2','3']", good),
         section + "queue_type_masks must not overlap"},
        {cone("", "", ""), section + "requires at least one [[...sites]] entry"},
        {cone("", "sites=[]", ""), section + "requires at least one [[...sites]] entry"},
        {cone("", "", site("0", "2C42012C")), entry + "expected must be signed SLTI or SLT"},
        {cone("", "", site("0", "2842FFFF")), threshold},
        {cone("", "", site("0", "0043082A")), threshold},
        {cone("", "", site("0", "2842012C", "x_reg=40")), entry + "x_reg must be in [0, 31]"},
        {cone("", "", site("2", "2842012C")),
         "{}: aspect-cone address 0x00000002 is not instruction-aligned"},
        {cone("", "", good + site("00010000", "2842012C")), "{}: duplicate aspect-cone address 0x00010000"},
    };
    for (const auto& [text, message] : cases) EXPECT_EQ(Description().message(text), message) << text;
    EXPECT_THAT(Description().message(cone("y_reg", "object_type_offset=70000", good)),
                HasSubstr("")); // a library's
}

TEST(GameConfig, DrawDistance) {
    auto clamp = [](const char* address, const char* expected, const char* reg, const char* max) {
        return std::string("[[draw_distance.clamp]]\naddress='") + address + "'\nexpected='" + expected +
               "'\nreg=" + reg + "\nmax=" + max + "\n";
    };
    const char* ADDIU_2_4 = "24820001"; // $2 = $4 + 1
    const char* SLL_2_4 = "00041080";   // $2 = $4 << 2
    const char* SLT_2_5_4 = "00A4102A";
    expect_accepted({
        {"[draw_distance]\n", [](auto& c) { EXPECT_THAT(c.draw_distance_clamps, IsEmpty()); }},
        {(clamp("80012340", ADDIU_2_4, "4", "2147483647") + clamp("80012344", SLL_2_4, "4", "-2147483648") +
          clamp("0", SLT_2_5_4, "4", "0"))
             .c_str(),
         [](auto& c) {
             EXPECT_EQ(c.draw_distance_clamps[1].max, INT32_MIN);
             EXPECT_EQ(c.draw_distance_clamps[0].address, 0x80012340);
         }},
    });
    expect_refusals({
        {clamp("2", ADDIU_2_4, "0", "0").c_str(),
         "{}: draw-distance clamp address 0x00000002 is not instruction-aligned"},
        {(clamp("80012340", ADDIU_2_4, "4", "0") + clamp("00012340", ADDIU_2_4, "0", "0")).c_str(),
         "{}: duplicate draw-distance clamp address 0x00012340"},
        {clamp("0", ADDIU_2_4, "32", "0").c_str(),
         "{}: draw-distance clamp at 0x00000000: reg must be 1..31"},
        {clamp("0", ADDIU_2_4, "4", "2147483648").c_str(),
         "{}: draw-distance clamp at 0x00000000: max is not a signed 32-bit value"},
        {clamp("0", ADDIU_2_4, "2", "0").c_str(),
         "{}: draw-distance clamp at 0x00000000: expected 0x24820001 must be an ALU instruction that reads reg 2"},
        {clamp("0", "00801080", "4", "0").c_str(),
         "{}: draw-distance clamp at 0x00000000: expected 0x00801080 must be an ALU instruction that reads reg 4"},
    });
}

TEST(GameConfig, RuntimeSections) {
    auto route = [](const char* rest) {
        return std::string("[[runtime.warm_cd_routes]]\narm_lba=5\n") + rest + "\n";
    };
    std::string lbas65 = "lbas=[0";
    for (u32 i = 1; i < 65; i++) lbas65 += ",1";
    expect_accepted({
        {"",
         [](auto& c) {
             EXPECT_EQ(c.runtime.language, "en");
             EXPECT_FALSE(c.runtime.has_debug_port || c.runtime.has_memcard_dir ||
                          c.runtime.has_quillet_timing);
         }},
        {"[localization]\nlanguage='fr'\ndefault='de'\nlanguages=[{code='es'},{label='x'},{code=''}]\n",
         [](auto& c) {
             EXPECT_EQ(c.runtime.language, "de");
             ASSERT_EQ(c.runtime.languages.size(), 1);
             EXPECT_EQ(c.runtime.languages[0].label, "es");
         }},
        {"[localization]\ndefault='de'\nlanguages='es'\n[runtime]\nlanguage='it'\ncontroller='DualShock'\n"
         "debug_port=65535\noverlay_autocompile_cmd=''\nmemcard_dir='cards'\n",
         [](auto& c) {
             EXPECT_EQ(c.runtime.language, "it");
             EXPECT_EQ(c.runtime.controller, "dualshock");
             EXPECT_FALSE(c.runtime.has_overlay_autocompile_cmd);
             EXPECT_EQ(c.runtime.memcard_dir, c.project_root / "cards");
         }},
        {(route("lbas=[1]") + route("lbas=[2]\ninstant_max_per_frame=4096")).c_str(),
         [](auto& c) {
             EXPECT_EQ(c.runtime.warm_cd_routes[0].instant_max_per_frame, 32);
             EXPECT_EQ(c.runtime.warm_cd_routes[1].instant_max_per_frame, 4096);
         }},
        {"[runtime]\noverlay_region_floor='80010000'\noverlay_capture_persist_dir='./x../.../y'\n"
         "overlay_native_block=['2','1','2']\n[quillet_timing]\nmode='Strict'\n",
         [](auto& c) {
             EXPECT_EQ(c.runtime.overlay_region_floor, 0x80010000);
             EXPECT_THAT(c.runtime.overlay_native_block, ElementsAre(2, 1, 2));
             EXPECT_EQ(c.runtime.quillet_timing_mode, "strict");
         }},
    });
    const char* floor_text =
        "[runtime] overlay_region_floor out of range (0x10000..0x7FFFFF physical, KSEG0/KSEG1 prefix allowed): ";
    const std::string low = std::string(floor_text) + "0x0000FFFF",
                      high = std::string(floor_text) + "0x00800000",
                      wide = std::string(floor_text) + "4294967296";
    const char* relative = "runtime.overlay_capture_persist_dir must be project-relative";
    const char* inside = "runtime.overlay_capture_persist_dir must stay inside the project";
    std::string routes17;
    for (u32 i = 0; i < 17; i++) routes17 += route(("lbas=[" + std::to_string(i) + "]").c_str());
    expect_refusals({
        {"[runtime]\ndebug_port=-1\n", "[runtime] debug_port out of range (0..65535): -1"},
        {"[runtime]\ncontroller='Analog'\n",
         "[runtime] controller must be 'digital' or 'dualshock', got 'analog'"},
        {"[runtime]\ninstant_max_per_frame=0\n", "[runtime] instant_max_per_frame out of range (1..4096): 0"},
        {"[runtime]\nwarm_cd_routes=[]\n", "[[runtime.warm_cd_routes]] must contain 1..16 routes"},
        {"[runtime]\nwarm_cd_routes=[5]\n", "[[runtime.warm_cd_routes]] entries must be tables"},
        {routes17.c_str(), "[[runtime.warm_cd_routes]] must contain 1..16 routes"},
        {route("").c_str(), "[[runtime.warm_cd_routes]] entry 0 arm_lba and lbas are required"},
        {route((lbas65 + "]").c_str()).c_str(),
         "[[runtime.warm_cd_routes]] entry 0 lbas must contain 1..64 entries"},
        {route("lbas=[1,-2]").c_str(), "[[runtime.warm_cd_routes]] entry 0 LBA out of range: -2"},
        {("[runtime.warm_cd_route]\narm_lba=5\nlbas=[1]\n" + route("lbas=[1,2]")).c_str(),
         "[[runtime.warm_cd_routes]] entry 0 duplicates route arm 5 / first LBA 1"},
        {"[runtime]\noverlay_capture_persist_dir=\"a\\u0000b\"\n",
         "runtime.overlay_capture_persist_dir must not contain a NUL byte"},
        {"[runtime]\noverlay_capture_persist_dir='/tmp/x'\n", relative},
        {"[runtime]\noverlay_capture_persist_dir='\\x'\n", relative},
        {"[runtime]\noverlay_capture_persist_dir='C:x'\n", relative},
        {"[runtime]\noverlay_capture_persist_dir='a/../b'\n", inside},
        {"[runtime]\noverlay_capture_persist_dir='a\\..'\n", inside},
        {"[runtime]\noverlay_region_floor='0000FFFF'\n", low.c_str()},
        {"[runtime]\noverlay_region_floor=0x800000\n", high.c_str()},
        {"[runtime]\noverlay_region_floor=4294967296\n", wide.c_str()},
        {"[quillet_timing]\nextra_late=61\n", "[quillet_timing] extra_late out of range (0..60): 61"},
    });
}

TEST(GameConfig, PresentationSections) {
    expect_accepted({
        {"[video]\ninternal_resolution='1080P'\nvsync='vsync'\naspect_ratio=' 16: 9'\nscanline_strength=1.5\n"
         "fmv_skip_no_xa_hold=3600\nframe_interpolation_fps=90\n",
         [](auto& c) {
             EXPECT_EQ(c.runtime.internal_resolution, 1080);
             EXPECT_EQ(c.runtime.vsync, 1);
             EXPECT_EQ(c.runtime.aspect_ratio_num, 16);
             EXPECT_EQ(c.runtime.scanline_strength, 1.0);
         }},
        {"[video]\ninternal_resolution='0720'\nscanline_strength=nan\naspect_ratio='32:9'\nvsync='adaptive'\n",
         [](auto& c) {
             EXPECT_EQ(c.runtime.internal_resolution, 720);
             EXPECT_EQ(c.runtime.scanline_strength, 1.0);
             EXPECT_EQ(c.runtime.vsync, -1);
         }},
        {"[controller]\ndefault_analog=false\np1_mode='sideways'\nguncon_ports=[2,2]\np1_device=''\n",
         [](auto& c) {
             EXPECT_EQ(c.runtime.p1_mode, PAD_ANALOG);
             EXPECT_EQ(c.runtime.p2_mode, PAD_DIGITAL);
             EXPECT_THAT(c.runtime.guncon_ports, ElementsAre(2, 2));
             EXPECT_FALSE(c.runtime.has_p1_device);
         }},
    });
    const char* resolution =
        "[video] internal_resolution must be native, 720p, 1080p, 1440p, 4k, 5k, 8k, display, or a number of lines";
    expect_refusals({
        {"[video]\nsupersampling=33\n", "[video] supersampling out of range (1..32): 33"},
        {"[video]\ninternal_resolution=1\n", resolution},
        {"[video]\ninternal_resolution='1'\n", resolution},
        {"[video]\ninternal_resolution=8641\n", resolution},
        {"[video]\ninternal_resolution='9000'\n", resolution},
        {"[video]\ninternal_resolution=true\n", resolution},
        {"[video]\nvsync='On'\n", "[video] vsync must be \"on\"|\"off\"|\"immediate\"|\"adaptive\": On"},
        {"[video]\nfmv_filter='best'\n",
         "[video] fmv_filter must be \"nearest\", \"bilinear\", \"sharp\" or \"bicubic\": best"},
        {"[video]\nscanline_strength=1\n", "~"},
        {"[video]\nfmv_skip_no_xa_hold=3\n",
         "[video] fmv_skip_no_xa_hold must be between 4 and 3600 vblanks"},
        {"[video]\nframe_interpolation_fps=60\n",
         "[video] frame_interpolation_fps must be 0 (display) or >= 90"},
        {"[audio]\nbuffer_ms=29\n", "[audio] buffer_ms out of range (30..500): 29"},
        {"[controller]\np1_mode='HYBRID'\n",
         "[controller] pad mode \"hybrid\" is not selectable. Hybrid is a game-owned mod policy, not a game.toml value. Use \"analog\" or \"digital\" here."},
        {"[controller]\nguncon_ports=[1,3]\n", "[controller] guncon_ports entries must be 1 or 2, got 3"},
        {"[controller]\nmultitap_port=0\n", "[controller] multitap_port must be 1 or 2, got 0"},
        {"[controller]\nanti_deadzone=32768\n", "[controller] anti_deadzone out of range (0..32767): 32768"},
    });
    for (const char* ratio : {"3:4", "33:9", "16:", ":9", "0:1", "16:9x", "4294967312:9", "100:30", "16"}) {
        i32 num = 4, den = 3;
        EXPECT_FALSE(parse_ratio(ratio, num, den)) << ratio;
        EXPECT_EQ(num, 4);
    }
}

// The first broken rule in the order of the sections is the one reported, not the first in the file.
TEST(GameConfig, OrderOfSections) {
    const std::pair<const char*, const char*> faults[] = {
        {"[netplay]\nlocal_viewport='x'\n", "local_viewport"},
        {"[data_shards]\nfuncs=['x']\n", "data_shards"},
        {"[load_accel.vsync_query]\nfunc='1'\n", "vsync_query"},
        {"[widescreen]\nauto_ui_anchor='x'\n", "auto_ui_anchor"},
        {"[quillet_timing]\nextra_late=61\n", "quillet_timing"},
        {"[audio]\nbuffer_ms=1\n", "buffer_ms"},
        {"[controller]\ndeadzone=-1\n", "deadzone"},
        {"[[draw_distance.clamp]]\naddress='2'\nexpected='0'\nreg=1\nmax=0\n", "draw-distance"},
    };
    std::string text;
    for (const auto& [fault, name] : faults) text = text.insert(0, fault);
    for (const auto& [fault, name] : faults) {
        EXPECT_THAT(Description().message(text), HasSubstr(name));
        text.resize(text.size() - strlen(fault)); // the fault reported now stands last
    }
    EXPECT_EQ(Description().message(text), "");
}
