// What a state brings back is what the graphics card draws on, reads and shows.
#include "bus/dma.h"
#include "gpu/opengl/blending.h"
#include "gpu/opengl/presentation.h"
#include "opengl/opengl_fixture.h"
#include "states/state_file.h"
#include "support/bare_machine.h"
#include "support/window_shot.h"

constexpr u32 RED = 0x0000FF, BLUE = 0xFF0000, GREEN = 0x00FF00; // as the GPU takes them

struct LoadedState : OpenGl {
    static void paint(u32 colour) { gp0({0x60000000 | colour, at(0, 0), at(320, 240)}); }
    static u32 shown() {
        return WindowShot([] { gl_present_display(0, 0, 320, 240, 0, 0); }).pixel(320, 240);
    }
    static StateBytes saved() {
        StateBytes state;
        bare_cpu.resume_pc = 0x80012340;
        savestate_write(state, bare_cpu, 1, 2, false);
        return state;
    }
    void SetUp() override {
        bare_machine_power_on();
        dma_reset();
        start(2);
        gpu_write_gp1(0x03000000);
        gpu_write_gp1(0x08000001);
    }
};

TEST_F(LoadedState, IsDrawnOnAndShownAtOnce) {
    paint(RED);
    EXPECT_EQ(shown(), 0xFF0000u);
    paint(GREEN); // only on the graphics card when the state is taken
    const StateBytes green = saved();
    paint(BLUE);
    EXPECT_EQ(shown(), 0x0000FFu);
    paint(RED); // not yet drawn when the state comes

    ASSERT_TRUE(savestate_apply(green, 1, 2, &bare_cpu));
    EXPECT_EQ(shown(), 0x00FF00u);
    std::vector<u32> fine(640 * 480);
    active_backend->read_scaled_rgba(fine.data(), 640 * 4, 0, 0, 320, 240);
    EXPECT_EQ(fine[640 * 100 + 100], 0xFF00FF00u);
    gp0({0x68000000 | RED, at(160, 120)}); // half-way through a frame, play goes on on top of it
    EXPECT_EQ(shown(), 0xFF0000u);
}

TEST_F(LoadedState, OfAMovieIsReadByTheProcessorsRenderer) {
    paint(GREEN);
    const StateBytes game = saved();
    gpu_write_gp1(0x08000011); // 24 bits a pixel
    paint(RED);
    const StateBytes movie = saved();
    ASSERT_TRUE(savestate_apply(game, 1, 2, &bare_cpu));
    EXPECT_FALSE(gl_sw_authority_24bit);
    EXPECT_EQ(shown(), 0x00FF00u);
    ASSERT_TRUE(savestate_apply(movie, 1, 2, &bare_cpu));
    EXPECT_TRUE(gl_sw_authority_24bit);
    EXPECT_EQ(gpu_vram[100], 0x001F);
}

TEST_F(LoadedState, IsNotBlendedWithWhatWasShownBefore) {
    gl_configure_frame_blending(1, BLEND_LINEAR, 60, 60, 60);
    gl_set_flip_aware_blending(1);
    const StateBytes state = saved();
    shown();
    EXPECT_EQ(gl_render_pass_refusal(), 0) << "a frame has been kept";
    ASSERT_TRUE(savestate_apply(state, 1, 2, &bare_cpu));
    EXPECT_EQ(gl_render_pass_refusal(), 6);
    gl_configure_frame_blending(0, BLEND_LINEAR, 60, 60, 60);
    gl_set_flip_aware_blending(0);
}
