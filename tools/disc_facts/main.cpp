// disc_facts DISC: what the launcher's catalogue needs to know of a game's disc, a line each: serial,
// region, image, and the file with its data. DISC may be a folder with a game.toml, which knows less when it
// names no disc.
#include "install/disc_images.h"

#include "config/game_config.h"
#include "disc/disc_identity.h"

#include <exception>
#include <filesystem>
#include <iostream>

namespace fs = std::filesystem;

static void PrintFacts(const std::string& serial, const std::string& region, const fs::path& image,
                       const fs::path& data) {
    std::cout << serial << '\n' << region << '\n' << image.string() << '\n' << data.string() << '\n';
}

int main(int count, char** words) {
    if (count != 2) return 1;
    fs::path disc = words[1];
    try {
        if (fs::is_directory(disc)) {
            const GameConfig game = load_game_config(disc / "game.toml");
            if (game.discs.empty()) return PrintFacts(game.id, game.region, "", ""), 0;
            disc = game.discs.front();
        }
        const std::string serial = cvf::hub::ReadDiscSerial(disc);
        if (serial.empty()) throw std::runtime_error("There is no disc of a game at " + disc.string());
        fs::path data = disc;
        if (cvf::hub::LowerExtension(disc) == ".cue") {
            const CueSheet sheet = cvf::hub::ReadCueSheet(disc);
            data = sheet.files.at(cue_sheet_first_data_file(sheet)).path;
        }
        PrintFacts(serial, disc_region_from_serial(serial), disc, data);
        return 0;
    } catch (const std::exception& error) {
        std::cerr << error.what() << '\n';
        return 1;
    }
}
