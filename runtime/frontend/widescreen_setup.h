#pragma once

struct GameConfig;

// Hands over what the game's description knows of its own clipping and culling: lists of sites, addresses and
// switches.
void hand_over_widescreen(const GameConfig& game);
