// Where everything of the launcher and its games lies on the disk, and what is installed there. Nothing
// but the data root is created here.
#pragma once

#include "work/hub.h"

#include <string>

namespace cvf::hub {

std::string LauncherDir();  // of the running program
std::string UserDataHome(); // $XDG_DATA_HOME, else ~/.local/share
std::string DataRoot();     // below it, of this product; fixed at the first call
void MakeDataRoot();        // closed to other users, who could read saves there, and lock files
std::string CacheDir();
std::string PlayingLock(); // a file, locked while a game runs or saves are exchanged
bool TakePlayingLock(int file);
std::string LauncherSettingsPath();

std::string GameDir(const GameInfo& game);
std::string GameFilesDir(const GameInfo& game); // the installed disc
std::string VariantDir(const GameInfo& game,
                       const DiscVariant& variant); // the game program with its settings
std::string PackagedGameDir(const GameInfo& game,
                            const DiscVariant& variant); // the program as it came with the launcher
std::string VariantExePath(const GameInfo& game, const DiscVariant& variant);
std::string UserDataDir(const GameInfo& game); // saves
std::string GameSettingsPath(const GameInfo& game);
std::string SaveBackupsDir(const GameInfo& game);

struct InstalledDisc {
    const DiscVariant* variant = nullptr; // null: no usable disc is installed
    std::string cue_path;
};

// From the two lines of disc.txt: the serial and the name of the cue sheet beside it.
InstalledDisc ReadInstalledDisc(const GameInfo& game);

// The game program: of the installed disc, else of the first variant. A port lies beside the launcher.
std::string GameExePath(const GameInfo& game);

enum InstallStates : int { ProgramMissing, DataMissing, ReadyToPlay };
int InstallState(const GameInfo& game); // asks the disk

std::string Trim(const std::string& text); // without spaces, tabs and line ends around it

} // namespace cvf::hub
