#include "states/machine_digest.h"

#include "base/checksums.h"
#include "base/environment.h"
#include "board/clock.h"
#include "board/guest_memory.h"
#include "board/interrupts.h"
#include "bus/dma.h"
#include "bus/frame_clock.h"
#include "bus/root_counters.h"
#include "drive/cdrom.h"
#include "gpu/gpu.h"
#include "gpu/renderer_backend.h"
#include "movie/mdec.h"
#include "ports/controller_port.h"
#include "processor/recompiled/code_guards.h"
#include "sound/spu.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <vector>

namespace {

struct Digest {
    u32 crc = ~0u;
    Digest& add(const void* data, u64 size) {
        crc = crc32_update(crc, (const u8*)data, size);
        return *this;
    }
    template <typename Value> Digest& add(const Value& value) { return add(&value, sizeof value); }
    u32 value() const { return ~crc; }
};

// A device as its save-state block has it; the memory is used again for the next.
template <auto size, auto save> const std::vector<u8>& block() {
    static std::vector<u8> bytes;
    bytes.assign((size_t)size(), 0);
    save(bytes.data());
    return bytes;
}
template <auto size, auto save> Digest device() {
    const std::vector<u8>& bytes = block<size, save>();
    return Digest().add(bytes.data(), bytes.size());
}

u32 clock_digest() {
    return Digest().add(psx_current_cycle()).add(i_stat).add(i_mask).add(get_frame_cycles()).value();
}

u32 timers_digest() {
    u16 count[3], target[3];
    u32 mode[3], toggle_latch[3], prescale[3];
    root_counters_save(count, mode, target, toggle_latch, prescale);
    return Digest().add(count).add(mode).add(target).add(toggle_latch).add(prescale).value();
}

u32 code_pages_digest() {
    Digest digest;
    for (u32 i = 0; i < code_page_words_in_use(); i++) digest.add(code_page_dirty_word(i));
    return digest.value();
}

u32 picture_digest() {
    static u16 pixels[VRAM_WIDTH * VRAM_HEIGHT];
    backend_call<&RendererBackend::download_rect>(0, 0, VRAM_WIDTH, VRAM_HEIGHT, pixels);
    return device<gpu_state_size, gpu_save_state>().add(pixels).value();
}

bool without_sound_memory() {
    static const bool without = [] {
        const char* text = env_text("PSX_RB_SPU_DIG_REGS_ONLY");
        const bool chosen = text && !strcmp(text, "1");
        if (chosen)
            fprintf(
                stderr,
                "vantrel: rb SPU digest REGS-ONLY (PSX_RB_SPU_DIG_REGS_ONLY=1 — skip SPU RAM in spu/aux)\n");
        return chosen;
    }();
    return without;
}

u32 sound_and_movie_digest() {
    Digest sound = device<spu_state_size, spu_save_state>();
    if (!without_sound_memory()) sound.add(spu_ram_data(), (u64)spu_ram_size());
    return Digest().add(sound.value()).add(device<mdec_state_size, mdec_save_state>().value()).value();
}

void digest_port(u32* parts) {
    const std::vector<u8>& bytes = block<sio_state_size, sio_save_state>();
    u32 ends[5], start = 0;
    sio_state_group_offsets(ends);
    for (u32 i = 0; i < 5; start = ends[i++])
        parts[i] = Digest().add(bytes.data() + start, ends[i] - start).value();
}

} // namespace

// Without resume_pc, in which compiled code and its callers leave notes for each other.
static u32 processor_digest(const CpuContext& cpu) {
    const u32 system[] = {cpu.hi, cpu.lo, cpu.cop0[COP0_SR], cpu.cop0[COP0_CAUSE], cpu.cop0[COP0_EPC]};
    return Digest().add(cpu.gpr).add(system).add(cpu.gte_data).add(cpu.gte_ctrl).value();
}

MachineDigest digest_machine(const CpuContext& cpu) {
    MachineDigest digest{};
    u32* parts = digest.parts;
    parts[DIGEST_CPU] = processor_digest(cpu);
    parts[DIGEST_CLOCK] = clock_digest();
    parts[DIGEST_TIMERS] = timers_digest();
    parts[DIGEST_RAM] = Digest().add(guest_ram, guest_ram_size).value();
    parts[DIGEST_CODE_PAGES] = code_pages_digest();
    parts[DIGEST_CORE] = Digest().add(parts, DIGEST_CORE * sizeof *parts).value();
    parts[DIGEST_PICTURE] = picture_digest();
    parts[DIGEST_SOUND_AND_MOVIE] = sound_and_movie_digest();
    parts[DIGEST_DRIVE] = device<cdrom_state_size, cdrom_save_state>().value();
    parts[DIGEST_SCRATCHPAD] = Digest().add(scratchpad, SCRATCHPAD_BYTES).value();
    parts[DIGEST_DMA] = device<dma_state_size, dma_save_state>().value();
    digest_port(parts + DIGEST_PORT_REGISTERS);
    return digest;
}

u32 digest_differences(const MachineDigest& a, const MachineDigest& b, char (&names)[DIGEST_TEXT]) {
    static const char* const part_names[DIGEST_PARTS] = {"cpu",  "clk",  "tim",  "ram",  "dirty", nullptr,
                                                         "av",   "aux",  "cd",   "spad", "dma",   "sioR",
                                                         "sioP", "sioM", "sioT", nullptr};
    u32 count = 0;
    size_t length = 0;
    names[0] = 0;
    for (u32 part = 0; part < DIGEST_PARTS; part++) {
        if (!part_names[part] || a.parts[part] == b.parts[part]) continue;
        length += (size_t)snprintf(names + length, DIGEST_TEXT - length, "%s%s", count++ ? "," : "",
                                   part_names[part]);
    }
    return count;
}
