// The home page's tile for Steam: what it says, what a press does, and the outcome as a message.
#include "app/app.h"

#include "dash/overlays.h"

#include <fmt/format.h>

namespace cvf::hub {

void App::StartSteamCheck() {
    steam.check.Start("", [this](Task&) {
        CheckSteam(steam);
        return std::string();
    });
}

std::string App::SteamButtonLabel() const {
    static const char* const steps[] = {"Getting the artwork", "Waiting for Steam to close",
                                        "Adding to your library", "Opening Steam again"};
    if (steam.adding.state == Running) return steps[steam.step];
    return steam.in_library ? "Open Steam" : "Add to Steam";
}

void App::SteamPressed() {
    if (steam.check.state == Running || steam.adding.state == Running) return;
    if (steam.in_library) return OpenSteamLibrary();
    if (!steam.found) return dash::ShowMessage(steam_missing, true);
    const bool running = IsSteamRunning();
    std::string text =
        "Adds the collection to your Steam library as a non Steam game, with its artwork, so you can start it from Steam, Big Picture or a Steam Deck.";
    if (running)
        text +=
            "\n\nSteam reads its list of games only when it starts, so it closes for a moment and opens again afterwards.";
    dash::Confirm("Add to Steam?", text, running ? "Close Steam and add" : "Add to Steam",
                  [this] { StartAddToSteam(); });
}

void App::StartAddToSteam() {
    steam.step = GettingArtwork;
    steam.adding.Start("", [this](Task& task) { return AddToSteam(steam, task); });
}

static std::string DescribeAdded(int pictures) {
    if (pictures >= 5) return "The collection is in your Steam library, with its artwork.";
    if (pictures <= 0) return "The collection is in your Steam library, but its artwork didn't download.";
    return fmt::format(
        "The collection is in your Steam library, with {} of its 5 artwork pictures; the others didn't download.",
        pictures);
}

void App::PollSteam() {
    std::string failure;
    const int ended = steam.adding.TakeResult(&failure);
    if (ended == Failed) dash::ShowMessage(failure, true);
    if (ended != Done) return;
    steam.in_library = true;
    dash::ShowMessage(DescribeAdded(steam.outcome.pictures), false);
}

} // namespace cvf::hub
