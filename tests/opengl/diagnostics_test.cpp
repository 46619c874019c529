// What the diagnostics file tells of the graphics card.
#include "base/diagnostics.h"
#include "gpu/opengl/present_probe.h"
#include "gpu/opengl/presentation.h"
#include "gpu/opengl/vram_events.h"
#include "opengl/opengl_fixture.h"
#include "support/json.h"
#include "support/temp_folder.h"

#include <cstdlib>

// `query` as in json.h, over this renderer's part of the file.
static bool file_says(const char* query) {
    const TempFolder folder;
    Diagnostics out;
    opengl_diagnostics(out);
    return json_file_holds(folder.write("diagnostics.json", '{' + out.text + '}'), query);
}

// Red with a green part in which the picture's middle doesn't lie.
static void draw_picture(int x, int green) {
    gpu_write_gp1(0x03000000); // display on
    gp0({0x600000F8, at(x, 0), at(320, 240), 0x6000F800, at(green, 0), at(40, 240)});
}

TEST_F(OpenGl, ColoursThatNobodyLookedAtAreNotToldOf) {
    unsetenv("PSX_GL_PRESENT_PROBE");
    start();
    draw_picture(0, 0);
    gl_present_display(0, 0, 320, 240, 0, 0);
    EXPECT_TRUE(file_says("d['presents']['total'] == 1 and "
                          "not {'error', 'shown', 'drawn'} & set(d['presents']['newest'][0])"));
}

TEST_F(OpenGl, AWidePictureIsProbedInItsOwnMiddle) {
    enum { KEY = 320, WIDTH = 426, MARGIN = 53 };
    setenv("PSX_GL_PRESENT_PROBE", "1", 1);
    start(2);
    active_backend->set_wide_surface(WIDTH, MARGIN);
    active_backend->select_wide_surface(KEY);
    draw_picture(KEY, KEY + WIDTH / 2 - 20); // where the middle of a surface without margins would lie
    ASSERT_TRUE(gl_present_wide_display(KEY, 0, 240, 0));
    PresentProbe probe;
    ASSERT_TRUE(gl_present_probe_at(gl_present_probe_count() - 1, &probe));
    EXPECT_EQ(probe.kind, PRESENT_WIDE);
    EXPECT_EQ(probe.source, (GlRect{0, 0, WIDTH, 240}));
    ASSERT_TRUE(probe.shown_known && probe.drawn_known);
    EXPECT_GE(probe.shown[0], 248);
    EXPECT_EQ(probe.drawn[0], 248);
    EXPECT_EQ(probe.drawn[1], 0);
    VramEvent event;
    ASSERT_TRUE(gl_vram_op_at(gl_vram_op_count() - 1, &event));
    EXPECT_EQ(event.kind, 8);
    EXPECT_EQ(event.x1, WIDTH - 1);
    EXPECT_TRUE(file_says("d['wide_surfaces']['selections'] == d['wide_surfaces']['allocations'] == 1"));
}

TEST_F(OpenGl, TheLimitThatMadeThePictureCoarserIsNamed) {
    setenv("PSX_GL_MAX_DIM", "2048", 1);
    start(8);
    gl_present_display(320, 0, 320, 240, 0, 0);
    EXPECT_TRUE(
        file_says("(d['wanted_scale'], d['scale'], d['largest_scale'], d['vram_scale']) == (8, 4, 4, 1) "
                  "and d['clamped_by'] == ['texture limit'] and d['texture_limit'] == 2048 "
                  "and d['window'] == [640, 480] and d['hires_windows'] == dict(created=1, count=1, "
                  "mib=20, displayed_x=320, displayed_columns=320, displayed_size=[1280, 2048])"));
    unsetenv("PSX_GL_MAX_DIM");
    setenv("PSX_GL_VRAM_BUDGET_MB", "20", 1);
    start(8);
    EXPECT_TRUE(file_says("(d['scale'], d['largest_scale'], d['budget_mib']) == (4, 4, 20) "
                          "and d['clamped_by'] == ['memory budget']"));
    gl_shutdown();
    EXPECT_TRUE(file_says("d['ready'] == 0 and d['wanted_scale'] == 8 and d['scale'] == 0"));
}
