/*
 * Packs interleaved stereo samples into sectors of 4-bit sound, group by group and unit by unit.
 * Each unit is tried with 52 pairs of filter and step size, and the least squared error wins.
 * Position and both sides' histories run on between calls, so sectors belong in the order they
 * were made.
 */
#include "xa_sound.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

enum { STREAM_BYTES = 2336, SUBHEADER_BYTES = 8, GROUPS = 18, GROUP_BYTES = 128, UNIT_SAMPLES = 28 };

// How much of the last two samples each rule expects again, in 64ths.
static const i32 from_last[4] = {0, 60, 115, 98}, from_before[4] = {0, 0, -52, -55};

// A unit's samples are spread: one half-byte of every fourth byte.
void XaSound::pack_unit(u8* group, u32 unit, const i16* wave, History& history) {
    u64 least = ~0ull;
    History best;
    u8 nibbles[UNIT_SAMPLES], rule = 0;
    for (u32 filter = 0; filter < 4; filter++)
        for (u32 shift = 0; shift < 13; shift++) {
            History now = history;
            u8 attempt[UNIT_SAMPLES];
            u64 error = 0;
            const i32 step = 1 << (12 - shift);
            for (u32 i = 0; i < UNIT_SAMPLES; i++) {
                const i32 guess = (now.last * from_last[filter] + now.before * from_before[filter] + 32) >> 6;
                // Half a step with the difference's sign makes the truncating division round to
                // nearest: -3000 at step 4096 gives -5048 / 4096 = -1.
                const i32 nibble =
                    std::clamp((wave[i] - guess + (guess <= wave[i] ? step / 2 : -step / 2)) / step, -8, 7);
                // Follows the decoded value, not the wave, so rounding errors don't pile up in
                // later guesses.
                now = {std::clamp(guess + nibble * step, -32768, 32767), now.last};
                error += (u64)(i64)(now.last - wave[i]) * (u64)(i64)(now.last - wave[i]);
                attempt[i] = nibble & 15;
            }
            if (error >= least) continue;
            least = error;
            best = now;
            rule = (u8)(filter << 4 | shift);
            memcpy(nibbles, attempt, sizeof nibbles);
        }
    history = best;
    group[unit < 4 ? unit : 4 + unit] = group[unit < 4 ? 4 + unit : 8 + unit] = rule;
    // Two units share each byte, so the group must come in zeroed; unit 5 fills the high halves of
    // bytes 18, 22 and so on.
    for (u32 i = 0; i < UNIT_SAMPLES; i++) group[16 + 4 * i + unit / 2] |= nibbles[i] << 4 * (unit & 1);
}

// Four units of each side, by turns.
void XaSound::pack_group(u8* group) {
    for (u32 unit = 0; unit < 8; unit++) {
        i16 wave[UNIT_SAMPLES];
        for (size_t i = 0; i < UNIT_SAMPLES; i++) {
            // Position counts stereo pairs: unit 5 starts 56 pairs on, at the right side.
            const size_t at = 2 * (position + unit / 2 * UNIT_SAMPLES + i) + unit % 2;
            wave[i] = at < samples.size() ? samples[at] : (i16)0;
        }
        pack_unit(group, unit, wave, histories[unit % 2]);
    }
    position += 4 * UNIT_SAMPLES;
}

std::vector<u8> XaSound::next_sector() {
    // Starts zeroed; the groups end at byte 2312, leaving 24 zero bytes.
    std::vector<u8> sector(STREAM_BYTES);
    const u8 subheader[4] = {1, 1, 0x64, 0x01}; // file, channel; real-time sound in form 2; stereo, 37,800 Hz
    memcpy(&sector[0], subheader, 4);
    memcpy(&sector[4], subheader, 4);
    for (u32 group = 0; group < GROUPS; group++) pack_group(&sector[SUBHEADER_BYTES + group * GROUP_BYTES]);
    return sector;
}
