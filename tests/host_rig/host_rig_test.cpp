// The rig seen from a program that knows nothing of it.
#include "support/temp_folder.h"

#include <SDL3/SDL.h>
#include <gtest/gtest.h>

#include <cstdlib>

TEST(HostRig, PadsDisplayAndMessages) {
    const TempFolder folder;
    const std::string script =
        folder.write("script", "0 pads 2\n20 button 1 6 1\n20 axis 0 0 -32768\n60 quit\n");
    const std::string messages = folder.path / "messages";
    setenv("HOST_RIG_SCRIPT", script.c_str(), 1);
    setenv("HOST_RIG_MESSAGES", messages.c_str(), 1);
    setenv("HOST_RIG_REFRESH", "144", 1);

    ASSERT_TRUE(SDL_Init(SDL_INIT_VIDEO | SDL_INIT_GAMEPAD)) << SDL_GetError();
    EXPECT_EQ(SDL_GetCurrentDisplayMode(SDL_GetPrimaryDisplay())->refresh_rate, 144);
    EXPECT_TRUE(SDL_ShowSimpleMessageBox(0, "Title", "a text", nullptr));
    EXPECT_EQ(folder.read("messages"), "Title: a text\n");

    int count = 0;
    SDL_JoystickID* ids = SDL_GetGamepads(&count);
    ASSERT_EQ(count, 2);
    SDL_Gamepad* pads[] = {SDL_OpenGamepad(ids[0]), SDL_OpenGamepad(ids[1])};
    SDL_free(ids);
    bool quit = false;
    for (SDL_Event event; !quit && SDL_GetTicks() < 120000;)
        while (SDL_PollEvent(&event)) quit |= event.type == SDL_EVENT_QUIT;
    EXPECT_TRUE(quit);
    EXPECT_TRUE(SDL_GetGamepadButton(pads[1], SDL_GAMEPAD_BUTTON_START));
    EXPECT_FALSE(SDL_GetGamepadButton(pads[0], SDL_GAMEPAD_BUTTON_START));
    EXPECT_EQ(SDL_GetGamepadAxis(pads[0], SDL_GAMEPAD_AXIS_LEFTX), -32768);
    SDL_Quit();
}
