// launcher_files FOLDER [KEY=VALUE ...]: stores the choices in FOLDER/chosen.toml as the settings page does,
// writes the game's files into FOLDER as Play does, and prints what the game program reads in settings.toml.
#include "config/user_settings.h"
#include "play/game_settings.h"
#include "settings/file_settings.h"
#include "support/sample_discs.h"

#include <iostream>

using namespace cvf::hub;

template <typename Value> static void Print(const char* key, const Setting<Value>& setting) {
    std::cout << key << " = " << setting.value << (setting.set ? "" : " (default)") << "\n";
}

int main(int count, char** words) {
    SetHub(PindleDashmire(sample_discs));
    const std::string folder = words[1];
    TomlSettings store(folder + "/chosen.toml");
    for (int i = 2; i < count; i++) {
        const std::string word = words[i];
        store.Set(word.substr(0, word.find('=')), word.substr(word.find('=') + 1));
    }
    const bool saved = store.Save();
    const bool written = WriteGameSettings(Catalog()[0], store, folder, {{1080}, {"Pad"}});
    std::cout << "saved = " << saved << "\nwritten = " << written << "\n";
    const UserSettings read = load_user_settings(folder + "/settings.toml");
    std::cout << "readable = " << (!read.syntax_error && read.read_error.empty()) << "\n";
#define P(name) Print(#name, read.name)
    P(fullscreen), P(window_width), P(internal_resolution), P(monitor), P(vsync), P(stretch), P(fmv_fill);
    P(fps_counter), P(upscaler), P(upscaler_sharpness), P(antialiasing), P(fxaa), P(texture_filtering);
    P(geometry_correction), P(perspective_texturing), P(sharpen), P(brightness), P(crt_filter), P(scanlines);
    P(scanline_strength), P(volume), P(latency_ms), P(spu_hq), P(deadzone), P(skip_launcher), P(turbo_loads);
#undef P
    Print("p1_device", read.player_device[0]);
    Print("p2_device", read.player_device[1]);
}
