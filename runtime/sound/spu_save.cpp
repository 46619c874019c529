// The sound processor's block of a save state; sound RAM is stored beside it.
#include "base/state_fields.h"
#include "sound/spu_state.h"

#define VOICE(...) STATE_FIELD(SpuVoice, __VA_ARGS__)
#define SPU(...) STATE_FIELD(SpuState, __VA_ARGS__)
#define ADDRESS 0, SPU_RAM_BYTES - 1

static constexpr StateField registers[] = {SPU(registers)};
static constexpr StateField voice[] = {VOICE(active),
                                       VOICE(current_address, ADDRESS),
                                       VOICE(repeat_address, ADDRESS),
                                       VOICE(samples),
                                       VOICE(history),
                                       VOICE(sample_index, 0, 28),
                                       VOICE(pitch_counter),
                                       VOICE(adpcm_s1),
                                       VOICE(adpcm_s2),
                                       VOICE(block_flags),
                                       VOICE(envelope, 0, 0x7FFF),
                                       VOICE(envelope_counter, 0, 0x7FFF),
                                       VOICE(envelope_phase, ATTACK, RELEASE)};
static constexpr StateField sweep[] = {STATE_FIELD(SpuSweep, level),
                                       STATE_FIELD(SpuSweep, counter, 0, 0x7FFF)};
static constexpr StateField globals[] = {SPU(transfer_address, ADDRESS),
                                         SPU(key_on_count),
                                         SPU(end_flags),
                                         SPU(last_key_on),
                                         SPU(last_key_off),
                                         SPU(irq_pending),
                                         SPU(noise_level),
                                         SPU(noise_timer, -0x20000, 0x20000),
                                         SPU(reverb_address, ADDRESS),
                                         SPU(reverb_phase),
                                         SPU(reverb_input_saved),
                                         SPU(reverb_output),
                                         SPU(capture_position, 0, 0x3FE)};

enum { BLOCK_BYTES = 3120 };

// Visits the block's parts in order.
template <typename State, typename Step> static int each_part(State& state, Step step) {
    if (!step(&state, registers)) return 0;
    for (int i = 0; i < SPU_VOICES; i++)
        if (!step(&state.voices[i], voice) || !step(&state.sweeps[i][0], sweep) ||
            !step(&state.sweeps[i][1], sweep))
            return 0;
    return step(&state, globals) && step(&state.main_sweeps[0], sweep) && step(&state.main_sweeps[1], sweep);
}

u32 spu_state_size() { return BLOCK_BYTES; }

void spu_save_state(u8* buffer) {
    if (!buffer) return;
    ByteWriter writer{buffer, buffer + BLOCK_BYTES, 0};
    each_part(spu, [&](const void* record, StateFields fields) {
        return state_fields_put(&writer, record, fields);
    });
}

i32 spu_load_state(const u8* buffer, i32 length) {
    if (!buffer || length != BLOCK_BYTES) return 0;
    static SpuState loaded;
    loaded = {};
    ByteWriter reader{(u8*)buffer, (u8*)buffer + length, 0};
    const int read = each_part(
        loaded, [&](void* record, StateFields fields) { return state_fields_get(&reader, record, fields); });
    if (read) spu = loaded;
    return read;
}
