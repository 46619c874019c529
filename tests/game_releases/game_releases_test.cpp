// From the server's list of releases to the game's folder, and what the player reads of it.
#include "other_launchers/game_releases/game_releases.h"
#include "other_launchers/game_releases/tallhorn.h"
#include "support/sample_discs.h"
#include "support/temp_folder.h"
#include "support/web_server.h"
#include "work/game_folders.h"

#include "base/checksums.h"
#include "base/file_content.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <unistd.h>

using namespace cvf;
using namespace cvf::hub;

// The folder of all data is fixed at its first use, so the tests share one.
static const TempFolder& Home() {
    static const TempFolder home;
    return home;
}

struct GameReleases : testing::Test {
    WebServer server;
    TempFolder temp;

    GameReleases() {
        setenv("no_proxy", "*", 1);
        setenv("XDG_DATA_HOME", Home().path.c_str(), 1);
        HubInfo hub = PindleDashmire(sample_discs);
        hub.version = "1.0";
        hub.release_repo = "maker/games";
        GameInfo port = hub.catalog[0];
        port.id = "port", port.title = "Port", port.exe_name = "Port.exe", port.short_name = "Port";
        port.kind = Xbox360Disc;
        hub.catalog.push_back(port);
        hub.project_rows = {{"Tallhorn", "maker", "tallhorn", "", "", false}};
        SetHub(hub);
    }
    // A release whose archive holds the program and the list of its files.
    void Publish(const std::string& repo, const std::string& tag, const std::string& name,
                 const std::string& program) {
        const std::string bytes = "the program of " + tag, version = tag.substr(tag.find('v') + 1);
        temp.write("pack/" + program, bytes);
        temp.write("pack/update-files.txt", "version " + version + "\n" +
                                                sha256_of(bytes.data(), bytes.size()) + " " +
                                                std::to_string(bytes.size()) + " " + program + "\n");
        ASSERT_EQ(system(("cd '" + temp.path.string() + "' && bsdtar --format zip -cf " + name +
                          " pack && sha256sum " + name + " >sums")
                             .c_str()),
                  0);
        const auto asset = [&](const std::string& asset_name, const std::string& path) {
            return R"({"name":")" + asset_name + R"(","browser_download_url":")" + server.address + path +
                   "\"}";
        };
        server.answers["/repos/" + repo + "/releases"] =
            Page(R"([{"tag_name":")" + tag + R"(","assets":[)" + asset(name, "/file") + "," +
                 asset("SHA256SUMS.txt", "/sums") + "]}]");
        server.answers["/file"] = Page(temp.read(name));
        server.answers["/sums"] = Page(temp.read("sums"));
    }
};

static void Wait(const GameInfo& game, GameJobs& jobs) {
    while (!PollGameJob(game, jobs)) usleep(1000);
}

TEST_F(GameReleases, AreFoundAndBroughtIntoTheGamesFolder) {
    const GameInfo& game = Catalog()[1];
    GameJobs jobs;
    server.answers["/repos/maker/games/releases"] = Page("[]");
    StartDownload(game, server.address, jobs);
    Wait(game, jobs);
    EXPECT_FALSE(jobs.error) << jobs.message;
    EXPECT_FALSE(std::filesystem::exists(GameDir(game) + "/Port.exe"));

    Publish("maker/games", "packages-v1.2", "Port-1.2-windows-x64.zip", "Port.exe");
    StartUpdateCheck(game, server.address, jobs);
    Wait(game, jobs);
    EXPECT_EQ(jobs.available_version, "1.2");
    StartDownload(game, server.address, jobs);
    Wait(game, jobs);
    EXPECT_EQ(jobs.message, "Port version 1.2 is downloaded.");
    EXPECT_EQ(jobs.available_version, "");
    EXPECT_EQ(file_content(GameDir(game) + "/Port.exe"), "the program of packages-v1.2");

    StartDownload(game, server.address, jobs);
    Wait(game, jobs);
    EXPECT_EQ(jobs.message, "You have the newest version (1.2).");
    Publish("maker/games", "packages-v1.3", "Port-1.3-windows-x64.zip", "Port.exe");
    StartDownload(game, server.address, jobs);
    Wait(game, jobs);
    EXPECT_EQ(jobs.message, "Port is updated to version 1.3.");
    EXPECT_EQ(file_content(GameDir(game) + "/Port.exe"), "the program of packages-v1.3");
    StartUpdateCheck(game, server.address, jobs);
    Wait(game, jobs);
    EXPECT_EQ(jobs.available_version, "");

    server.answers.clear();
    StartUpdateCheck(game, server.address, jobs);
    Wait(game, jobs);
    EXPECT_TRUE(jobs.error);
    EXPECT_EQ(jobs.message, "Could not check for updates. Check your internet connection and try again.");
}

TEST_F(GameReleases, LeaveAloneWhatThePlayerHasInEachDiscsFolder) {
    const UpdaterConfig config = GameUpdaterConfig(Catalog()[0], "");
    EXPECT_EQ(config.keep.size(), 18u);
    EXPECT_EQ(config.keep[4], "usa/settings.toml");
    EXPECT_EQ(config.keep.back(), "eur/saves");
    EXPECT_EQ(config.program_name, "");
    EXPECT_EQ(config.api_base, UpdaterConfig().api_base);
}

TEST_F(GameReleases, TallhornComesFromTheFirstOfTheOtherProjects) {
    TallhornInstall install;
    const auto run = [&] {
        StartTallhornInstall(install, server.address);
        std::string text;
        while ((text = PollTallhornInstall(install)).empty()) usleep(1000);
        return text;
    };
    server.answers["/repos/maker/tallhorn/releases"] = Page("[]");
    EXPECT_EQ(run(), "No release of Tallhorn Dudivaredu was found.");
    EXPECT_TRUE(install.failed);
    EXPECT_FALSE(TallhornInstalled());
    Publish("maker/tallhorn", "v2.0", "tallhorn-2.0-windows-x64.zip", "tallhorn.exe");
    EXPECT_EQ(
        run(),
        "Tallhorn Dudivaredu 2.0 is installed. Its own launcher asks for your disc when it first starts.");
    EXPECT_FALSE(install.failed);
    EXPECT_TRUE(TallhornInstalled());
}
