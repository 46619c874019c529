// Runs the overlay compiler beside the game, one run at a time, and takes in what it made. After failures it
// waits longer and longer.
#pragma once

#include "base/types.h"

#include <string>

void overlay_autocompile_set_child_env(const std::string& cache_folder, const std::string& store);
void overlay_autocompile_configure(const std::string& command, const std::string& working_folder);
bool overlay_autocompile_is_configured();
bool overlay_autocompile_is_busy();
bool overlay_autocompile_start(); // false: nothing to run, one runs, or it is too early after a failure
void overlay_autocompile_stop();
bool overlay_autocompile_failed(); // the last run
u32 overlay_autocompile_runs();
std::string overlay_autocompile_status_json();
