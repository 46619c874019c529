// An arcade cabinet runs the launcher on a bare X server, where nobody hands the keyboard from window to
// window.
#pragma once

struct SDL_Window;

namespace cvf::hub {

bool HasWindowManager(SDL_Window* window);

} // namespace cvf::hub
