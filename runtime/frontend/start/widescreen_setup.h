#pragma once

struct GameConfig;

// Hands over what the game's description knows of its own clipping and culling: lists of sites,
// addresses and switches.
void hand_over_widescreen(const GameConfig& game);
// Online, each player may see one half of the game's split screen as wide as a whole one.
void choose_split_view(const GameConfig& game, bool online);
