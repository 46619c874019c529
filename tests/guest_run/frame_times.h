#pragma once

#include <string>

// At the end of every frame: notes how long the host worked on it and waits until the console's own is over.
void pace_frame();
// frame_times.txt: a line a frame, the host's milliseconds and the card commands that came in it.
void write_frame_times(const std::string& folder);
