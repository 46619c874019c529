/*
 * Collects all sound of a run in memory and writes it as one WAV file at the end. sound_start
 * registers make_frames as the sample callback, which renders as many frames as are due and
 * appends them to heard. write_sound then puts a header in front of them.
 */
#include "sound.h"

#include "bus/frame_clock.h"
#include "sound/spu.h"

#include <algorithm>
#include <fstream>
#include <vector>

namespace {

constexpr u32 FRAMES_PER_CALL = 2048, RATE = 44100;

std::vector<SpuFrame> heard;

void make_frames() {
    // Works in pieces that fit the buffer on the stack: 5000 due frames are made as 2048, 2048 and
    // 904.
    for (u64 due = spu_samples_due(); due;) {
        SpuFrame frames[FRAMES_PER_CALL];
        const u32 count = (u32)std::min<u64>(due, FRAMES_PER_CALL);
        spu_render(frames, count);
        heard.insert(heard.end(), frames, frames + count);
        due -= count;
    }
}

// Written to the file byte for byte, so the fields must lie without padding, which the assertion
// on 44 bytes checks.
struct WavHeader {
    char riff[4] = {'R', 'I', 'F', 'F'};
    u32 file_bytes;
    char wave[8] = {'W', 'A', 'V', 'E', 'f', 'm', 't', ' '};
    u32 format_bytes = 16;
    u16 pcm = 1, channels = 2;
    u32 rate = RATE, bytes_per_second = RATE * sizeof(SpuFrame);
    u16 frame_bytes = sizeof(SpuFrame), bits = 16;
    char data[4] = {'d', 'a', 't', 'a'};
    u32 data_bytes;
};
static_assert(sizeof(WavHeader) == 44);

} // namespace

void sound_start() { set_spu_sample_callback(make_frames); }

void write_sound(const std::string& folder) {
    // This also holds for an empty list, so a run without frames leaves no file either.
    if (std::all_of(heard.begin(), heard.end(), [](SpuFrame f) { return !f.left && !f.right; })) return;
    WavHeader header;
    header.data_bytes = (u32)(heard.size() * sizeof(SpuFrame));
    // RIFF doesn't count its first 8 bytes: one frame of 4 bytes gives 40.
    header.file_bytes = header.data_bytes + sizeof(header) - 8;
    std::ofstream file(folder + "/sound.wav", std::ios::binary);
    file.write((const char*)&header, sizeof(header));
    file.write((const char*)heard.data(), header.data_bytes);
}
