// The launcher's window: full screen without a frame, or a centred one that leaves some of the desktop free.
#pragma once

#include <string>

struct SDL_Window;

namespace cvf::hub {

struct WindowChoice {
    std::string title;
    bool fullscreen = false;
    bool hidden = false; // for screenshots, always of one size
};

SDL_Window* OpenWindow(const WindowChoice& choice); // null without display or OpenGL 3.3; the player was told
void CloseWindow(SDL_Window* window);

bool IsWindowFullscreen(SDL_Window* window);
void SetWindowFullscreen(SDL_Window* window, bool on);

// A click acts as soon as it goes down. A window that goes before the button is let go never hears of that,
// and takes the next click for the same one; so this comes first.
void AwaitMouseRelease();

// While a game plays, and back with the keyboard.
void StepAside(SDL_Window* window);
void BringToFront(SDL_Window* window);

// While another program's window is open: some desktops put it behind one that fills the screen.
void MakeRoom(SDL_Window* window);
void TakeRoomBack(SDL_Window* window);

} // namespace cvf::hub
