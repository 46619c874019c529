// The game program comes with the launcher's package, in a folder for each disc variant, and is brought into
// the variant's own folder, where the game also keeps what belongs to the player.
#pragma once

#include "work/hub.h"

#include <string>

namespace cvf::hub {

// Missing: it can't be played as it is. Differs: another version than the package's. What a newer launcher
// has brought counts as current while it is whole, unless the player has gone back on purpose.
enum class ProgramState { Missing, Differs, Current };
ProgramState CompareGameProgram(const GameInfo& game, const DiscVariant& variant, bool newer_stays);
ProgramState CompareGameProgram(const std::string& package, const std::string& folder,
                                bool newer_stays = true);

// Copies what is missing or differs from the package's list, all or nothing; the player's own files stay.
// Empty when the program is there, otherwise what the player reads. Not while the game runs.
std::string BringGameProgram(const GameInfo& game, const DiscVariant& variant);
std::string BringGameProgram(const std::string& package, const std::string& folder);

// After it couldn't be brought: a program that was there before still is, unless another launcher is about to
// replace it.
bool IsProgramInPlace(const GameInfo& game, const DiscVariant& variant);

// After a launcher that was killed while it brought the program: the previous one is whole again.
void SettleGameProgram(const GameInfo& game, const DiscVariant& variant);

} // namespace cvf::hub
