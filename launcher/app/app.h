// The launcher itself: which page is open, what is installed, what runs in the background, and the game that
// is played. Pages draw from it and call it. Interface thread only.
#pragma once

#include "app/art.h"
#include "app/options.h"
#include "app/projects.h"
#include "app/source_window.h"
#include "install/disc_finder.h"
#include "install/game_jobs.h"
#include "install/game_program.h"
#include "play/game_process.h"
#include "play/game_texts.h"
#include "saves/save_backups.h"
#include "settings/settings_store.h"
#include "steam/add_to_steam.h"
#include "updates/self_update.h"
#include "updates/updater_config.h"
#include "work/game_folders.h"

#include <array>
#include <functional>
#include <memory>
#include <string>
#include <vector>

struct ImFont;
struct SDL_Window;

namespace cvf::hub {

enum class Page : int { Home, Game, GameSettings, Install, Settings, Projects };
const int page_count = 6;

struct GameState {
    std::unique_ptr<SettingsStore> settings;
    int install_state = ProgramMissing; // asked of the disk when something may have changed it
    bool has_installed_files = false;   // the same
    InstalledDisc disc;
    GameJobs jobs;
    std::vector<BackupEntry> backups;
    int64_t backups_until = 0;  // seconds; then they are listed again
    Task backup_task;           // whatever changes saves
    std::string backup_outcome; // for the player, when it succeeds
};

class App {
  public:
    App(Options options, SDL_Window* window);
    ~App();
    App(const App&) = delete;

    void Init();
    bool Frame(); // draws the page; false ends the launcher
    bool Poll();  // what goes on without a picture

    // A page that nobody has brought yet can't be opened, and nothing leads there.
    bool HasPage(Page which) const { return (bool)pages[(size_t)which]; }
    void GoHome(int tile); // -1 keeps the tile that was chosen
    void OpenGamePage(int game);
    void OpenGameSettings(int game, const std::string& section); // at a section, or where the player left it
    void OpenInstallPage(int game);
    void OpenLauncherSettings();
    void OpenProjects();

    bool ChooseSource(int game, const std::string& title, const FileFilter& files); // false when it can't
    void Install(int game, const std::string& disc_image);
    void RemoveGame(int game);              // asks first; refused while a game or its job runs
    void DropFile(const std::string& path); // a disc image, on the install page
    void Restart();                         // into the version that was installed
    bool Exit();                            // false: it asks first, because an installation would be lost

    void PrimaryAction(int game); // of the main button
    void Play(int game);
    bool Launch(int game);
    const std::vector<BackupEntry>& Backups(int game);
    void RefreshInstallStates();
    std::string SteamButtonLabel() const;
    void SteamPressed();
    GameTexts Texts(int game) const;
    bool JobRuns(int game) const { return games[(size_t)game]->jobs.task.state == Running; }
    bool GameRunning() const { return process.RunningGame() >= 0; }
    bool IsAway() const { return process.IsOurs(); }

    const Options options;
    SDL_Window* const window;
    std::array<std::function<void(App&)>, page_count> pages; // each draws itself, once a frame
    std::array<ImFont*, 3> fonts = {};
    std::unique_ptr<SettingsStore> settings;
    std::vector<std::unique_ptr<GameState>> games; // as in the catalogue
    PictureQueue pictures;                         // of the two that follow
    Art art;
    Projects projects;
    GameProcess process;
    DiscFinder disc_finder;
    SourceWindow source_window;
    UpdaterConfig updater; // of the launcher itself
    UpdatesState updates;
    UpdateActions update_actions;
    SteamState steam;
    std::vector<const Task*> long_work; // a restart waits for these
    int current_game = 0;
    int home_tile = -1;           // to be chosen when the home page is drawn next
    int visit = 0;                // counts each opening of a page, which then begins anew
    std::string settings_section; // to be shown first
    bool quit = false;
    int status = 0; // the program's, when it was started for a test

  private:
    void Open(Page which);
    void OpenFirstPage();
    bool IsBusy() const;
    bool MayRemove(int game) const;
    ProgramState CompareProgram(int game, const DiscVariant& disc) const;
    void UpdatePrograms();
    void UpdateAndPlay(int game);
    bool LaunchAtOnce(int game); // with the launcher's program, and no question or note
    void PlayWithNote(int game);
    bool TellTestResult(int game, const char* file_name); // once its job has ended
    void PollGame();
    void PollSourceWindow();
    void PollJobs();
    void PollBackupTask(GameState& game);
    void StartUpdates();
    void StartSteamCheck();
    void StartAddToSteam();
    void PollSteam();

    Page page = Page::Home, shown_page = Page::Home;
    int play_next = -1; // a game whose program is still being updated, unless the player goes elsewhere
};

} // namespace cvf::hub
