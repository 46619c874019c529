// What the parts of the sound processor share among themselves. Nobody else includes this.
#pragma once

#include "base/types.h"
#include "sound/spu.h"

#include <algorithm>
#include <cstddef>

enum { SPU_RAM_BYTES = 0x80000, SPU_VOICES = 24 };

// Half-words of the register window at 0x1F801C00.
enum SpuRegister {
    VOICE_VOLUME_LEFT = 0,
    VOICE_VOLUME_RIGHT = 1,
    VOICE_PITCH = 2,
    VOICE_START = 3,
    VOICE_ENVELOPE_1 = 4,
    VOICE_ENVELOPE_2 = 5,
    VOICE_LEVEL = 6,
    VOICE_REPEAT = 7,
    MAIN_VOLUME_LEFT = 0xC0,
    MAIN_VOLUME_RIGHT = 0xC1,
    REVERB_VOLUME_LEFT = 0xC2,
    REVERB_VOLUME_RIGHT = 0xC3,
    KEY_ON = 0xC4,
    KEY_OFF = 0xC6,
    PITCH_MODULATION = 0xC8,
    NOISE_ENABLE = 0xCA,
    REVERB_ENABLE = 0xCC,
    END_FLAGS = 0xCE,
    REVERB_BASE = 0xD1,
    IRQ_UNIT = 0xD2,
    TRANSFER_UNIT = 0xD3,
    TRANSFER_FIFO = 0xD4,
    CONTROL = 0xD5,
    STATUS = 0xD7,
    CD_VOLUME_LEFT = 0xD8,
    CD_VOLUME_RIGHT = 0xD9,
    CURRENT_MAIN_LEFT = 0xDC,
    CURRENT_MAIN_RIGHT = 0xDD,
    REVERB_REGISTERS = 0xE0,
};

enum SpuControl {
    CONTROL_CD_AUDIO = 1 << 0,
    CONTROL_CD_REVERB = 1 << 2,
    CONTROL_IRQ = 1 << 6,
    CONTROL_REVERB_WRITES = 1 << 7,
    CONTROL_ENABLE = 1 << 15,
};

enum EnvelopePhase { ATTACK, DECAY, SUSTAIN, RELEASE };

struct SpuVoice {
    i32 active;
    u32 current_address, repeat_address; // bytes in sound RAM
    i16 history[3];                      // the last samples of the block before, oldest first
    i16 samples[28];
    i32 sample_index; // 28 = the next block has to be decoded first
    u32 pitch_counter;
    i16 adpcm_s1, adpcm_s2;
    u8 block_flags;
    u16 envelope;
    i32 envelope_counter;
    u8 envelope_phase;
};
static_assert(offsetof(SpuVoice, samples) == offsetof(SpuVoice, history) + 3 * sizeof(i16));

// The four that the voice's output lies among; the newest stands at its index, and what comes behind a block
// isn't known yet.
inline const i16* samples_at_place(const SpuVoice& voice) {
    return (const i16*)((const u8*)&voice + offsetof(SpuVoice, history)) + voice.sample_index;
}

// A volume on its way, while its register has bit 15 set.
struct SpuSweep {
    i16 level;
    i32 counter;
};

struct SpuState {
    u16 registers[256];
    SpuVoice voices[SPU_VOICES];
    SpuSweep sweeps[SPU_VOICES][2];
    u32 transfer_address;
    u32 key_on_count;
    u32 end_flags;
    u32 last_key_on, last_key_off;
    u8 irq_pending;
    u16 noise_level;
    i32 noise_timer;
    u32 reverb_address;
    u8 reverb_phase;
    i32 reverb_input_saved[2];
    i32 reverb_output[2];
    u32 capture_position;
    SpuSweep main_sweeps[2];
};

extern SpuState spu;
extern u8 spu_ram[SPU_RAM_BYTES];

enum SpuTraceKind { SPU_KEY_ON = 1, SPU_KEY_OFF, SPU_END, SPU_LOOP, SPU_IRQ };
void spu_trace_voice(SpuTraceKind kind, u32 voice, u32 address);

// Raises the interrupt when the bytes touch the unit that the game watches, and none is pending.
void spu_irq_scan(u32 address, u32 bytes);
inline void spu_irq_check(u32 address, u32 bytes) {
    if ((spu.registers[CONTROL] & CONTROL_IRQ) && !spu.irq_pending) spu_irq_scan(address, bytes);
}

inline i32 clamp16(i32 value) { return std::clamp(value, -32768, 32767); }

inline i16 ram_half(u32 address) { return (i16)(spu_ram[address] | spu_ram[address + 1] << 8); }
inline void ram_half_store(u32 address, i32 value) {
    spu_ram[address] = (u8)value;
    spu_ram[address + 1] = (u8)(value >> 8);
}

// The volume that a register gives now: the sweep's level, or twice the register.
inline i16 effective_volume(u16 value, const SpuSweep& sweep) {
    return value & 0x8000 ? sweep.level : (i16)(value * 2);
}
void spu_sweep_step(u16 value, SpuSweep& sweep);

// One step of the reverb, at half the output's rate, after a look at its registers.
void spu_reverb_begin();
void spu_reverb_step(i32 in_left, i32 in_right);

// Rates of envelopes and sweeps: the level moves by `step` each time the counter reaches bit 15.
struct SpuRate {
    i32 step, increment;
};
SpuRate spu_rate(i32 rate, i32 base);
SpuRate spu_rising_rate(i32 rate, bool exponential, i32 level);
SpuRate spu_falling_rate(i32 rate, bool exponential, i32 level);
void spu_envelope_step(SpuVoice& voice, u16 envelope1, u16 envelope2);
// What the counter gains each frame until the next step; ENVELOPE_STEP_DUE when that has to be worked out.
enum { ENVELOPE_STEP_DUE = 0x10000 };
i32 spu_envelope_increment(const SpuVoice& voice, u16 envelope1, u16 envelope2);
