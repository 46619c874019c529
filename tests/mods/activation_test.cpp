// From a mods folder to what the program does otherwise: the start as start-up does it.
#include "base/checksums.h"
#include "base/osd.h"
#include "board/guest_memory.h"
#include "config/host_choices.h"
#include "disc/disc_image.h"
#include "geometry/precision_geometry.h"
#include "mods/active_plan.h"
#include "mods/features.h"
#include "mods/mods.h"
#include "packages.h"
#include "processor/hook_registry.h"
#include "processor/hooks.h"
#include "processor/power_on.h"
#include "support/small_disc.h"

#include <fmt/format.h>

#include <fcntl.h>
#include <unistd.h>

// Starts the mod runtime on a temporary mods folder and a small disc, and checks what it changes
// in the program. A test writes packages and perhaps a state.toml, then calls start(), which
// resets the host choices, initializes and activates the runtime, starts the features and applies
// the loading choices. The outcome is read from globals such as load_acceleration, host_choices
// and mod_active_plan, from the captured output, and from the log.txt and state.toml left in the
// folder. Registry entries and `calls` are shared by the tests, so these set the entries they need
// and empty `calls`.
struct Activation : ModsFolder {
    std::filesystem::path disc = folder.write("disc/game.bin", small_disc_track("GAME.EXE"));

    // What a start switches on is global and would outlive the fixture and its folder.
    void TearDown() override { mods_switch_off(); }

    // Empty, or why it is refused; `said` is everything on both streams.
    std::string said;
    std::string start() {
        testing::internal::CaptureStdout();
        testing::internal::CaptureStderr();
        error.clear();
        // Tests start several times in one process; without the reset a choice of the start before
        // could pass for one of this start.
        host_choices_reset(false);
        // Activation is tried only after a successful init, and features start only after both. A
        // refused start thus runs no feature, and `error` holds the reason.
        if (mod_runtime_init(folder.path, "g", 0x80010000, "", error) && mod_runtime_activate(disc, error)) {
            mod_start_features();
            host_choices_apply_loading();
        }
        // Has to be reached on every way through, as googletest allows one capture of a stream at
        // a time. The error stream is appended to the other one, so the text is not in the order
        // of time.
        said = testing::internal::GetCapturedStdout() + testing::internal::GetCapturedStderr();
        return error;
    }
    // A package with one feature that is on: `more` is what the feature brings.
    void add_on(const std::string& id, const std::string& feature, const std::string& more) {
        add("bundled/" + id, "1.0.0",
            fmt::format("feature = [{{id = '{}', name = 'F', default_enabled = true}}]\n", feature) + more);
    }
};

