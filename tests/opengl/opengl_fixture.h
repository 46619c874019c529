// The GPU on the OpenGL renderer, with a fresh pipeline for each test.
#pragma once

#include "gpu/gpu.h"
#include "gpu/gpu_state.h"
#include "gpu/renderer_backend.h"
#include "support/opengl_context.h"

#include <gtest/gtest.h>

#include <initializer_list>

// Packs words for the GPU and brings the OpenGL renderer up afresh: the window's context is made
// once and stays, while start() first shuts the last pipeline down, so a test may call it again.
inline u32 at(int x, int y) { return (u32)y << 16 | (x & 0xFFFF); }
inline void gp0(std::initializer_list<u32> words) {
    for (const u32 word : words) gpu_write_gp0(word);
}

struct OpenGl : testing::Test {
    GlHost host = opengl_host();
    static void SetUpTestSuite() {
        if (!opengl_window) make_opengl_context();
    }
    void start(int scale = 1) {
        gl_shutdown();
        select_renderer_backend(1);
        active_backend->set_internal_scale(scale);
        gpu_init();
        ASSERT_TRUE(gl_init(host));
        // The drawing area from 0, 0 to 1023, 511 is all of VRAM.
        gp0({0xE3000000, 0xE4000000 | 511 << 10 | 1023});
    }
    void TearDown() override {
        gl_shutdown();
        select_renderer_backend(0);
    }
};
