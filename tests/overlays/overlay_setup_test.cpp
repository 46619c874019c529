// Where captures go: which files may say so.
#include "overlays/overlay_setup.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

TEST(CaptureSettings, AnEnvFileIsObeyedOrItIsSaidWhyNot) {
    const TempFolder folder;
    const fs::path program = folder.path / "game/bin", file = folder.path / "game/.vantrel.env";
    fs::create_directories(program);
    write_file(file, "# where\n PSX_OVERLAY_CAPTURES = 'caps/x.json' \n");
    const auto store = [&] { return read_capture_settings(folder.path / "elsewhere", program).store; };

    fs::permissions(file, fs::perms(0664)); // as most desktops make it
    EXPECT_EQ(store(), "caps/x.json");
    EXPECT_EQ(read_capture_settings(folder.path, program).base, file.parent_path());

    fs::permissions(file, fs::perms(0666));
    testing::internal::CaptureStderr();
    EXPECT_EQ(store(), "");
    EXPECT_NE(testing::internal::GetCapturedStderr().find(".vantrel.env is not obeyed"), std::string::npos);
}
