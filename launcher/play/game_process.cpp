/*
 * Builds the command line of a game, runs one game at a time and notices when it ends. The
 * constructor opens a lock file; Start takes the lock, writes the game's id into the file and
 * hands the descriptor to the program. Poll then asks after our own process, or looks at the lock
 * at most twice a second while none is ours, and both ways keep running_game current.
 */
#include "play/game_process.h"

#include "work/game_folders.h"

#include "base/file_lock.h"

#include <cerrno>
#include <chrono>
#include <ctime>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace cvf::hub {

static const int64_t look_interval_ms = 500;

ProgramStart GameStart(const GameInfo& game, bool test_play) {
    if (game.kind != PlayStationDisc) {
        ProgramStart start = {{GameExePath(game), "--game_data_root=" + GameFilesDir(game)}, GameDir(game)};
        if (!Hub().game_arg.empty()) start.arguments.push_back(Hub().game_arg);
        if (test_play) start.arguments.push_back("--user_data_root=" + DataRoot() + "/test-userdata");
        return start;
    }
    const InstalledDisc disc = ReadInstalledDisc(game);
    const DiscVariant& variant = disc.variant ? *disc.variant : game.variants.at(0);
    return {.arguments = {VariantExePath(game, variant), "--no-launcher", "--from-launcher", "--disc",
                          disc.cue_path, "--memcard-dir", UserDataDir(game)},
            .folder = VariantDir(game, variant),
            .without = {"APPIMAGE"}}; // else it would look for its files beside that
}

// A steady clock, so that setting the system's time doesn't shift the next look.
static int64_t Milliseconds() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

GameProcess::GameProcess() {
    MakeDataRoot();
    lock = open(PlayingLock().c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    LookForOthers();
}

GameProcess::~GameProcess() {
    // Closed without LOCK_UN: the lock belongs to the open file that the game shares, so unlocking
    // here would free it while the game still runs.
    if (lock >= 0) close(lock);
}

// The locked file holds the game's id.
void GameProcess::LookForOthers() {
    next_look = Milliseconds() + look_interval_ms;
    running_game = -1;
    if (!locked_by_another(lock, LOCK_SH)) {
        if (lock >= 0) flock(lock, LOCK_UN);
        return;
    }
    char id[100] = {};
    if (pread(lock, id, sizeof(id) - 1, 0) <= 0) return; // no game: saves are being exchanged
    // An id that the catalogue doesn't have leaves index 0.
    for (int i = 0; i < GameCount(); i++)
        if (running_game < 0 || Catalog()[(size_t)i].id == std::string(id)) running_game = i;
}

GameProcess::Started GameProcess::Start(const ProgramStart& start, int game) {
    if (process > 0 || !TakePlayingLock(lock)) {
        if (process < 0) LookForOthers();
        return Started::AlreadyRunning;
    }
    const std::string id = Catalog().at((size_t)game).id;
    // Emptied first, or a shorter id would keep the tail of a longer one.
    if (lock >= 0 && (ftruncate(lock, 0) != 0 || pwrite(lock, id.data(), id.size(), 0) < 0))
        errno = 0; // only a name
    ProgramStart with_lock = start;
    with_lock.kept_file = lock;
    started_at = std::time(nullptr);
    process = StartProgram(with_lock);
    if (process < 0) {
        if (lock >= 0) flock(lock, LOCK_UN);
        return Started::Failed;
    }
    running_game = game;
    folder = start.folder;
    return Started::Yes;
}

std::string GameProcess::DescribeEnd(int status) const {
    if (status == 0) return "";
    std::string text = Catalog()[(size_t)running_game].title + std::string(" ended with an error");
    // A status above 128 means a signal, as in a shell: 139 gives signal 11.
    text += status > 128 ? " (signal " + std::to_string(status - 128) + ")." : ".";
    for (const char* name : {"psx_last_run_report.json", "psx_crash.txt"}) {
        struct stat file;
        const std::string path = folder + "/" + name;
        // A report of an earlier run may lie there, so its date decides: after a start at second
        // 1000, one of 999 counts, one of 998 doesn't.
        if (stat(path.c_str(), &file) == 0 && file.st_mtime >= started_at - 1)
            return text + " Its report is " + path;
    }
    return text;
}

bool GameProcess::Poll(std::string* failure) {
    if (process < 0) {
        if (Milliseconds() < next_look) return false;
        const int before = running_game;
        LookForOthers();
        // Only the change from a known game to none counts as an end.
        return before >= 0 && running_game < 0;
    }
    int wait_status = 0;
    const pid_t ended = waitpid(process, &wait_status, WNOHANG);
    if (ended == 0) return false;
    *failure = ended > 0 ? DescribeEnd(ShellStatus(wait_status)) : ""; // nobody can say how it ended
    if (lock >= 0) flock(lock, LOCK_UN);
    // Reset only now, since DescribeEnd looks up the title by running_game.
    process = running_game = -1;
    return true;
}

} // namespace cvf::hub
