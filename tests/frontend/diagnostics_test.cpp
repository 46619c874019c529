// What the diagnostics say is what the run did.
#include "base/host_services.h"
#include "bus/cycle_clock.h"
#include "frontend/frames/frame_stats.h"
#include "frontend/frames/performance_report.h"
#include "frontend/frames/post_load_probe.h"
#include "frontend/input/start_probes.h"
#include "frontend/start/netplay.h"
#include "gpu/gpu.h"
#include "overlays/capture.h"
#include "processor/interpreter.h"
#include "processor/interrupt_poll.h"
#include "support/json.h"
#include "support/temp_folder.h"

#include <gmock/gmock.h>

#include <cstring>

using testing::HasSubstr;
using testing::internal::CaptureStderr;
using testing::internal::CaptureStdout;
using testing::internal::GetCapturedStderr;
using testing::internal::GetCapturedStdout;

static int count(const std::string& text, const std::string& piece) {
    int found = 0;
    for (size_t at = 0; (at = text.find(piece, at)) != std::string::npos; at += piece.size()) found++;
    return found;
}

TEST(FrameStats, TextsParseAtEverySize) {
    for (int frame = 0; frame < 5000; frame++) {
        if (frame == 4990) frame_stats_pause(); // a menu's time is no frame's
        frame_stats_begin();
        frame_stats_mark(FRAME_PACED);
        if (frame % 2) frame_stats_mark(FRAME_SWAP_BEGIN), frame_stats_mark(FRAME_SWAP_END);
    }
    const TempFolder folder;
    const auto texts = [&](int (*write)(char*, int, int), int wanted, int largest) {
        std::string lines;
        for (int size = 128; size <= largest; size++) {
            const std::unique_ptr<char[]> buffer(new char[(size_t)size]); // its end is watched
            const int length = write(buffer.get(), size, wanted);
            lines += std::string(buffer.get(), (size_t)length) + "\n";
        }
        return folder.write("texts", lines);
    };
    EXPECT_TRUE(json_lines_hold(
        texts(frame_stats_summary_json, 20, 800),
        "d.items() <= last.items() and last['frames'] == 5000 and last['frame_period']['n'] == 19 and last['swap_block']['n'] == 10 and last['swap_block']['min_us'] <= last['swap_block']['p50_us'] <= last['swap_block']['p95_us'] <= last['swap_block']['max_us']"));
    EXPECT_TRUE(json_lines_hold(
        texts(frame_stats_recent_json, 10, 1500),
        "d == last[:len(d)] and len(last) == 10 and last[0]['f'] == 4990 and last[0]['input'] == 0 and last[0]['swap_end'] == -1 < last[1]['swap_end']"));
}

static std::string run_frames(u64 first, u64 last) {
    CaptureStdout();
    for (frame_number = first; frame_number <= last; frame_number++) {
        performance_frame_begin();
        interp_instruction_count += 100;
        performance_frame_end();
    }
    return GetCapturedStdout();
}

TEST(PerformanceReport, BenchmarkLineAtItsFrame) {
    setenv("PSX_RUNTIME_PERF_DIAG", "1", 1);
    setenv("PSX_RUNTIME_PERF_DIAG_MS", "5s", 1);
    setenv("PSX_BENCH_WINDOW", "100:200", 1);
    CaptureStderr();
    EXPECT_EQ(run_frames(1, 199),
              "vantrel: runtime perf diagnostics enabled: interval=5000 ms, bench=100:200\n");
    EXPECT_EQ(GetCapturedStderr(), "vantrel: ignoring invalid PSX_RUNTIME_PERF_DIAG_MS='5s'\n");
    overlay_capture_stats.triggers += 5;
    overlay_capture_stats.compilations += 2;
    const std::string line = run_frames(200, 300);
    EXPECT_THAT(line, HasSubstr("[BENCH] window=100:200 frames=100 wall_ms="));
    EXPECT_THAT(line, HasSubstr(" dirty_insns=+10000 "));
    EXPECT_THAT(line, HasSubstr(" capture_triggers=+2 "));
    EXPECT_EQ(count(line, "\n"), 1);
}

TEST(PerformanceReport, WindowsThatAreNone) {
    setenv("PSX_RUNTIME_PERF_DIAG", "1", 1);
    setenv("PSX_BENCH_WINDOW", "0:200", 1);
    CaptureStderr();
    EXPECT_EQ(run_frames(1, 300), "vantrel: runtime perf diagnostics enabled: interval=5000 ms\n");
    EXPECT_THAT(GetCapturedStderr(), HasSubstr("ignoring invalid PSX_BENCH_WINDOW='0:200'"));
}

