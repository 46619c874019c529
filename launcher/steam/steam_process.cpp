#include "steam/steam.h"
#include "work/desktop.h"

#include <cctype>
#include <fstream>
#include <sstream>
#include <unistd.h>

namespace cvf::hub {

// Name, state and owner stand in one file. One that has ended and waits for its parent runs no more.
static bool IsOurSteam(const std::filesystem::path& process) {
    std::ifstream file(process / "status");
    for (std::string line; std::getline(file, line);) {
        std::istringstream words(line);
        std::string field, value;
        words >> field >> value;
        if (field == "Name:" && line != "Name:\tsteam") return false;
        if (field == "State:" && (value == "Z" || value == "X")) return false;
        if (field == "Uid:") return value == std::to_string(getuid());
    }
    return false;
}

bool IsSteamRunning() {
    std::error_code error;
    for (std::filesystem::directory_iterator entry("/proc", error), end; !error && entry != end;
         entry.increment(error))
        if (std::isdigit((unsigned char)entry->path().filename().string()[0]) && IsOurSteam(entry->path()))
            return true;
    return false;
}

void CloseSteam() { OpenUrl("steam://exit"); }
void OpenSteamLibrary() { OpenUrl("steam://open/games"); }

} // namespace cvf::hub
