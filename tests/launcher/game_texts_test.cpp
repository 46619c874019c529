// Button, badge and state lines over all that can be installed and run.
#include "play/game_texts.h"

#include "support/sample_discs.h"

#include <gtest/gtest.h>

using namespace cvf::hub;

TEST(GameTexts, FollowInstallStateAndJob) {
    HubInfo hub = PindleDashmire(sample_discs);
    hub.version = "1.0.0";
    SetHub(hub);
    struct Case {
        GameSituation now;
        GameTexts texts;
    };
    const auto job = [](GameJobKind kind, float progress) {
        GameSituation now;
        now.job = kind;
        now.job_status = "Copying";
        now.progress = progress;
        now.job_error = "An old one.";
        return now;
    };
    const auto state = [](int install_state, bool playing, std::string error = "",
                          std::string available = "") {
        GameSituation now;
        now.install_state = install_state;
        now.playing = playing;
        now.job_error = error;
        now.available_version = available;
        return now;
    };
    const std::string first = "Play asks for your disc image the first time";
    const Case cases[] = {
        {state(ProgramMissing, false),
         {"Download", "Not installed", "Not on this PC yet",
          "Not on this PC yet. Download gets the newest version."}},
        {state(DataMissing, false), {"Play", "Needs your disc", first, "Version 1.0.0  ·  " + first}},
        {state(ReadyToPlay, false),
         {"Play", "", "Ready to play  ·  Version 1.0.0", "Installed  ·  Version 1.0.0"}},
        {state(ReadyToPlay, false, "", "1.1.0"),
         {"Play", "", "Ready to play  ·  Version 1.0.0",
          "Installed  ·  Version 1.0.0  ·  Version 1.1.0 is out"}},
        {state(ReadyToPlay, true),
         {"Playing", "Playing", "Playing now  ·  Version 1.0.0", "Installed  ·  Version 1.0.0"}},
        {state(DataMissing, false, "No disc."), {"Play", "Needs your disc", "No disc.", "No disc."}},
        {job(GameJobKind::Install, 0.424f),
         {"Please wait", "Installing  42%", "Copying  42%", "Copying  42%"}},
        {job(GameJobKind::Install, -1), {"Please wait", "Installing", "Copying", "Copying"}},
        {job(GameJobKind::Download, 1),
         {"Please wait", "Downloading  100%", "Copying  100%", "Copying  100%"}},
        {job(GameJobKind::UpdateCheck, -1), {"Please wait", "Checking", "Copying", "Copying"}},
    };
    for (const Case& each : cases) {
        const GameTexts texts = DescribeGame(Catalog()[0], each.now);
        EXPECT_EQ(texts.button, each.texts.button);
        EXPECT_EQ(texts.badge, each.texts.badge);
        EXPECT_EQ(texts.home_line, each.texts.home_line);
        EXPECT_EQ(texts.page_line, each.texts.page_line);
    }
}
