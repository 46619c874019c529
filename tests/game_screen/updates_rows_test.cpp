// What a click on each of the rows about updates leads to. The clicks go to where a control answers.
#include "other_launchers/game_screen/screen.h"
#include "other_launchers/game_screen/updates_rows.h"
#include "support/temp_folder.h"
#include "support/ui_context.h"
#include "support/web_server.h"
#include "updates/release_download.h"

#include <gtest/gtest.h>
#include <sstream>

using namespace cvf;

struct UpdatesPage : testing::Test {
    const UiContext context;
    TempFolder temp;
    MemorySettings store;
    UpdaterConfig config;
    UpdatesState state;
    UpdatesRowOptions options = {"channel", "startup", "stable", [this] { restarts++; }};
    int restarts = 0;
    std::optional<LauncherScreen> screen;

    UpdatesPage() {
        config.current_version = "1.0-beta.1";
        config.repo = "maker/game";
        config.beta_repo = "maker/beta";
        config.work_dir = (temp.path / "work").string();
        setenv("no_proxy", "*", 1);
        LauncherScreenConfig page;
        page.store = &store;
        page.pages = {{"Updates", "", [this](Ui& ui) { UpdatesRows(ui, state, config, options); }}};
        screen.emplace(page);
    }

    void Frame() {
        ImGui::GetIO().DeltaTime = 0.016f;
        ImGui::NewFrame();
        screen->Frame();
        ImGui::Render();
    }
    // Clicks down the column of controls until one has done what is awaited.
    bool ClickUntil(const std::function<bool()>& done, float x = 1100) {
        for (float y = 150; y < 600; y += 8) {
            ImGui::GetIO().AddMousePosEvent(x, y);
            Frame();
            for (const bool down : {true, false}) {
                ImGui::GetIO().AddMouseButtonEvent(0, down);
                Frame();
            }
            if (done()) return true;
        }
        return false;
    }
};

TEST_F(UpdatesPage, ChannelIsChosenAndItsReleaseLookedFor) {
    WebServer server;
    config.api_base = server.address;
    const std::string asset = R"("assets":[{"name":"x-linux-x86_64.AppImage","browser_download_url":"u"}]}])";
    server.answers["/repos/maker/game/releases"] = Page(R"([{"tag_name":"v0.9",)" + asset);
    server.answers["/repos/maker/beta/releases"] = Page(R"([{"tag_name":"v0.8-beta",)" + asset);
    EXPECT_TRUE(ClickUntil([&] { return store.Get("channel", "") == "beta"; }));
    while (state.checking) Frame();
    EXPECT_EQ(state.status, "Version 0.8-beta is the newest on the beta channel."); // older, but asked for
    EXPECT_TRUE(ClickUntil([&] { return store.Get("startup", "") == "off"; }, 900));
}

TEST_F(UpdatesPage, OnlyWebPagesAreOpened) {
    const std::string path = temp.path.string() + ":" + getenv("PATH"),
                      opened = (temp.path / "opened").string();
    temp.write("xdg-open", "#!/bin/sh\necho \"$1\" >> '" + opened + "'\n");
    std::filesystem::permissions(temp.path / "xdg-open", std::filesystem::perms(0755));
    setenv("PATH", path.c_str(), 1);
    options.channel_key = nullptr; // another channel would take the release away
    for (const char* page : {"file:///etc/passwd", "steam://run/1", "https://games.test/new"}) {
        state.check.release.emplace().version = "1.1";
        state.check.release->page_url = page;
        ClickUntil([&] { // among the rest also the install, which fails
            while (state.installing) Frame();
            return false;
        });
        EXPECT_EQ(state.status, failed_check_text);
    }
    for (int i = 0; i < 6000 && read_file(opened).empty(); i++) usleep(10000);
    std::istringstream pages(read_file(opened));
    EXPECT_TRUE(pages.rdbuf()->in_avail());
    for (std::string page; std::getline(pages, page);) EXPECT_EQ(page, "https://games.test/new");
}

TEST_F(UpdatesPage, AnInstalledVersionIsStarted) {
    state.installed = true;
    EXPECT_TRUE(ClickUntil([&] { return restarts > 0; }));
    options.restart = nullptr;
    EXPECT_TRUE(ClickUntil([&] { return !state.status.empty(); }));
    EXPECT_EQ(state.status, "Could not restart by itself. Close the launcher and start it again.");
}
