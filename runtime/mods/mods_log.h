// What couldn't be used of the player's mods and translations: a line each on standard error and in
// mods/log.txt, and one short message over the game's picture that names this file.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

struct ModPlanWrite;

enum class Unusable { mod, translation, all_mods };

void begin_mods_log(const std::filesystem::path& mods); // that of the last run goes
void report_unusable(Unusable what, const std::string& line);
// On, but for another game in the same folder: on the screen only once for each game.
void report_left_out(const std::string& game, const std::vector<std::string>& reasons);
void log_unused(const std::string& line); // in the file alone: it may have been removed on purpose
void report_misfit(const ModPlanWrite& write, const std::string& place); // which costs all mods
void show_unusable();                                                    // in each frame
