// Looks at what functions of the game receive. A known text is exchanged for its translation, which is put
// into free stack memory; an unknown one may be noted for translators.
#include "base/checksums.h"
#include "base/environment.h"
#include "base/host_services.h"
#include "board/guest_memory.h"
#include "mods/translations/glyphs.h"
#include "mods/translations/tables.h"
#include "processor/recompiled/generated_module.h"

#include <algorithm>
#include <array>

namespace {

enum { A0 = 4, A3 = 7, SP = 29, RA = 31 };
enum : u32 {
    LONGEST_TEXT = 512,
    MOST_CAPTURED = 60000,
    BELOW_STACK = 0x900, // the function's own variables come first
    LOWEST_STACK = 0x80001000,
    CALLS_BETWEEN_PASSES = 512,
};

bool in_ram(u32 address) { return !(address & 0x1F800000); }
u8 ram_at(u32 address) { return in_ram(address) ? guest_ram[address & guest_ram_mask] : 0; }

bool is_lead(u8 byte) { return (byte >= 0x81 && byte <= 0x9F) || (byte >= 0xE0 && byte <= 0xFC); }
bool is_trail(u8 byte) { return (byte >= 0x40 && byte <= 0x7E) || (byte >= 0x80 && byte <= 0xFC); }
bool is_single(u8 byte) { return (byte >= 0x20 && byte <= 0x7E) || (byte >= 0xA1 && byte <= 0xDF); }

struct GameText {
    std::array<u8, LONGEST_TEXT> bytes;
    u32 length = 0;
    TextEnd end = TextEnd::none;
    u32 singles = 0, doubles = 0; // characters of one byte and of two
    u32 script = 0, kana = 0;     // of two bytes: not signs; of the two Japanese alphabets
    bool printable = true;

    bool read(u32 address);

