#include "states/save_states.h"

std::string savestate_name_suffix;

void savestate_init_dirs(const std::filesystem::path&, u32, u32, const char*, u32) {}
int savestate_request_load(i32) { return 0; }
