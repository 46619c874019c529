// What the program shows over the game looks the same whoever presents it.
#include "base/crosshair.h"
#include "base/osd.h"
#include "gpu/opengl/presentation.h"
#include "opengl/opengl_fixture.h"
#include "support/window_shot.h"

TEST_F(OpenGl, MessagesAndCrosshairsStandOverThePicture) {
    start();
    osd_show_toast("Go!", 10000);
    crosshair_set(0, 1, 0.5f, 0.5f);
    const WindowShot shot([] { gl_present_display(0, 0, 320, 240, 0, 0); });
    expect_message(shot);
    EXPECT_EQ(shot.pixel(326, 240), 0xFF3333u);
    EXPECT_EQ(shot.pixel(400, 300), 0u);
    crosshair_set(0, 0, 0, 0);
}