// Options are given as defaults; the player's own go the same way.
TEST_F(Activation, built_in_features_reach_what_they_are_for) {
    // Writes the package anew with other options and starts again. The start has to succeed even
    // where the plugin rejects a value: that costs the feature, not the start.
    const auto choose = [&](const std::string& name, const std::string& feature, const std::string& options) {
        add_on("psx.enhancement." + name, feature,
               fmt::format("plugin = [{{feature = '{}', id = 'psx.{}'}}]\noption = [{}]\n", feature, name,
                           options));
        EXPECT_EQ(start(), "");
    };
    // The wide range from -9 to 9999 lets odd values through the check of the manifest, so that
    // the limits of the plugin itself are tested.
    const auto number = [](const char* id, int value) {
        return fmt::format(
            "{{feature = 'FEATURE', id = '{}', label = 'L', type = 'integer', min = -9, max = 9999, default = {}}}, ",
            id, value);
    };
    const auto flag = [](const char* id) {
        return fmt::format(
            "{{feature = 'FEATURE', id = '{}', label = 'L', type = 'boolean', default = 'true'}}, ", id);
    };
    // Puts the feature's name in place of the seven letters FEATURE. The loop ends because the
    // names put in don't contain that word in capitals.
    const auto of = [](std::string options, const std::string& feature) {
        for (size_t at; (at = options.find("FEATURE")) != std::string::npos;) options.replace(at, 7, feature);
        return options;
    };
    // Zero and negative multipliers become 4, 1024 is still accepted, and 1 is accepted but leaves
    // the acceleration inactive.
    for (const auto& [multiplier, wanted] :
         {std::pair(0, 4), std::pair(-3, 4), std::pair(1024, 1024), std::pair(1, 1)}) {
        choose("fast-loading", "fast-loading", of(number("multiplier", multiplier), "fast-loading"));
        EXPECT_EQ(load_acceleration.multiplier, (u32)wanted);
        EXPECT_EQ(load_acceleration.active, wanted != 1);
    }
    // One above the largest value is rejected and not cut down to 1024.
    choose("fast-loading", "fast-loading", of(number("multiplier", 1025), "fast-loading"));
    EXPECT_FALSE(load_acceleration.active);
    EXPECT_NE(said.find("vantrel: mod rejected load acceleration (multiplier 1025, release frames 0)\n"),
              said.npos);
    choose("fast-loading", "fast-loading", of(flag("uncapped") + number("multiplier", 7), "fast-loading"));
    // Here 0 stands for no limit and goes with `active`; the multiplier of 7 given beside it has
    // no effect.
    EXPECT_EQ(load_acceleration.multiplier, 0u);
    EXPECT_TRUE(load_acceleration.active);

    // References, so they show what the latest start has chosen without being read again.
    const i32 &divisor = host_choices.disc_speed_request_divisor,
              &budget = host_choices.disc_speed_request_instant_budget;
    choose("cd-speed", "cd-speed", "");
    EXPECT_EQ(divisor, 4);
    choose("cd-speed", "cd-speed", of(flag("instant"), "cd-speed"));
    EXPECT_EQ(std::pair(divisor, budget), std::pair(0, 32));
    choose("cd-speed", "cd-speed", of(flag("instant") + number("instant_budget", 256), "cd-speed"));
    EXPECT_EQ(std::pair(divisor, budget), std::pair(0, 256));
    choose("cd-speed", "cd-speed", of(flag("instant") + number("instant_budget", 257), "cd-speed"));
    // A budget of 257 takes the divisor down with it: neither the 0 of `instant` nor the usual 4
    // is left.
    EXPECT_EQ(divisor, NOT_CHOSEN);
    EXPECT_NE(said.find("vantrel: mod rejected disc speed (divisor 0, instant budget 257)\n"), said.npos);

    const PgxpSettings plain{};
    // The same call with the same settings before the feature is on, to show that the corrections
    // seen below come from it. Geometry and texturing need no option; tracking and culling are
    // asked for.
    EXPECT_FALSE(pgxp_apply_env_overrides(&plain, nullptr).geometry_correction);
    choose("pgxp", "pgxp", of(flag("cpu_mode") + flag("culling"), "pgxp"));
    const PgxpEffective precise = pgxp_apply_env_overrides(&plain, nullptr);
    EXPECT_TRUE(precise.geometry_correction && precise.perspective_texturing && precise.cpu_tracking &&
                precise.culling);

    choose("8mb-ram", "8mb-ram", "");
    // The size takes effect at a reset of the guest memory, not at the start itself. 0x800000 is 8
    // MiB.
    guest_memory_reset();
    EXPECT_EQ(guest_ram_size, 0x800000u);

    choose("bezel", "bezel", "");
    EXPECT_NE(said.find("vantrel: bezel artwork enabled with no image selected\n"), said.npos);
    add_on("psx.enhancement.bezel", "bezel",
           "plugin = [{feature = 'bezel', id = 'psx.bezel'}]\n"
           "resource = [{feature = 'bezel', id = 'artwork', label = 'A', format = 'file'}]\n");
    const std::string artwork = folder.write("frame.png", "a picture");
    // The player's choice of a file is kept in state.toml under the id of the resource, and has to
    // arrive as the path of the artwork.
    folder.write(
        "state.toml",
        "format_version = 2\nfeature = [{package_id = 'psx.enhancement.bezel', id = 'bezel', enabled = true, resources = {artwork = '" +
            artwork + "'}}]\n");
    EXPECT_EQ(start(), "");
    EXPECT_EQ(host_choices.bezel_artwork_path, artwork) << said;
}

