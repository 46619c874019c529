#pragma once

struct SDL_Window;

void load_window_icon(SDL_Window* window, const char* program_path); // assets/vantrel.png; nothing without it
