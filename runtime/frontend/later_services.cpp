#include "frontend/later_services.h"

std::string savestate_name_suffix;

bool mod_runtime_init(const std::filesystem::path&, const std::string&, u32, const std::filesystem::path&,
                      std::string&) {
    return true;
}
bool mod_runtime_activate(const std::filesystem::path&, std::string&) { return true; }
bool mod_runtime_clear_for_netplay(std::string&) { return true; }
void mod_start_features() {}
std::filesystem::path mod_derived_disc() { return {}; }
void mod_set_exe_entry_address(u32) {}
void hand_over_widescreen(const GameConfig&) {}

void xlate_init(const std::filesystem::path&, const std::string&) {}
void xlate_set_language(const std::string&) {}

void setup_overlay_autocompile(const GameConfig&, u32, const char*) {}
void overlay_capture_frame_tick() {}
void overlay_autocompile_poll() {}
void overlay_shutdown() {}

void savestate_init_dirs(const std::filesystem::path&, u32, u32, const char*, u32) {}
int savestate_request_load(i32) { return 0; }
void rewind_configure(bool, i32, i32) {}
void rewind_init(u32, u32) {}
void rewind_shutdown() {}
void selfcheck_init(CpuContext*, u32, u32) {}
void selfcheck_frame(int) {}
int selfcheck_mash_input(u16*) { return 0; }
void selfcheck_at_present() {}