// Gathers what the hooks below did, as they capture nothing. Tests take the text out or clear it,
// so that one start is not counted for the next.
static std::string calls;

TEST_F(Activation, features_run_in_the_plans_order_and_know_themselves) {
    const auto run = [] {
        // The feature is named by the runtime, the option by the caller: "first" may read the
        // option of package b as well, so both write a 5.
        calls += mod_current_feature.feature->feature_id + mod_option_value("b", "second", "o") + ";";
    };
    mod_registry_entry("test.first").resolver = mod_registry_entry("test.second").resolver = run;
    mod_registry_entry("test.second").frame_callback = run;
    // Package a needs b, so b's feature has to run first although a comes first by name and is
    // added first.
    add_on("a", "first", "dependency = [{id = 'b'}]\nplugin = [{feature = 'first', id = 'test.first'}]\n");
    add_on(
        "b", "second",
        "plugin = [{feature = 'second', id = 'test.second'}]\noption = [{feature = 'second', id = 'o', label = 'O', type = 'integer', min = 1, max = 9, default = 5}]\n");
    EXPECT_EQ(start(), "");
    EXPECT_EQ(std::exchange(calls, ""), "second5;first5;");
    const u64 frame = mod_frame_count;
    mod_frame_tick();
    EXPECT_EQ(std::exchange(calls, ""), "second5;");
    // For netplay the callbacks and the options go away while frames are still counted: the second
    // tick adds nothing to `calls` but makes the count frame + 2.
    EXPECT_TRUE(mod_runtime_clear_for_netplay(error));
    mod_frame_tick();
    EXPECT_EQ(calls, "");
    EXPECT_EQ(mod_frame_count, frame + 2);
    EXPECT_EQ(mod_option_value("b", "second", "o"), "");
}

TEST_F(Activation, a_mods_folder_that_cannot_be_written_ends_no_start) {
    add("bundled/a", "1.0.0", "feature = [{id = 'f', name = 'F'}]\n");
    const std::string state = "format_version = 1\npackage = [{id = 'gone', enabled = true}]\n";
    folder.write("state.toml", state);
    // Mode 0555 takes away writing, so the start can save neither the selection nor a log. The
    // mode is put back before the checks, as the second start has to write.
    const auto protect = [&](mode_t mode) { return chmod(folder.path.c_str(), mode); };
    ASSERT_EQ(protect(0555), 0);
    EXPECT_EQ(start(), "");
    protect(0755);
    EXPECT_NE(
        said.find("vantrel: mod selection kept but inactive: gone is not in this build's mod catalog\n"),
        said.npos);
    // The user that may write anywhere has saved it.
    EXPECT_EQ(said.find("vantrel: mod selection not saved: ") != said.npos, geteuid() != 0) << said;
    EXPECT_EQ(start(), "");
    // A package that this build doesn't have stays in the selection when it is saved, so the
    // choice is not lost.
    EXPECT_NE(folder.read("state.toml").find("gone"), std::string::npos);
    EXPECT_NE(folder.read("log.txt").find("inactive: gone is not"), std::string::npos)
        << "a slip in the name";
}

TEST_F(Activation, a_slip_in_the_selection_costs_the_selection_only) {
    mod_registry_entry("test.first").resolver = [] { calls += "on;"; };
    add_on("a", "first", "plugin = [{feature = 'first', id = 'test.first'}]\n");
    const std::string off =
        "format_version = 2\nfeature = [{package_id = 'a', id = 'first', enabled = false}]\n";
    folder.write("state.toml", off);
    EXPECT_EQ(start(), "");
    EXPECT_EQ(std::exchange(calls, ""), "");
    // The first slip is no TOML, the second is readable but not accepted. Either way the whole
    // selection is dropped, so the feature goes back to its default, on, although the intact part
    // says off.
    for (const std::string slip : {"enabled == true\n", "package = [{id = 'A'}]\n"}) {
        folder.write("state.toml", off + slip);
        EXPECT_EQ(start(), "");
        EXPECT_EQ(std::exchange(calls, ""), "on;");
        EXPECT_EQ(said.find("Mod selection ignored: "), 0u) << said;
        // The text of the player is kept under another name before a new state.toml takes its
        // place, which has no table in force.
        EXPECT_EQ(folder.read("state.toml.bad"), off + slip);
        EXPECT_EQ(folder.read("state.toml").find("\n["), std::string::npos);
    }
}

