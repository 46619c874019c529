// Reports are formatted without the C library, which is the judge here.
#include "board/report_text.h"

#include "base/host_services.h"

#include "support/temp_folder.h"

#include <gtest/gtest.h>

#include <sys/resource.h>

#include <climits>
#include <csignal>
#include <cstdio>
#include <cstring>

template <typename... Values> static void expect_as_printf(const char* format, Values... values) {
    for (int size : {200, 12, 1}) {
        char expected[200], written[200];
        snprintf(expected, (size_t)size, format, values...);
        ReportText text = {written, size};
        text.add(format, values...);
        EXPECT_STREQ(written, expected) << format;
        EXPECT_EQ(text.length, (int)strlen(expected));
    }
}

#pragma GCC diagnostic ignored "-Wformat-security"
TEST(ReportText, WritesNumbersAndWordsAsPrintfDoes) {
    expect_as_printf("plain");
    expect_as_printf("%s: %c%% \"%s\"", "word", 'x', "");
    expect_as_printf("%d %d %d", INT_MIN, 0, INT_MAX);
    expect_as_printf("%u %x %X %08X %02x %05X", UINT_MAX, 0xabcu, 0xABCu, 0x12u, 5u, 0x123456u);
    expect_as_printf("%llu %lld %llX", ULLONG_MAX, LLONG_MIN, 0x123456789ABCull);
    expect_as_printf("%04d-%02u %3d", 7, 8u, 9);
}

// As on a full disk.
TEST(ReportText, AFileThatFindsNoRoomLeavesTheOldOne) {
    const TempFolder folder;
    const std::string path = folder.write("report", "the last one").string();
    static char buffer[20000];
    ReportText text = {buffer, sizeof buffer};
    for (int i = 0; i < 2000; i++) text.add("%s", "too long ");
    signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit small = {4096, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    EXPECT_FALSE(text.write_file(path.c_str()));
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_EQ(folder.read("report"), "the last one");
    EXPECT_TRUE(text.write_file(path.c_str()));
    EXPECT_EQ(folder.read("report"), buffer);
}

// Whoever may write to the folder that a program runs in could have laid it there.
TEST(ReportText, AFileIsNotWrittenThroughALink) {
    const TempFolder folder;
    const std::filesystem::path other = folder.write("other", "of the player's"),
                                report = folder.path / "report";
    char buffer[] = "a report";
    const ReportText text = {buffer, sizeof buffer, sizeof buffer - 1};
    for (const char* name : {"report", "report.new"})
        std::filesystem::create_symlink(other, folder.path / name);
    EXPECT_TRUE(text.write_file(report.c_str()));
    EXPECT_EQ(folder.read("report"), buffer);
    EXPECT_FALSE(std::filesystem::is_symlink(report));
    EXPECT_EQ(folder.read("other"), "of the player's");
}

TEST(Messages, LongLinesBreakAtSpacesAndPathsAtSlashes) {
    EXPECT_EQ(wrap_lines("one two three four", 9), "one two \nthree \nfour");
    EXPECT_EQ(wrap_lines("/home/player/saves/card", 13), "/home/player/\nsaves/card");
    EXPECT_EQ(wrap_lines("äöü äöü\nabcdefgh", 4), "äöü \näöü\nabcd\nefgh");
    EXPECT_EQ(wrap_lines("short\n\nlines", 9), "short\n\nlines");
}
