// The samples stand in a ring that is also read by crash handlers, so nothing here locks or allocates.
#include "reports/memory_samples.h"

#include "base/host_services.h"
#include "base/trace_ring.h"
#include "board/report_text.h"

#include <algorithm>
#include <cstdlib>
#include <fcntl.h>
#include <unistd.h>

enum : u32 { FRAMES_PER_SAMPLE = 128 };

struct MemorySample {
    u32 frame;
    u32 kilobytes;
};
static TraceRing<MemorySample, 512> memory_sample_ring;
static u32 most_kilobytes;

// What the process holds in physical memory: the second number of /proc/self/statm, in pages.
static u32 resident_kilobytes() {
    char text[128] = {};
    const int file = open("/proc/self/statm", O_RDONLY | O_CLOEXEC);
    if (file < 0) return 0;
    // One byte less than the array, so that a zero is left to end the text for strtoull().
    const ssize_t length = read(file, text, sizeof text - 1);
    close(file);
    if (length <= 0) return 0;
    char* after_total;
    // Parsed just for its end: the second number starts at after_total. With pages of 4096 bytes,
    // 5000 pages become 20000 kilobytes.
    strtoull(text, &after_total, 10);
    return (u32)(strtoull(after_total, nullptr, 10) * (u64)sysconf(_SC_PAGESIZE) / 1024);
}

void memory_sample_tick() {
    if (frame_number % FRAMES_PER_SAMPLE) return;
    const MemorySample sample = {(u32)frame_number, resident_kilobytes()};
    memory_sample_ring.next() = sample;
    // Kept apart from the ring, which forgets: 512 samples at 128 frames each reach back 65536
    // frames.
    most_kilobytes = std::max(most_kilobytes, sample.kilobytes);
}

int mem_samples_json(char* buffer, int size) {
    const u32 held = memory_sample_ring.held();
    const MemorySample now = held ? memory_sample_ring.newest() : MemorySample{};
    ReportText json = {buffer, size};
    json.add("{\"now\":{\"f\":%u,\"kb\":%u},\"max_kb\":%u,\"stride\":%u,\"count\":%u,\"samples\":[",
             now.frame, now.kilobytes, most_kilobytes, FRAMES_PER_SAMPLE, held);
    // Age held - 1 is the oldest sample and 0 the newest. A sample takes at most 33 characters
    // with its comma, so 48 leave room for the closing "]}" too; when less is free, the list ends
    // early.
    for (u32 age = held; age-- > 0 && json.room(48);) {
        const MemorySample& sample = memory_sample_ring.newest(age);
        json.add("%s{\"f\":%u,\"kb\":%u}", age + 1 == held ? "" : ",", sample.frame, sample.kilobytes);
    }
    json.add("]}");
    return json.length;
}
