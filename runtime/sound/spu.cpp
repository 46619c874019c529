// Registers, sound RAM and transfers of the sound processor. A written half-word is kept as it is; some
// registers also start voices, move a transfer or acknowledge the interrupt.
#include "sound/spu.h"

#include "base/host_services.h"
#include "board/interrupts.h"
#include "sound/audio_stats.h"
#include "sound/cd_audio_ring.h"
#include "sound/spu_shadow.h"
#include "sound/spu_state.h"
#include "sound/spu_views.h"

#include <cstring>

SpuState spu;
u8 spu_ram[SPU_RAM_BYTES];

void spu_init() {
    spu = {};
    memset(spu_ram, 0, sizeof spu_ram);
    spu_trace_clear();
    spu_output_reset();
    // Keeps taken_at, so that the next CD push still measures its early silence from the last
    // frames made.
    cdrom_audio_ring_clear();
    spu_shadow_reset();
}

// The interrupt on a sound-RAM address

void spu_irq_scan(u32 address, u32 bytes) {
    // The range is compared in units of 8 bytes: 4 bytes at 0x1006 touch units 0x200 and 0x201.
    // The size must be at least 1, as the last byte is address + bytes - 1.
    address &= SPU_RAM_BYTES - 1;
    for (u32 unit = address >> 3; unit <= (address + bytes - 1) >> 3; unit++) {
        // The cast wraps a range that runs past the end of sound RAM: unit 0x10000 counts as unit
        // 0.
        if ((u16)unit != spu.registers[IRQ_UNIT]) continue;
        spu.irq_pending = 1;
        psx_raise_irq(IRQ_SPU, unit * 8);
        spu_trace_voice(SPU_IRQ, 0xFF, unit * 8);
        return;
    }
}

// Transfers

static void advance_transfer(u32 bytes) {
    spu.transfer_address = (spu.transfer_address + bytes) & (SPU_RAM_BYTES - 1);
}

void spu_dma_write(u32 word) {
    spu_irq_check(spu.transfer_address, 4);
    // Half-word writes can leave the address at 0x7FFFE, where a word no longer fits. The word is
    // dropped, and the address still moves on, to 2.
    if (spu.transfer_address + 3 < SPU_RAM_BYTES) memcpy(spu_ram + spu.transfer_address, &word, 4);
    advance_transfer(4);
}

u32 spu_dma_read() {
    u32 word = 0;
    spu_irq_check(spu.transfer_address, 4);
    if (spu.transfer_address + 3 < SPU_RAM_BYTES) memcpy(&word, spu_ram + spu.transfer_address, 4);
    advance_transfer(4);
    return word;
}

static void write_fifo(u16 value) {
    spu_irq_check(spu.transfer_address, 2);
    if (spu.transfer_address + 1 < SPU_RAM_BYTES) ram_half_store(spu.transfer_address, value);
    advance_transfer(2);
}

static void write_transfer_unit(u16 unit) {
    spu.transfer_address = unit * 8u;
    spu_irq_check(spu.transfer_address, 1);
}

// Voices

static void key_on(u32 index) {
    const u16* registers = spu.registers + 8 * index;
    SpuVoice& voice = spu.voices[index];
    voice = {};
    voice.active = 1;
    // Bit 0 of the unit is dropped, which puts the start on a 16-byte block: 0x1235 gives 0x91A0.
    // The registers are read now, so the guest has to write the start before the key-on.
    voice.current_address = (registers[VOICE_START] & 0xFFFEu) * 8;
    voice.repeat_address = (registers[VOICE_REPEAT] & 0xFFFEu) * 8;
    // One past the last sample of an ADPCM block, which has 28, numbered 0 to 27.
    voice.sample_index = 28;
    spu.key_on_count++;
    spu.end_flags &= ~(1u << index);
    spu_trace_voice(SPU_KEY_ON, index, voice.current_address);
}

static void key_off(u32 index) {
    SpuVoice& voice = spu.voices[index];
    if (!voice.active) return;
    spu_trace_voice(SPU_KEY_OFF, index, voice.current_address);
    // The level stays, so that the release falls from where the envelope stood.
    voice.envelope_phase = RELEASE;
    voice.envelope_counter = 0;
}

// The first half-word has voices 0 to 15, the second 16 to 23: 0x0003 in the second applies to
// voices 16 and 17. Clear bits leave their voices alone, and `last` keeps its other half.
static void write_keys(u32 half, u16 bits, u32& last, void (*apply)(u32 voice)) {
    last = half ? (last & 0xFFFF) | (u32)bits << 16 : (last & 0xFFFF0000) | bits;
    for (u32 bit = 0; bit < (half ? 8u : 16u); bit++)
        if (bits >> bit & 1) apply(16 * half + bit);
}