  private:
    void add_double(u8 lead, u8 trail);
};

void GameText::add_double(u8 lead, u8 trail) {
    bytes[length++] = lead;
    bytes[length++] = trail;
    doubles++;
    script += lead <= 0x83 || (lead >= 0x88 && lead <= 0x9F) || (lead >= 0xE0 && lead <= 0xEA);
    kana += lead == 0x83 || (lead == 0x82 && trail > 0x4E);
}

// False: no text, or too long a one.
bool GameText::read(u32 address) {
    while (length < LONGEST_TEXT) {
        const u8 byte = ram_at(address + length), next = ram_at(address + length + 1);
        if (byte == 0) end = TextEnd::nul; // also behind the end of memory
        if (byte == 0xFF && next == 0xFF) end = TextEnd::ffff;
        if (end != TextEnd::none) return doubles >= 2 || doubles + singles >= 3;
        if (is_lead(byte) && is_trail(next)) {
            if (length + 2 > LONGEST_TEXT) return false;
            add_double(byte, next);
            continue;
        }
        bytes[length++] = byte;
        singles += is_single(byte);
        printable &= byte >= 0x20 || byte == 0x0A || byte == 0x10;
    }
    return false;
}

// The translations that were written last. They are no texts of the game, and none may cover one that a
// caller still reads.
struct Copy {
    u32 address, end;
    u32 stack; // of the function that received it
};
std::array<Copy, 32> copies;
u32 copy_count;

bool is_copy(u32 address) {
    return std::any_of(copies.begin(), copies.end(), [&](const Copy& copy) {
        return copy.end && address - copy.address < LONGEST_TEXT + 4;
    });
}

u32 place_copy(const CpuContext* ctx, u32 length) {
    const auto is_read = [&](const Copy& copy) {
        return copy.stack > ctx->gpr[SP] || std::any_of(ctx->gpr + A0, ctx->gpr + A3 + 1, [&](u32 argument) {
                   return argument >= copy.address && argument < copy.end;
               });
    };
    u32 address = (ctx->gpr[SP] & ~7u) - BELOW_STACK;
    for (bool moved = true; moved;) {
        moved = false;
        for (const Copy& copy : copies) {
            if (copy.end <= address || copy.address >= address + length || !is_read(copy)) continue;
            address = (copy.address - length) & ~7u;
            moved = true;
        }
    }
    return address;
}

// Answers the translation's address, or that of the game's own text.
u32 write_copy(const CpuContext* ctx, u32 original, std::vector<u8> bytes, TextEnd end) {
    if (bytes.size() > LONGEST_TEXT || ctx->gpr[SP] < LOWEST_STACK) return original;
    if (end == TextEnd::ffff)
        bytes.insert(bytes.end(), {0xFF, 0xFF});
    else
        bytes.push_back(0);
    const u32 length = (u32)bytes.size(), address = place_copy(ctx, length);
    if (!in_ram(address) || !in_ram(address + length)) return original;
    for (u32 i = 0; i < length; i++) guest_ram[(address + i) & guest_ram_mask] = bytes[i];
    copies[copy_count++ % copies.size()] = {address, address + length, ctx->gpr[SP]};
    xlate_hits.store(xlate_hits.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
    return address;
}

bool option(const char* name) {
    const char* const text = env_text(name);
    return text && *text == '1';
}

u32 exchange(const CpuContext* ctx, u32 address, const GameText& text, u64 hash) {
    static const bool low_byte_first = option("PSX_XLATE_LE"), allow_nul = option("PSX_XLATE_ALLOW_NUL");
    TranslationEntry entry;
    {
        const std::lock_guard lock(xlate_mutex);
        const auto found = xlate_tables.entries.find(hash);
        if (found == xlate_tables.entries.end()) return address;
        entry = found->second;
    }
    if (text.end != TextEnd::ffff && !allow_nul && !text.printable) return address;
    const bool keeps_end = entry.end == TextEnd::nul || entry.end == TextEnd::as_it_was;
    const TextEnd end = keeps_end ? text.end : entry.end;
    const Letters letters = entry.one_byte_letters ? Letters::one_byte
                            : low_byte_first       ? Letters::low_byte_first
                                                   : Letters::high_byte_first;
    return write_copy(ctx, address, xlate_encode(entry.text, letters, end == TextEnd::ffff), end);
}

// Whole texts in Japanese, not their tails and not other data.
bool is_worth_capturing(const GameText& text, u32 address) {
    const u8 before = ram_at(address - 1);
    const bool starts = before == 0 || (before == 0xFF && ram_at(address - 2) == 0xFF);
    return starts && text.length >= 4 && text.kana >= 2 && text.script * 5 >= text.doubles * 4 &&
           text.script * 4 >= text.length;
}

void capture(const CpuContext* ctx, u32 pc, u32 address, const GameText& text, u64 hash) {
    const std::lock_guard lock(xlate_mutex);
    auto record = xlate_captured.find(hash);
    if (record == xlate_captured.end()) {
        if (xlate_captured.size() >= MOST_CAPTURED || is_written_over(address)) return;
        const std::vector<u8> bytes(text.bytes.begin(), text.bytes.begin() + text.length);
        record =
            xlate_captured.emplace(hash, CaptureRecord{bytes, text.end, 0, 0, 0, (u32)frame_number, 0}).first;
    }
    record->second.count++;
    record->second.address = address;
    record->second.function = pc;
    record->second.return_address = ctx->gpr[RA];
}

// Dispatches also lead into the middle of functions that were interrupted, where the registers are in use.
bool is_top_of_function(u32 pc) {
    const GameEntryRecord* const entry = game_entry_find(pc);
    return !entry || !entry->resume_pc;
}

u32 look_at_text(const CpuContext* ctx, u32 pc, u32 address) {
    GameText text;
    if (is_copy(address) || !is_top_of_function(pc) || !text.read(address)) return address;
    const u64 hash = quick_hash(text.bytes.data(), text.length);
    if (xlate_capture && is_worth_capturing(text, address)) capture(ctx, pc, address, text, hash);
    return xlate_apply ? exchange(ctx, address, text, hash) : address;
}

} // namespace

void xlate_function_entry_hook(CpuContext* ctx, u32 pc) {
    const u64 calls = xlate_calls.load(std::memory_order_relaxed);
    xlate_calls.store(calls + 1, std::memory_order_relaxed);
    if (calls % CALLS_BETWEEN_PASSES == 0 && xlate_apply) write_over_game_memory();
    if (pc == ctx->gpr[RA]) return; // a function has returned
    for (u32 reg = A0; reg <= A3; reg++) {
        const u8 first = ram_at(ctx->gpr[reg]);
        const bool may_be_text =
            xlate_capture ? is_lead(first) || is_single(first) : xlate_tables.begins_text[first];
        if (may_be_text) ctx->gpr[reg] = look_at_text(ctx, pc, ctx->gpr[reg]);
    }
}
