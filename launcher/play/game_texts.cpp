/*
 * Chooses the words for a game's button, badge and two status lines from its situation. A running
 * job decides all four alone; otherwise the install state gives them, and then playing and the
 * last job's error overwrite some.
 */
#include "play/game_texts.h"

#include <fmt/format.h>

namespace cvf::hub {

static const std::string dot = "  ·  ";

static GameTexts DescribeJob(const GameSituation& now) {
    // A progress of 0.426 reads "  43%", and an unknown one adds nothing.
    const std::string percent = now.progress >= 0 ? fmt::format("  {:.0f}%", now.progress * 100) : "";
    const std::string line = now.job_status + percent;
    switch (now.job) {
    case GameJobKind::UpdateCheck: return {"Please wait", "Checking", line, line};
    case GameJobKind::Install: return {"Please wait", "Installing" + percent, line, line};
    case GameJobKind::ProgramUpdate: return {"Please wait", "Updating", line, line};
    case GameJobKind::Removal: return {"Please wait", "Removing", line, line};
    default: return {"Please wait", "Downloading" + percent, line, line};
    }
}

static GameTexts DescribeInstalled(const GameInfo& game, const GameSituation& now) {
    // Empty where no version is known, and then the separator is left out as well.
    const std::string version = Hub().version.empty() ? "" : "Version " + Hub().version;
    const bool package = game.kind == Xbox360Package;
    const std::string first_time = std::string("Play asks for your ") +
                                   (package ? "copy of the game" : "disc image") + " the first time";
    const std::string and_version = version.empty() ? "" : dot + version;
    switch (now.install_state) {
    // Play is offered although the data are missing, since it is Play that asks for them.
    case DataMissing:
        return {"Play", package ? "Needs your copy" : "Needs your disc", first_time,
                (version.empty() ? "" : version + dot) + first_time};
    case ReadyToPlay: {
        const std::string newer =
            now.available_version.empty() ? "" : dot + "Version " + now.available_version + " is out";
        return {"Play", "", "Ready to play" + and_version, "Installed" + and_version + newer};
    }
    default:
        return {"Download", "Not installed", "Not on this PC yet",
                "Not on this PC yet. Download gets the newest version."};
    }
}

GameTexts DescribeGame(const GameInfo& game, const GameSituation& now) {
    if (now.job != GameJobKind::None) return DescribeJob(now);
    GameTexts texts = DescribeInstalled(game, now);
    // The page line keeps what is installed, while the other three tell of the running game.
    if (now.playing) {
        texts.button = texts.badge = "Playing";
        texts.home_line = "Playing now" + (Hub().version.empty() ? "" : dot + "Version " + Hub().version);
    }
    // Comes last, so an error replaces "Playing now" too; button and badge stay.
    if (!now.job_error.empty()) texts.home_line = texts.page_line = now.job_error;
    return texts;
}

} // namespace cvf::hub