static void write_volume(u16 value, SpuSweep& sweep) {
    // Bit 14 of a fixed volume is its sign: 0x3FFF gives 0x7FFE, and 0x4000 gives -0x8000. With
    // bit 15 set the level stays, and the sweep goes on from there.
    if (!(value & 0x8000)) sweep.level = (i16)(value * 2);
    sweep.counter = 0;
}

static void write_voice(u32 index, u32 which, u16 value) {
    if (which <= VOICE_VOLUME_RIGHT) write_volume(value, spu.sweeps[index][which]);
    if (which == VOICE_REPEAT) spu.voices[index].repeat_address = value * 8u & 0x7FFF0;
}

static void write_control(u16 value) {
    // Writing the enable bit as 0 acknowledges the interrupt. Writing it as 1 tests the current
    // transfer address at once.
    if (value & CONTROL_IRQ) {
        spu_irq_check(spu.transfer_address, 2);
    } else {
        spu.irq_pending = 0;
    }
}

void spu_write(u32 address, u32 value) {
    const u32 place = (address - 0x1F801C00) >> 1;
    if (address < 0x1F801C00 || place >= 256) return;
    const u16 half = (u16)value;
    audio_event_append(AUDIO_EVENT_REGISTER, address, half);
    // Stored before the register acts, because what follows reads it back: spu_irq_scan compares
    // with the new IRQ_UNIT.
    spu.registers[place] = half;
    if (place < 8 * SPU_VOICES) {
        write_voice(place / 8, place % 8, half);
        return;
    }
    switch (place) {
    case MAIN_VOLUME_LEFT:
    case MAIN_VOLUME_RIGHT: write_volume(half, spu.main_sweeps[place - MAIN_VOLUME_LEFT]); break;
    case KEY_ON:
    case KEY_ON + 1: write_keys(place - KEY_ON, half, spu.last_key_on, key_on); break;
    case KEY_OFF:
    case KEY_OFF + 1: write_keys(place - KEY_OFF, half, spu.last_key_off, key_off); break;
    case REVERB_BASE: spu.reverb_address = half * 8u; break;
    case IRQ_UNIT: spu_irq_check(spu.transfer_address, 2); break;
    case TRANSFER_UNIT: write_transfer_unit(half); break;
    case TRANSFER_FIFO: write_fifo(half); break;
    case CONTROL: write_control(half); break;
    }
}

u32 spu_control() { return spu.registers[CONTROL]; }

static u16 read_status() {
    const u32 control = spu.registers[CONTROL];
    // Bits 0 to 5 repeat the control register, bit 6 is the pending interrupt, bit 7 copies
    // control bit 5, and bit 11 is set while the capture is in the second half of its rings.
    return (u16)((control & 0x3F) | (spu.irq_pending ? 0x40 : 0) | (control & 0x20) << 2 |
                 (spu.capture_position & 0x200) << 2);
}

static u16 read_voice(u32 index, u32 which) {
    const u16 value = spu.registers[8 * index + which];
    if (which <= VOICE_VOLUME_RIGHT && (value & 0x8000)) return (u16)spu.sweeps[index][which].level;
    return which == VOICE_LEVEL ? spu.voices[index].envelope : value;
}

static u16 read_register(u32 place) {
    if (place < 8 * SPU_VOICES) return read_voice(place / 8, place % 8);
    const u16 value = spu.registers[place];
    switch (place) {
    case MAIN_VOLUME_LEFT:
    case MAIN_VOLUME_RIGHT:
        return value & 0x8000 ? (u16)spu.main_sweeps[place - MAIN_VOLUME_LEFT].level : value;
    case CURRENT_MAIN_LEFT:
    case CURRENT_MAIN_RIGHT:
        place -= CURRENT_MAIN_LEFT;
        return (u16)effective_volume(spu.registers[MAIN_VOLUME_LEFT + place], spu.main_sweeps[place]);
    case END_FLAGS: return (u16)spu.end_flags;
    case END_FLAGS + 1: return (u16)(spu.end_flags >> 16);
    case STATUS: return read_status();
    default: return value;
    }
}

u32 spu_read(u32 address) {
    const u32 place = (address - 0x1F801C00) >> 1;
    // Behind the 256 registers lie the current volumes of the voices, two half-words each, which
    // spu_write ignores. 0x1F801E16 is place 267, so voice 5, right.
    if (address < 0x1F801C00 || place >= 256 + 2 * SPU_VOICES) return 0;
    if (place < 256) return read_register(place);
    const u32 voice = (place - 256) / 2, side = place % 2;
    return (u16)effective_volume(spu.registers[8 * voice + side], spu.sweeps[voice][side]);
}