// Null when nothing is on the screen. The element list is gone on return, so the callers only ask
// whether there is a pointer.
static const u8* shown_message() { // its pixels
    OsdElement elements[OSD_ELEMENTS];
    return osd_arrange(640, 480, elements) ? (const u8*)elements[0].pixels : nullptr;
}

TEST_F(Activation, a_choice_that_means_nothing_is_told_and_shown_how_to_make) {
    mod_registry_entry("test.first").resolver = [] { calls += "on;"; };
    add("installed/me.card", "1.0.0",
        "feature = [{id = 'card', name = 'F'}]\nplugin = [{feature = 'card', id = 'test.first'}]\n");
    add("installed/me.whole", "1.0.0");
    folder.write("state.toml", "format_version = 2\n[[package]]\nid = \"me.card\"\nenabled = true\n");
    calls.clear();
    EXPECT_EQ(start(), "");
    EXPECT_EQ(calls, "");
    EXPECT_EQ(folder.read("log.txt"),
              "mods/state.toml: what [[package]] says of me.card was left out, as its "
              "features are chosen one by one in [[feature]]\n");
    // The message waits for the 200th frame after the start; 199 ticks must not show it yet.
    for (int frame = 0; frame < 199; frame++) mod_frame_tick();
    EXPECT_FALSE(shown_message());
    mod_frame_tick();
    EXPECT_TRUE(shown_message());

    std::string state = folder.read("state.toml");
    // Does what a player would do with the suggestions in the file. A line that starts with "# "
    // is prose and is emptied; of a line such as "#id = ..." only the sign is taken away, which
    // puts it in force.
    for (size_t at; (at = state.find("\n#")) != state.npos;)
        state.erase(at + 1, state[at + 2] == ' ' ? state.find('\n', at + 1) - at - 1 : 1); // the heading goes
    folder.write("state.toml", state);
    EXPECT_EQ(start(), "");
    EXPECT_EQ(std::exchange(calls, ""), "on;");
    EXPECT_EQ(mod_active_plan.packages.size(), 2u);
    EXPECT_EQ(folder.read("state.toml").find('#'), std::string::npos);
    EXPECT_FALSE(has("log.txt"));
}

// Several games may share the folder.
TEST_F(Activation, a_mod_of_another_game_is_left_out_and_shown_once) {
    folder.write(
        "installed/b/1.0.0/manifest.toml",
        "format_version = 7\nid = 'b'\nversion = '1.0.0'\nname = 'N'\ntarget = [{game_id = 'other'}]\n");
    const std::string state = "format_version = 2\n\n[[package]]\nid = \"b\"\nenabled = true\n";
    folder.write("state.toml", state);
    // The first round stops a frame too early, so the message is still due in the second. In the
    // third it has been shown and stays away, while the log gets its line at all three starts.
    for (const auto& [frames, shown] : {std::pair(199, false), {200, true}, {200, false}}) {
        // A message of the round before could still be on the screen and count as shown. This one
        // takes its place and has run out after the 2 ms of sleep.
        osd_show_toast("the last one", 1);
        usleep(2000);
        EXPECT_EQ(start(), "");
        for (int frame = 0; frame < frames; frame++) mod_frame_tick();
        EXPECT_EQ(shown_message() != nullptr, shown);
        EXPECT_EQ(folder.read("log.txt"), "mod left out: package does not target this game/image: b\n");
        EXPECT_EQ(folder.read("state.toml"), state) << "the other game goes on with it";
    }
}

