// Finds out whether sound can be played now. SDL waits up to a minute for a sound server that doesn't answer,
// as one does that is just starting, and crashes where a server has no device. So a child process, made of
// this same program, goes first.
#pragma once

// For main: doesn't return in a process that was only made for that.
void try_sound_for_parent(int argc, char** argv);

void begin_sound_search(const char* driver); // SDL's name of it; "" for any
bool sound_search_succeeded(); // to be asked now and then, until it is true; then the search is over
void end_sound_search();
