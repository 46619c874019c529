// Short sounds that answer the player. They are computed when the launcher starts, on a thread, and
// mixed by SDL's.
#pragma once

namespace cvf::hub {

enum class UiSound : int { Move, Accept, Back, Tick, Error, Arpeggio, GameStarted, Achievement };

// For main: doesn't return in a process that was only made for that.
void TrySoundForParent(int count, char** words);

void InitUiSounds();                   // returns at once; also opens the device again after it was closed
bool ShutdownUiSounds();               // closes the device; false when the sound server doesn't answer
void SetUiSoundsEnabled(bool enabled); // not for the achievement chime, which has its own switch
void PlayUiSound(UiSound sound, float volume = 1.0f);

} // namespace cvf::hub
