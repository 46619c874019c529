// BIOS images that are compiled on the player's machine: built once, kept, and never trusted unchecked.
#include "base/checksums.h"
#include "base/host_services.h"
#include "bios/bios_images.h"
#include "bios/bios_module_build.h"
#include "bios/bios_modules.h"
#include "board/guest_memory.h"
#include "support/files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;
using testing::HasSubstr;

static size_t occurrences(const std::string& text, const std::string& of) {
    size_t n = 0;
    for (size_t at = 0; (at = text.find(of, at)) != std::string::npos; at += of.size()) n++;
    return n;
}

// A folder of its own with the game program's shipped backend, a 512 KB image and a toolchain whose builder
// compiles the stub module. Its name is as unfriendly as a player can make it.
struct BiosModules : testing::Test {
    fs::path root = fs::path(getenv("MODULES_FOLDER") ?: OUT_FOLDER "/bios_modules") /
                    testing::UnitTest::GetInstance()->current_test_info()->name();
    fs::path install = root / "it's \"my\" $HOME `id`; &game";
    fs::path image = install / "my $BIOS 'image'.bin";
    BiosProfile profile{"STUB", "Stub-1000", 0, BIOS_ROM_BYTES};
    std::string reason;

    void SetUp() override {
        fs::remove_all(root);
        fs::create_directories(install);
        fs::current_path(root);
        executable_folder = install;
        headless_mode = 1;

        std::string bytes(BIOS_ROM_BYTES, 0);
        for (size_t i = 0; i < bytes.size(); i++) bytes[i] = i * 31 >> 4;
        write_file(image, bytes);
        profile.crc32 = crc32((const u8*)bytes.data(), bytes.size());
        extra_bios_profile = &profile;

        const fs::path toolchain = install / "overlay_toolchain";
        write_file(toolchain / "vantrel-bios", "");
        fs::create_directories(toolchain / "python/bin");
        fs::create_symlink("/usr/bin/python3", toolchain / "python/bin/python3");
        fs::copy_file(SOURCE_FOLDER "/tests/bios/stub_builder.py", toolchain / "bios_module_build.py");
        setenv("STUB_SOURCES", SOURCE_FOLDER, 1);

        static const BiosImageInfo shipped{0, 0, 0, 0, 0, BIOS_ROM_BYTES, 1, 0, "", "SHIPPED", 1};
        static const GeneratedBiosModule backend{&shipped, nullptr, nullptr, nullptr, 0, nullptr, 0};
        ASSERT_TRUE(bios_backend_register(&backend));
    }

    fs::path cached() const { return bios_module_cache_path(install, profile); }
    size_t builds() const { return occurrences(read_file("builds.txt"), "--dump"); }

    // One start of the program, in a process of its own. What it printed is left in `printed`.
    bool start() {
        fflush(stdout);
        fs::remove("printed.txt");
        const pid_t child = fork();
        if (child == 0) {
            if (!freopen("printed.txt", "a", stdout) || !freopen("printed.txt", "a", stderr)) _exit(2);
            const bool active = activate_bios({image});
            fflush(nullptr);
            _exit(active && current_bios_backend->info->crc32 == profile.crc32 ? 0 : 1);
        }
        int status;
        waitpid(child, &status, 0);
        printed = read_file("printed.txt");
        return WIFEXITED(status) && WEXITSTATUS(status) == 0;
    }
    std::string printed;

    const GeneratedBiosModule* build_stub(const std::string& flags) {
        setenv("STUB_FLAGS", flags.c_str(), 1);
        return bios_backend_build_or_load(image, install, true, &reason);
    }
};

