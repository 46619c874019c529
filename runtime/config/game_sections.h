// The readers behind load_game_config, one a section of game.toml, in the order in which they run. Each takes
// the whole document and throws the message of the first broken rule.
#pragma once

#include "config/game_config.h"
#include "config/toml_file.h"

void read_recompiler_section(GameConfig& config, const toml::value& document, const std::string& exe_text);
void read_codegen_lists(GameConfig& config, const toml::value& document);
void read_vsync_query(GameConfig& config, const toml::value& document);
void read_widescreen(GameConfig& config, const toml::value& document);
void read_widescreen_cull(GameConfig& config, const toml::value& cull);
void read_aspect_cone(GameConfig& config, const toml::value& aspect_cone);
void load_runtime_config(RuntimeConfig& out, const toml::value& document,
                         const std::filesystem::path& project_root);
void read_presentation_sections(RuntimeConfig& out,
                                const toml::value& document); // [video], [audio], [controller]
void read_draw_distance(GameConfig& config, const toml::value& document);

