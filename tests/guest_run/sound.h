#pragma once

#include <string>

void sound_start(); // lets the sound processor make its frames in guest time
// sound.wav: everything that was heard, 44.1 kHz stereo. A silent run leaves none.
void write_sound(const std::string& folder);
