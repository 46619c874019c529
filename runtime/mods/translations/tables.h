// What the translation files say, and what the game showed of texts that they lack. The files in this folder
// share it; whoever reads or changes it holds the mutex.
#pragma once

#include "board/cpu_context.h"

#include <atomic>
#include <filesystem>
#include <map>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

enum class TextEnd { as_it_was, none, nul, ffff }; // nul: one byte 00; ffff: FF FF

struct TranslationEntry {
    std::string text; // UTF-8
    TextEnd end;
    bool one_byte_letters; // in the game's own text
};

struct InPlaceMessage {
    u32 address;
    std::vector<u8> source;
    std::string text;
    TextEnd end;
    bool patched = false;
};

struct GlyphLabel {
    u32 address, width; // in bytes
    std::vector<u8> source;
    std::string text;
    bool patched = false;
};

struct VramPatch {
    int x, y, w, h;
    std::vector<u16> source, replacement; // row by row
    u64 applied = 0;
};

// Two bytes between messages that become the end of the first.
struct MessageSeparator {
    u32 address;
    bool done = false;
};

struct TranslationTables {
    std::unordered_map<u64, TranslationEntry> entries; // by quick_hash of the game's bytes
    bool begins_text[256] = {};                        // whether one of them begins with this byte
    std::vector<InPlaceMessage> messages;
    std::vector<GlyphLabel> labels;
    std::vector<VramPatch> vram_patches;
    std::vector<MessageSeparator> separators;
    u32 files = 0, entry_rows = 0; // of which several may be for one text
};

// A text that a function of the game received.
struct CaptureRecord {
    std::vector<u8> bytes;
    TextEnd end;
    u32 address, function, return_address; // of the last time
    u32 first_frame;
    u64 count;
};

extern std::mutex xlate_mutex;
extern TranslationTables xlate_tables;
extern std::map<u64, CaptureRecord> xlate_captured;
extern std::atomic<bool> xlate_apply, xlate_capture;
extern std::atomic<u64> xlate_calls, xlate_hits;

// Files that can't be read are left out with a line each. A language that is off keeps only the entries.
TranslationTables read_translations(const std::filesystem::path& folder, const std::string& language);
bool is_language_off(const std::string& language);

void xlate_function_entry_hook(CpuContext* ctx, u32 pc);
void xlate_on_vram_upload(int x, int y, int w, int h);
int xlate_apply_vram_patches(int x, int y, int w, int h, bool all); // answers how many
bool is_written_over(u32 address);                                  // what stands there is a translation
void write_over_game_memory();                                      // where the tables' bytes stand
