// An OpenGL context without a display, for tests that draw. Whatever the driver calls an error ends the test.
#pragma once

#include "gpu/opengl/functions.h"
#include "gpu/opengl/opengl.h"

#include <SDL3/SDL.h>

#include <cstdio>
#include <cstdlib>

// Opens an SDL window with an OpenGL 4.3 core debug context and offers a GlHost made of SDL calls.
// make_opengl_context fills this shared window, which the host's size and swap functions look up
// when they are called, so it has to run before them.
inline SDL_Window* opengl_window;

inline void APIENTRY report_opengl_error(GLenum, GLenum type, GLuint, GLenum, GLsizei, const char* message,
                                         const void*) {
    // Warnings and performance notes arrive here as well and don't end the test.
    if (type != GL_DEBUG_TYPE_ERROR) return;
    std::fprintf(stderr, "OpenGL error: %s\n", message);
    // Output is synchronous, so the OpenGL call that caused the message is still on the stack
    // here.
    std::abort();
}

inline GlHost opengl_host() {
    return {
        .find_function = [](const char* name) { return (void*)SDL_GL_GetProcAddress(name); },
        .window_size = [](i32* width,
                          i32* height) { SDL_GetWindowSizeInPixels(opengl_window, width, height); },
        .window_density = [] { return 1.0f; },
        .swap = [] { SDL_GL_SwapWindow(opengl_window); },
        .seconds = [] { return (double)SDL_GetTicksNS() / 1e9; },
        .wait_until = [](double) {},
    };
}

// Ends the program when there is no OpenGL: no test may pass without it.
inline void make_opengl_context(int width = 640, int height = 480, const char* driver = "offscreen",
                                const char* title = "test") {
    // SDL chooses its drivers while it starts, so the hints have to come before SDL_Init.
    SDL_SetHint(SDL_HINT_VIDEO_DRIVER, driver);
    SDL_SetHint(SDL_HINT_AUDIO_DRIVER, "dummy");
    if (SDL_Init(SDL_INIT_VIDEO)) {
        // Attributes count for what is created after them, so they precede the window.
        SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_CORE);
        SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 4);
        SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 3);
        SDL_GL_SetAttribute(SDL_GL_CONTEXT_FLAGS, SDL_GL_CONTEXT_DEBUG_FLAG);
        opengl_window = SDL_CreateWindow(title, width, height, SDL_WINDOW_OPENGL);
    }
    // After a failed SDL_Init no window has been made, so this check covers that case too.
    if (!opengl_window || !SDL_GL_CreateContext(opengl_window)) {
        std::fprintf(stderr, "no OpenGL context: %s\n", SDL_GetError());
        std::exit(3);
    }
    ((decltype(&glEnable))SDL_GL_GetProcAddress("glEnable"))(GL_DEBUG_OUTPUT);
    ((decltype(&glEnable))SDL_GL_GetProcAddress("glEnable"))(GL_DEBUG_OUTPUT_SYNCHRONOUS);
    const auto set_callback =
        (decltype(&glDebugMessageCallback))SDL_GL_GetProcAddress("glDebugMessageCallback");
    set_callback(report_opengl_error, nullptr);
}