TEST_F(BiosModules, an_image_is_built_once_and_then_loaded) {
    ASSERT_TRUE(start()) << printed;
    EXPECT_THAT(printed, HasSubstr("Preparing your BIOS: Stub-1000 is not part of this build"));
    EXPECT_THAT(printed,
                HasSubstr("psx_bios_module: building STUB backend from " + image.string() + " with gcc"));
    EXPECT_THAT(printed, HasSubstr("\ncompiling\n"));
    EXPECT_THAT(read_file("builds.txt"),
                HasSubstr("--dump\n" + image.string() + "\n--toolchain\n" +
                          (install / "overlay_toolchain").string() + "\n--stem\nSTUB\n--out\n"));
    EXPECT_THAT(read_file("builds.txt"), HasSubstr("\n--flavor\n0\n--compiler\ngcc\n\n"));
    EXPECT_EQ(cached(), install / ("cache/bios/linux-x64/bm1_5d6c84b1_f0/STUB_" +
                                   cached().stem().string().substr(5) + ".so"));

    // The printed command line does the same when it is pasted into a shell.
    const size_t line = printed.find("psx_bios_module: '") + strlen("psx_bios_module: ");
    ASSERT_EQ(system(printed.substr(line, printed.find('\n', line) - line).c_str()), 0);
    EXPECT_EQ(builds(), 2u);

    ASSERT_TRUE(start()) << printed;
    EXPECT_EQ(builds(), 2u);
    EXPECT_THAT(printed, testing::Not(HasSubstr("Preparing")));
    EXPECT_THAT(printed, HasSubstr("psx_bios_module: loaded " + cached().string() + " (STUB, CRC"));
}

TEST_F(BiosModules, a_build_cut_off_leaves_nothing_behind) {
    setenv("STUB_FAILURE", "killed", 1);
    EXPECT_FALSE(start());
    EXPECT_THAT(
        printed,
        HasSubstr(
            "BIOS Not Prepared: Could not build a backend for this BIOS: bios_module_build.py exited -1 (see log above)\n\nThe program's output says more. A game that can be played on the bundled OpenBIOS starts on that now.\n"));
    EXPECT_TRUE(fs::is_empty(cached().parent_path()));
    unsetenv("STUB_FAILURE");
    EXPECT_TRUE(start()) << printed;
}

TEST_F(BiosModules, the_builders_failures_are_told) {
    setenv("STUB_FAILURE", "status", 1);
    EXPECT_FALSE(build_stub(""));
    EXPECT_EQ(reason, "bios_module_build.py exited 2 (see log above)");
    setenv("STUB_FAILURE", "nothing", 1);
    EXPECT_FALSE(build_stub(""));
    EXPECT_EQ(reason, "builder reported success but wrote no module");
    EXPECT_FALSE(bios_backend_build_or_load(image, install, false, &reason));
    EXPECT_EQ(reason, "not built yet");
    fs::remove(install / "overlay_toolchain/vantrel-bios");
    EXPECT_FALSE(build_stub(""));
    EXPECT_EQ(reason, "no overlay toolchain beside the executable (or no compiler)");
    EXPECT_FALSE(start());
    EXPECT_THAT(printed, HasSubstr("is not an image this build was compiled from"));
    EXPECT_THAT(printed, HasSubstr("This build accepts: (this build ships its own BIOS)"));
}

TEST_F(BiosModules, a_module_that_does_not_fit_is_refused) {
    const struct {
        const char *flags, *reason;
    } cases[] = {
        {"-DABI=2", "ABI tag 00000002 != host 00000001"},
        {"-DHASH=0x12345678", "codegen hash 12345678 != host 5d6c84b1"},
        {"-UIMAGE_CRC|-DIMAGE_CRC=7", "made from another image (CRC 00000007, 524288 bytes)"},
        {"-DKERNEL_END=0x20000", "kernel window out of bounds"},
        {"-DFUNCTIONS={0x600,0x600,0x700},{0x500,0x500,0x600}", "kernel function table unsound"},
        {"-DFUNCTIONS={0x600,0x600,0x710}", "kernel function table unsound"},
        {"-DFUNCTIONS={0x400,0x400,0x600}", "kernel function table unsound"},
        {"-DPATCHES={0x520,0x530},{0x510,0x520}", "kernel patch ranges unsound"},
        {"-DPATCHES={0x6F0,0x704}", "kernel patch ranges unsound"},
        {"-Dpsx_bios_module_init=other_name", "not a BIOS module (exports missing)"},
    };
    for (const auto& [flags, expected] : cases) {
        EXPECT_FALSE(build_stub(flags)) << flags;
        EXPECT_EQ(reason, "freshly built module rejected: " + std::string(expected)) << flags;
        EXPECT_FALSE(fs::exists(cached()));
    }
}

