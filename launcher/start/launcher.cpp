#include "start/launcher.h"

#include "app/app.h"
#include "app/window.h"
#include "dash/sounds.h"
#include "pages/pages.h"
#include "settings/file_settings.h"
#include "start/loop.h"
#include "updates/restart.h"
#include "work/programs.h"

#include <csignal>
#include <cstdlib>

namespace cvf::hub {

class AppScreen : public Screen {
  public:
    AppScreen(const Options& options, SDL_Window* window) : app(options, window) {
        AddPages(app);
        app.update_actions.restart = RestartSelf;
        app.Init();
    }
    bool Frame() override { return app.Frame(); }
    bool Poll() override { return app.Poll(); }
    void DropFile(const std::string& path) override { app.DropFile(path); }
    bool Close() override { return app.Exit(); }
    bool IsAway() const override { return app.IsAway(); }
    int Status() const { return app.status; }

  private:
    App app;
};

static bool has_ended = false; // no other thread is left

// When the desktop ends, as at a logout, Xlib calls exit wherever the program stands. That would take away
// what the other threads work with, and wait for ever for one that sleeps. Nothing is flushed: that would
// wait for an installation whose drive doesn't answer.
static void EndAtOnce(int status, void*) {
    if (has_ended) return;
    EndPrograms();
    std::_Exit(status);
}

int RunLauncher(const HubInfo& definition, int count, char** words) {
    TrySoundForParent(count, words);
    RememberLauncher(count, words);
    std::signal(SIGCHLD, SIG_DFL); // else nobody could tell how a game ended
    SetHub(definition);
    const Options options = ParseOptions(count, words);
    const bool for_player = options.screenshot.empty();
    const bool fullscreen = TextFileSettings(LauncherSettingsPath()).GetBool("fullscreen", true);
    SDL_Window* window = OpenWindow({definition.product_name, fullscreen, !for_player});
    if (!window) return 1;
    on_exit(EndAtOnce, nullptr); // after those of the libraries that show the window, so before them
    StartDrawing(window);
    if (for_player) InitUiSounds();
    int status;
    {
        AppScreen screen(options, window);
        status = RunLoop(window, screen, {options.screenshot, options.frames, options.presses});
        if (screen.Status()) status = screen.Status();
    }
    has_ended = ShutdownUiSounds(); // else one still waits for the sound server
    StopDrawing();
    CloseWindow(window);
    return status;
}

} // namespace cvf::hub
