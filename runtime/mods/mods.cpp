#include "mods/mods.h"

bool mod_runtime_init(const std::filesystem::path&, const std::string&, u32, const std::filesystem::path&,
                      std::string&) {
    return true;
}
bool mod_runtime_activate(const std::filesystem::path&, std::string&) { return true; }
bool mod_runtime_clear_for_netplay(std::string&) { return true; }
void mod_start_features() {}
void mod_frame_tick() {}
std::filesystem::path mod_derived_disc() { return {}; }
void mod_set_exe_entry_address(u32) {}