TEST_F(BiosModules, a_damaged_cache_is_built_again) {
    ASSERT_TRUE(start()) << printed;
    const std::string whole = read_file(cached());
    std::string crashing = whole; // a whole library whose code is no code any more
    const size_t code = whole.size() / 4;
    crashing.replace(code, code, std::string(code, '\xCC'));
    const std::string damaged[] = {"",
                                   "no library",
                                   whole.substr(0, 4096),
                                   whole.substr(0, whole.size() - 64),
                                   std::string(whole.size(), 0),
                                   crashing};
    for (const std::string& bytes : damaged) {
        const size_t before = builds();
        write_file(cached(), bytes);
        EXPECT_TRUE(start()) << bytes.size() << printed;
        EXPECT_EQ(builds(), before + 1) << bytes.size();
        EXPECT_THAT(printed, HasSubstr("rejected: module file damaged (rebuilding)"));
        EXPECT_EQ(read_file(cached()).size(), whole.size());
    }
}

TEST_F(BiosModules, only_readable_images_are_identified) {
    u32 crc;
    u64 size;
    const fs::path pipe = root / "pipe.bin";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    write_file(root / "empty.bin", "");
    for (const fs::path& path : {root, pipe, root / "empty.bin", root / "missing.bin"}) {
        EXPECT_FALSE(identify_bios(path, &crc, &size)) << path;
        EXPECT_EQ(size, 0u) << path;
        EXPECT_FALSE(activate_bios({path}));
        EXPECT_FALSE(bios_backend_build_or_load(path, install, true, &reason));
        EXPECT_EQ(reason, "cannot read the BIOS file");
    }
    fs::resize_file(root / "empty.bin", 700 << 20); // a disc image given by mistake
    EXPECT_FALSE(identify_bios(root / "empty.bin", &crc, &size));
    EXPECT_EQ(size, 700u << 20);
}

TEST_F(BiosModules, the_registry_holds_eight) {
    static const BiosImageInfo info{0, 0, 0, 0, 0, 1, 2, 0, "", "USER", 0};
    static GeneratedBiosModule backends[8];
    EXPECT_FALSE(bios_backend_register(nullptr));
    EXPECT_FALSE(bios_backend_register(&backends[0]));
    for (GeneratedBiosModule& backend : backends) backend.info = &info;
    const size_t before = bios_backends().size();
    for (size_t i = 0; i < 8; i++) EXPECT_EQ(bios_backend_register(&backends[i]), i + before < 8);
    EXPECT_TRUE(bios_backend_register(&backends[0]));
    EXPECT_EQ(bios_backends().size(), 8u);
    EXPECT_THAT(bios_accepted_list_text(), HasSubstr("USER (0 KB)"));
    EXPECT_THAT(bios_accepted_list_text(), HasSubstr(", SCPH-5501 (512 KB, built on first use)"));
}

// Each case: files that exist below the root, the request, and what it finds. The program lies in "a/b".
TEST(BiosImages, a_requested_image_is_found_under_its_other_names) {
    const fs::path root = fs::canonical(OUT_FOLDER) / "bios_images";
    const struct {
        const char *exists, *request, *found;
    } cases[] = {
        {"here/bios/scph1001.bin", "bios/SCPH1001.BIN", "here/bios/scph1001.bin"},
        {"here/bios/scph1001.bin", "bios/SCPH-1001.BIN", nullptr},
        {"here/bios/SCPH-1001.rom", "1001.bin", "here/bios/SCPH-1001.rom"},
        {"here/bios/scph1001.txt", "bios/SCPH1001.BIN", nullptr},
        {"here/bios/SCPH1001.BIN/file", "bios/SCPH1001.BIN", "here/bios/SCPH1001.BIN"},
        {"a/bios/OpenBIOS.BIN", "bios/OpenBIOS.BIN", "a/bios/OpenBIOS.BIN"},
        {"a/b/bios/x-openbios.ROM", "bios/OpenBIOS.BIN", "a/b/bios/x-openbios.ROM"},
        {"vantrel-v4/bios/one.bin", "bios/one.bin", "vantrel-v4/bios/one.bin"},
    };
    unsetenv("APPIMAGE");
    for (const auto& [exists, request, found] : cases) {
        fs::current_path("/");
        fs::remove_all(root);
        write_file(root / exists, "x");
        fs::create_directories(root / "here");
        fs::create_directories(root / "a/b");
        fs::current_path(root / "here");
        const fs::path result = locate_bios(request, (root / "a/b/program").c_str());
        EXPECT_EQ(result.lexically_normal(), found ? root / found : fs::path(request))
            << exists << " " << request;
    }
    EXPECT_EQ(locate_bios("", nullptr), "");
    EXPECT_EQ(locate_bios(nullptr, nullptr), "");
    EXPECT_EQ(locate_bios("/nowhere/x.bin", nullptr), "/nowhere/x.bin");
}