TEST_F(Activation, a_disc_is_read_only_for_packages_that_ask_and_only_once) {
    add_on("a", "f", "");
    EXPECT_EQ(start(), "");
    // Package a names no digest of a disc, so there was nothing to read or to remember.
    EXPECT_FALSE(has("cache"));
    folder.write(
        "bundled/b/1.0.0/manifest.toml",
        "format_version = 7\nid = 'b'\nversion = '1.0.0'\nname = 'N'\ntarget = [{game_id = 'g', disc_sha256 = '" +
            sha256_of_file(disc) + "'}]\nfeature = [{id = 'f', name = 'F', default_enabled = true}]\n");
    EXPECT_EQ(start(), "");
    EXPECT_EQ(mod_active_plan.packages.size(), 2u);
    EXPECT_NE(said.find("reading all of"), said.npos);

    // The same size and time: nobody looks inside again.
    timespec times[2] = {{0, UTIME_OMIT}, {1000000, 5}};
    // Sets the time of the last change and leaves the time of access alone. The content is the
    // same, but the new time alone makes the disc be read again.
    utimensat(AT_FDCWD, disc.c_str(), times, 0);
    EXPECT_EQ(start(), "");
    EXPECT_NE(said.find("reading all of"), said.npos) << "the time has changed";
    // Other bytes with the old size and time: the remembered digest is used, and b stays in
    // although the disc no longer fits it. The one-byte file further down has another size, is
    // read, and b is left out.
    folder.write("disc/game.bin", std::string(std::filesystem::file_size(disc), 'x'));
    utimensat(AT_FDCWD, disc.c_str(), times, 0);
    EXPECT_EQ(start(), "");
    EXPECT_EQ(said.find("reading all of"), said.npos);
    EXPECT_EQ(mod_active_plan.packages.size(), 2u);
    folder.write("disc/game.bin", "x");
    EXPECT_EQ(start(), "");
    EXPECT_EQ(mod_active_plan.packages.size(), 1u);
    EXPECT_NE(said.find("mod left out: package does not target this game/image: b"), said.npos);
}

TEST_F(Activation, a_plan_that_does_not_fit_leaves_the_game_alone) {
    calls.clear();
    mod_registry_entry("test.third").resolver = [] { calls += "!"; };
    // The offset is 16 * 2048 + 1 = 32769, the second byte in sector 16 of the user data. On an
    // ISO 9660 disc the letters CD001 begin there, after one byte for the type, so 43 fits and 44
    // does not.
    const auto manifest = [&](const char* expected) {
        add_on(
            "a", "f",
            fmt::format(
                "plugin = [{{feature = 'f', id = 'test.third'}}]\npatch = [{{feature = 'f', target = 'disc_user', offset = {}, expected = '{}', replace = '00'}}]\n",
                16 * 2048 + 1, expected));
    };
    manifest("43"); // the C of CD001
    EXPECT_EQ(start(), "");
    EXPECT_EQ(std::exchange(calls, ""), "!");
    EXPECT_TRUE(disc_sector_patch);
    manifest("44");
    EXPECT_EQ(start(), "");
    // One patch that doesn't fit switches off the whole plan before any plugin has run, yet the
    // start itself succeeds and the game goes on unmodified.
    EXPECT_EQ(calls, "");
    EXPECT_FALSE(disc_sector_patch || mod_active_plan.valid);
    EXPECT_NE(said.find("rejected at LBA 16+1 (expected-byte guard failed; booting unmodified)\n"),
              said.npos);
    EXPECT_EQ(folder.read("log.txt"),
              "all mods are off: a/f expects other bytes at sector 16 of the disc than this game has\n");
    manifest("43");
    EXPECT_EQ(start(), "");
    // The log of the failed start is gone once a start has nothing to report.
    EXPECT_FALSE(has("log.txt"));
    calls.clear();

    // Unlike the patch, a plugin that the registry doesn't know refuses the start with an error.
    add("bundled/b", "1.0.0",
        "feature = [{id = 'f', name = 'F', default_enabled = true}]\nplugin = [{feature = 'f', id = 'none'}]\n");
    // Makes the start write the file anew. Even a refused start has to leave the lines with which
    // the player can switch off b, which is on by default.
    std::filesystem::remove(folder.path / "state.toml");
    EXPECT_EQ(start(), "b/f: trusted plugin is unavailable: none");
    EXPECT_NE(folder.read("state.toml").find("#package_id = \"b\"\n#id = \"f\"\n#enabled = false\n"),
              std::string::npos)
        << "nothing to choose otherwise in";
}
