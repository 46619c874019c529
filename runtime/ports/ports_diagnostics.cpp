/*
 * Writes the report on both controller ports: the pads, the cards and the traffic between them and
 * the machine. ports_diagnostics opens a list or object for each part, and the helper called
 * inside it adds its fields to whatever is open at that moment, so the nesting of the calls is the
 * nesting of the report. Pads and cards are asked for their present state, while the traffic comes
 * from the counters and rings that the port filled as it ran.
 */
#include "base/diagnostics.h"

#include "base/checksums.h"
#include "ports/controller_port.h"
#include "ports/memory_cards.h"
#include "ports/pads.h"
#include "ports/port_diagnostics.h"

#include <cstring>

static void show_pad(Diagnostics& out, u32 port) {
    u8 sticks[4], small, large;
    // Both getters fill their outputs even for an unplugged pad, with the last sticks and with
    // motors at 0, so nothing is shown uninitialised.
    pad_get_sticks(port, sticks);
    pad_get_rumble(port, &small, &large);
    out.add("connected", pad_is_connected(port), "buttons", Hex{pad_get_buttons(port)}, "sticks", sticks,
            "analog", pad_get_analog_mode(port), "light_gun", pad_is_light_gun(port), "rumble_small", small,
            "rumble_large", large);
}

// Each of the card's 15 blocks has a frame in the directory; that of a save's first block names it.
static void show_saves(Diagnostics& out, u32 card) {
    // NAME is an offset into the frame. A name may fill all 20 bytes without a terminator, which
    // is why its length is measured with a limit.
    enum { BLOCKS = 15, FIRST_BLOCK = 0x51, NAME = 10, NAME_BYTES = 20 };
    u8 frame[128];
    // Counting starts at 1 because the saves' directory frames follow frame 0. The first failed
    // read ends the list, so a card that can't be read shows no saves.
    for (u32 block = 1; block <= BLOCKS && !memcard_read_frame(card, block, frame); block++)
        if (frame[0] == FIRST_BLOCK)
            out.add(nullptr,
                    std::string((const char*)frame + NAME, strnlen((const char*)frame + NAME, NAME_BYTES)));
}

static void show_card(Diagnostics& out, u32 card) {
    // These defaults are what the report shows for anything that memcard_info leaves unwritten.
    const char* path = nullptr;
    u16 first_bytes = 0;
    i32 present = 0, unsaved = 0;
    memcard_info(card, &path, &first_bytes, &present, &unsaved);
    // 128 KB is the whole card: 1024 frames of 128 bytes.
    std::vector<u8> content(1024 * 128);
    // The checksum below covers just the bytes copied, not the rest of the buffer.
    const u32 bytes = memcard_copy_out(card, 0, (u32)content.size(), content.data());
    // Only the file's name is shown: "cards/one.mcd" becomes "one.mcd". A path without a slash is
    // shown whole, and a null path stays null.
    const char* const slash = path ? strrchr(path, '/') : nullptr;
    out.add("file", slash ? slash + 1 : path, "present", present, "unsaved", unsaved, "first_bytes",
            Hex{first_bytes}, "crc", Hex{crc32(content.data(), bytes)});
    out.list("saves", [&] { show_saves(out, card); });
}

static void show_traffic(Diagnostics& out) {
    const PortDiagnostics& d = port_diagnostics();
    const SioStatus status = sio_status();
    out.add("stat", Hex{status.stat}, "ctrl", Hex{status.ctrl}, "register_accesses", d.register_accesses,
            "data_writes", d.data_writes, "dropped_bytes", d.dropped_bytes, "queued_bytes", d.queued_bytes,
            "overflowed_bytes", d.overflowed_bytes, "promoted_bytes", d.promoted_bytes, "interrupts",
            d.interrupts, "pad_bytes_in_card_data", d.pad_byte_in_card_data);
    out.add("card_selections", d.card_selections, "card_commands", d.card_commands, "card_reads",
            d.card_reads, "card_reads_completed", d.card_reads_completed, "card_interrupted",
            d.card_interrupted, "card_highest_state", d.card_highest_state);
    // Shared by the four rings, whose records differ in type and number. Sequence numbers keep
    // growing while slots are reused, so the remainder finds the slot: in a ring of 256, record
    // 300 is in slot 44.
    const auto records = [&](const char* name, const auto& ring, const auto& show) {
        out.ring(name, ring.sequence, std::size(ring.records),
                 [&](u64 n) { show(ring.records[n % std::size(ring.records)]); });
    };
    records("exchanges", d.exchanges, [&](const ExchangeRecord& r) {
        out.add("serial", r.serial, "frame", r.frame, "sent", r.sent, "reply", r.reply, "device",
                r.device_after, "card_state", r.card_state_after, "pc", Hex{r.pc});
        out.add("device_before", r.device_before, "card_state_before", r.card_state_before, "ctrl",
                Hex{r.ctrl}, "interrupted_card", r.interrupted_card, "ack_countdown", r.ack_countdown,
                "in_exception", r.runtime_state, "kernel_card_state", r.guest_byte, "channel_states",
                r.channel_states);
    });
    records("acknowledges", d.acknowledges, [&](const AckRecord& r) {
        out.add("serial", r.exchange_serial, "cycle", r.cycle, "i_stat", Hex{r.i_stat_after}, "device",
                r.device, "port", r.port);
        out.add("i_stat_before", Hex{r.i_stat_before}, "ctrl", Hex{r.ctrl}, "card_state", r.card_state,
                "kernel_card_state", r.guest_byte, "answered_by", r.device_tag, "marker", r.marker);
    });
    records("card_trace", d.card_trace, [&](const CardTraceRecord& r) {
        out.add("type", r.type, "value", r.value, "cycle", r.cycle, "card_state", r.card_state, "pc",
                Hex{r.pc});
    });
    // The field shown as "frame" is the card address of the command, not a video frame as in the
    // exchanges above.
    records("card_commands_seen", d.transactions, [&](const CardTransaction& r) {
        out.add("port", r.port, "command", r.command, "frame", r.address, "bytes", r.bytes, "end_state",
                r.end_state, "end_code", r.end_code, "pc", Hex{r.start_pc}, "end_pc", Hex{r.end_pc}, "serial",
                r.serial_at_start);
        // Keeps both copies within the record's arrays, which are equally long.
        const size_t bytes = std::min<size_t>(r.bytes, sizeof r.sent);
        out.add("sent", std::vector(r.sent, r.sent + bytes), "received",
                std::vector(r.received, r.received + bytes));
    });
}

void ports_diagnostics(Diagnostics& out) {
    out.list("pads", [&] {
        // Both ports are listed even when empty, so a place in the list is also the port's number.
        for (u32 port = 0; port < 2; port++) out.object(nullptr, [&] { show_pad(out, port); });
    });
    out.list("cards", [&] {
        for (u32 card = 0; card < 2; card++) out.object(nullptr, [&] { show_card(out, card); });
    });
    out.object("traffic", [&] { show_traffic(out); });
}
