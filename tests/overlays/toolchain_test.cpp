// Which C compiler an installed toolchain names.
#include "bios/bios_module_build.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

TEST(Toolchain, CompilerFromItsOwnFolderOrFromAnywhere) {
    const TempFolder program;
    const auto folder = program.path / "overlay_toolchain";
    for (const char* name :
         {"python/bin/python3", "bios_module_build.py", "vantrel-bios", "cc/text", "cc/gcc"})
        write_file(folder / name, "");
    std::filesystem::permissions(folder / "cc/gcc", std::filesystem::perms::owner_all);
    const auto compiler = [&](const std::string& line) {
        write_file(folder / "compiler.txt", line);
        OverlayToolchain toolchain;
        find_overlay_toolchain(program.path, &toolchain);
        return toolchain.gcc;
    };
    EXPECT_EQ(compiler("cc/gcc\n"), folder / "cc/gcc");
    EXPECT_EQ(compiler("/bin/sh\r\n"), "/bin/sh");
    for (const char* line : {"cc/text\n", "cc\n", "cc/none\n", ""}) EXPECT_EQ(compiler(line), "") << line;
}
