#include "reports/memory_samples.h"

#include "base/host_services.h"

#include <gmock/gmock.h>

#include <cstring>
#include <string>
#include <vector>

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

static std::string report(int size = 24576) {
    std::string text(size, '#');
    const int length = mem_samples_json(text.data(), size);
    EXPECT_EQ(strlen(text.c_str()), (size_t)length);
    text.resize(length);
    return text;
}

static void run_frames(int count) {
    while (count-- > 0) {
        frame_number++;
        memory_sample_tick();
    }
}

TEST(MemorySamples, ShowsTheNewestSamplesOldestFirst) {
    EXPECT_EQ(report(), R"({"now":{"f":0,"kb":0},"max_kb":0,"stride":128,"count":0,"samples":[]})");
    run_frames(128 * 514 + 5);
    const std::string text = report();
    EXPECT_THAT(text, StartsWith(R"({"now":{"f":65792,"kb":)"));
    EXPECT_THAT(text, HasSubstr(R"("count":512,"samples":[{"f":384,)"));
    EXPECT_THAT(text, EndsWith("}]}"));
    const std::string short_text = report(256);
    EXPECT_THAT(short_text, HasSubstr(R"([{"f":384,)"));
    EXPECT_THAT(short_text, EndsWith("}]}"));
}

TEST(MemorySamples, MemoryInUseIsMeasured) {
    const auto kilobytes = [] { return std::stoi(report().substr(strlen(R"({"now":{"f":128,"kb":)"))); };
    run_frames(128);
    const int before = kilobytes();
    std::vector<char> block(64 << 20, 1);
    run_frames(128);
    EXPECT_NEAR(kilobytes() - before, (int)(block.size() / 1024), 16384);
}
