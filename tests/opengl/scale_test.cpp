// The scale that a graphics card can hold, whatever was asked for.
#include "gpu/opengl/pipeline.h"
#include "opengl/opengl_fixture.h"

#include <cstdlib>

// Runs start() under the table's environments and compares the scales, the reasons and the printed
// line. shown is the scale of the displayed area and whole that of all VRAM; they differ just
// where a high-resolution window is used.
struct ScaleCase {
    int wanted;
    const char *size_limit, *budget, *window; // the environment; null = unset
    int shown, whole, reasons;
    const char* line; // what the player reads
};

static void set(const char* name, const char* value) {
    if (value)
        setenv(name, value, 1);
    else
        unsetenv(name);
}

TEST_F(OpenGl, ScaleIsWhatTheCardCanHold) {
    // VRAM is 1024 wide, so textures of 4096 hold it at 4x and those of 2048 at 2x. A reason of 1
    // is the texture limit, 2 the memory budget, 3 both.
    const ScaleCase cases[] = {
        {1, "1024", "1", nullptr, 1, 1, 0, ""},
        {4, nullptr, "0", nullptr, 4, 4, 0, ""},
        {4, nullptr, "16MB", nullptr, 4, 4, 0, ""}, // no number: the usual budget
        {8, "4096", nullptr, "0", 4, 4, 1, "8x clamped to 4x (texture limit ; GPU max texture 4096"},
        {4, nullptr, "16", "0", 2, 2, 2, "4x clamped to 2x (memory budget ; "},
        {4, "2048", "16", "0", 2, 2, 3,
         "4x clamped to 2x (texture limit memory budget ; GPU max texture 2048"},
        {4, "2048", nullptr, nullptr, 4, 1, 0, "the displayed area at 4x (high-resolution window)"},
        {6, "2048", nullptr, nullptr, 4, 1, 1, "the displayed area at 4x (high-resolution window)"},
        {2, nullptr, nullptr, "1", 2, 1, 0, "the displayed area at 2x (high-resolution window)"},
    };
    for (const ScaleCase& c : cases) {
        SCOPED_TRACE(testing::Message() << c.wanted << "x, " << c.line);
        set("PSX_GL_MAX_DIM", c.size_limit);
        set("PSX_GL_VRAM_BUDGET_MB", c.budget);
        set("PSX_GL_HIRES_WINDOW", c.window);
        // The line is printed while the pipeline starts, so capturing has to begin before.
        testing::internal::CaptureStdout();
        start(c.wanted);
        const std::string output = testing::internal::GetCapturedStdout();
        EXPECT_NE(output.find(c.line), std::string::npos) << output;
        EXPECT_EQ(gl_internal_scale, c.shown);
        EXPECT_EQ(gl_surface_scale, c.whole);
        EXPECT_EQ(gl_hires_window, c.shown != c.whole);
        EXPECT_EQ(gl_scale_clamp_reasons, c.reasons);
    }
}
