/*
 * Writes the state of the sound side into the diagnostics. sound_diagnostics opens the sections in
 * turn, and the show_ functions fill them with pairs of name and value, mostly from snapshot
 * structs filled just before. The checksum needs a copy of sound RAM instead, and the enhancement
 * reads its status through a reference. The recorded events and the trace come last, fetched by a
 * copy function and written out record by record.
 */
#include "base/diagnostics.h"

#include "base/checksums.h"
#include "sound/audio_stats.h"
#include "sound/spu_shadow.h"
#include "sound/spu_views.h"

static void show_state(Diagnostics& out) {
    SpuStatusSnapshot s;
    spu_status_snapshot(&s);
    out.add("control", Hex{s.control}, "active_voices", Hex{s.active_voices}, "key_ons", s.key_on_count,
            "frames", s.frames_rendered, "nonzero_frames", s.nonzero_frames, "last_peak", s.last_peak,
            "max_peak", s.max_peak);
    out.add("cd_held", s.cd_frames_held, "cd_pushed", s.cd_frames_pushed, "cd_dropped", s.cd_frames_dropped,
            "cd_underruns", s.cd_underruns, "cd_left", s.cd_left, "cd_right", s.cd_right);
    SpuRegisterSnapshot r;
    spu_register_snapshot(&r);
    out.add("main_left", r.main_left, "main_right", r.main_right, "pitch_modulation", Hex{r.pitch_modulation},
            "noise", Hex{r.noise_enable}, "reverb", Hex{r.reverb_enable}, "end_flags", Hex{r.end_flags},
            "reverb_base", Hex{r.reverb_base}, "irq_address", Hex{r.irq_address});
    out.add("last_key_on", Hex{r.last_key_on}, "last_key_off", Hex{r.last_key_off}, "irq_pending",
            r.irq_pending, "reverb_writes", r.reverb_writes, "reverb_address", Hex{r.reverb_address},
            "capture_position", r.capture_position, "noise_level", r.noise_level, "sweeping_left",
            Hex{r.sweeping_left}, "sweeping_right", Hex{r.sweeping_right}, "main_sweeping", r.main_sweeping);
    // The copy's answer, not the vector's size, is the length the checksum covers, so a shorter
    // copy would leave out the zeros behind it.
    std::vector<u8> memory((size_t)spu_ram_size());
    out.add("memory_crc", Hex{crc32(memory.data(), spu_ram_copy(0, memory.data(), (u32)memory.size()))});
}

static void show_voices(Diagnostics& out) {
    // The objects have no name and carry no number. A voice is known by its place in the list, so
    // the loop must not skip the inactive ones.
    for (u32 voice = 0; voice < SPU_VOICES; voice++)
        out.object(nullptr, [&] {
            SpuVoiceSnapshot v;
            spu_voice_snapshot(voice, &v);
            out.add("active", v.active, "left", v.volume_left, "right", v.volume_right, "pitch", v.pitch,
                    "address", Hex{v.current_address}, "repeat", Hex{v.repeat_address}, "envelope",
                    v.envelope, "phase", v.envelope_phase);
            out.add("start", v.start, "repeat_register", v.repeat, "adsr",
                    std::to_array({v.envelope1, v.envelope2}), "block_flags", v.block_flags, "sample_index",
                    v.sample_index, "pitch_counter", v.pitch_counter, "effective_left", v.effective_left,
                    "effective_right", v.effective_right);
        });
}

static void show_output(Diagnostics& out) {
    AudioStatsSnapshot s;
    audio_stats_snapshot(&s);
    // In the order of AudioStage, as the stage number picks the name: AUDIO_STAGE_HOST is 2 and
    // gets "host". A stage added to the enum needs its name at the same place here, or the pointer
    // is null.
    static const char* const stages[AUDIO_STAGES] = {"output", "cd", "host", "voices"};
    for (u32 stage = 0; stage < AUDIO_STAGES; stage++)
        out.object(stages[stage], [&] {
            out.add("rate", audio_stage_rate(stage), "frames", s.totals[stage], "nonzero", s.nonzero[stage],
                    "loud", s.loud[stage], "peak", s.peaks[stage]);
        });
    out.add("pumps", s.pumps, "full_queues", s.full_queues, "underruns", s.underruns, "largest_queue",
            s.largest_queue, "smallest_queue", s.smallest_queue, "discards", s.discards, "pump_events",
            s.pump_events);
}

static void show_enhancement(Diagnostics& out) {
    const SpuShadowStatus& s = spu_shadow_status();
    out.add("enabled", spu_shadow_enabled(), "valid", s.valid, "active", s.active, "gave_way",
            s.degrade_count, "correlation", s.correlation, "ratio", s.ratio, "gain", s.gain, "last_reason",
            s.last_reason);
}

void sound_diagnostics(Diagnostics& out) {
    out.object("state", [&] { show_state(out); });
    out.list("voices", [&] { show_voices(out); });
    out.object("output", [&] { show_output(out); });
    out.object("enhancement", [&] { show_enhancement(out); });
    out.add("events_recorded", audio_event_count());
    // What a and b mean depends on kind. A register write has the address and the half-word; a CD
    // push has the low 32 bits of the cycle and the frames then held in the ring.
    out.newest("events", audio_event_copy, [&](const AudioEventRecord& r) {
        out.add("seq", r.seq, "frame", r.frame, "spu_frames", r.spu_frames, "kind", r.kind, "a", r.a, "b",
                r.b);
    });
    out.add("trace_recorded", spu_trace_count());
    // An interrupt is traced with 0xFF in place of a voice.
    out.newest("trace", spu_trace_copy, [&](const SpuTraceRecord& r) {
        out.add("seq", r.seq, "frame", r.frame, "kind", r.kind, "voice", r.voice, "pitch", r.pitch, "address",
                Hex{r.address}, "volumes", Hex{r.volumes}, "adsr", Hex{r.adsr});
    });
}
