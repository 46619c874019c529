// What the player chose for the picture reaches the parts that draw it.
#include "frontend/video_setup.h"

#include "frontend/startup.h"
#include "geometry/precision_geometry.h"
#include "gpu/gpu.h"

#include <gtest/gtest.h>

#include <cstdlib>

static void start(Startup& startup) {
    startup.options.renderer_request = 0;
    configure_video(startup);
    EXPECT_EQ(choose_renderer(startup), GO_ON);
}

TEST(VideoSetup, GeometrySettings) {
    static Startup startup;
    startup.game.runtime.geometry_correction = true;
    start(startup);
    EXPECT_TRUE(pgxp_vertex_cache_enabled());
    EXPECT_FALSE(gpu_perspective_texturing);
    startup.settings.geometry_correction.take(false); // the player's word counts more than the game's
    startup.settings.perspective_texturing.take(true);
    start(startup);
    EXPECT_FALSE(pgxp_vertex_cache_enabled());
    EXPECT_TRUE(gpu_perspective_texturing);
    setenv("PSX_PERSPECTIVE_TEXTURING", "0", 1);
    start(startup);
    EXPECT_FALSE(gpu_perspective_texturing);
}