TEST(PostLoadProbe, ThreeHundredFrames) {
    CaptureStderr();
    post_load_probe(false, true);
    EXPECT_EQ(GetCapturedStderr(), "");
    setenv("PSX_POST_LOAD_PROBE", "1", 1);
    CaptureStderr();
    post_load_probe_arm();
    dispatch_depth = 3;
    for (int frame = 1; frame <= 310; frame++) {
        if (frame < 100 || frame >= 110) gpu_write_gp0(0); // ten frames without a word
        psx_advance_cycles(20000);                         // beyond any event that the clock looks for
        irq_poll_counters.delivered += 7;
        irq_poll_counters.vblanks++;
        post_load_probe(false, true);
    }
    dispatch_depth = 0;
    const std::string text = GetCapturedStderr();
    // 32 at the beginning, every 15th, ten while it stalled (one of them a 15th).
    EXPECT_EQ(count(text, " live=0x") - count(text, "STALL_END"), 32 + 18 + 9);
    EXPECT_EQ(count(text, " adv(n=1 sum=20000 max=20000 "), 32 + 18 + 9);
    EXPECT_EQ(count(text, " vb(r=0 d=1 a=0) "), 32 + 18 + 9);
    EXPECT_EQ(count(text, " disp=3"), 32 + 18 + 9 + 1);
    EXPECT_THAT(text, HasSubstr("STALL_END at #110 after 10 vblanks"));
    EXPECT_EQ(count(text, "DONE: n=300 "), 1);
    EXPECT_THAT(text, HasSubstr(" gp0_tot=290\n"));
}

TEST(StartProbes, FollowTheButton) {
    setenv("PSX_START_CONSUMER", "1", 1);
    setenv("PSX_START_BISECT", "1x", 1);
    CaptureStderr();
    for (const u16 buttons : {0xFFFF, 0xFFF7, 0xFFF7, 0xFFFF}) {
        frame_number++;
        start_consumer_log(0, buttons);
        start_consumer_log(0, buttons);
        start_consumer_log(3, buttons);
        start_bisect_log(true, true, true);
    }
    const std::string text = GetCapturedStderr();
    std::string edges;
    for (size_t at = 0; (at = text.find("edge=", at)) != std::string::npos;) {
        at += strlen("edge=");
        edges += text.substr(at, text.find(' ', at) - at);
    }
    EXPECT_EQ(edges, "-↓-↑");
    EXPECT_THAT(text, testing::Not(HasSubstr("bisect")));
}

TEST(Netplay, SaysWhyItCantStart) {
    const std::string ports = "Netplay could not open UDP port 9000 on 0.0.0.0 ",
                      again = " Choose another port and start again.";
    const struct {
        i32 code, stage, error;
        const char *system, *bind;
        std::string sentence;
    } cases[] = {
        {-3, 1, 13, "", ":9000",
         ports + "(system error 13). The operating system does not allow this port." + again},
        {-3, 1, 98, "", ":9000",
         ports + "(system error 98). Another program or the operating system holds that port." + again},
        {-3, 1, 10049, "", "10.0.0.1:9000",
         "Netplay could not listen on 10.0.0.1 (system error 10049). That address is not one of this computer's addresses. Check the listen address and start again."},
        {-3, 1, 5, "no luck", ":9000", ports + "(system error 5: no luck)."},
        {-3, 1, 5, "line\nbreak", "9000", "Netplay could not open UDP port  on  (system error 5)."},
        {-3, 2, 0, "", "somewhere",
         "Netplay could not start: \"somewhere\" is not an address and a port to listen on."},
        {-3, 3, 24, "", "", "Netplay could not open a network socket (system error 24)."},
        {-3, 4, 0, "", "",
         "Netplay could not start: the other player's address \"friend:1\" could not be used."},
        {-3, 9, 0, "", ":9000", "Netplay could not start its connection on :9000."},
        {-4, 0, 0, "", "", "Netplay could not start the online connection."},
        {-7, 0, 0, "", "", "Netplay could not start (code -7)."},
    };
    for (const auto& [code, stage, error, system, bind, sentence] : cases)
        EXPECT_EQ(netplay_failure_text({code, true, stage, error, system}, bind, "friend:1"), sentence);
    EXPECT_THAT(netplay_failure_text({-3, false}, "", ""), HasSubstr("built without the netplay library"));
    EXPECT_THAT(netplay_end_reason_text("netplay_link_stall"), HasSubstr("could not connect"));
    EXPECT_EQ(netplay_end_reason_text("rain"), nullptr);
}
