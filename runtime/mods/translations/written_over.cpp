// Texts and pictures that the game reads from places of its own: wherever the bytes stand that a translation
// is for, it is written over them. The game may load them again at any time.
#include "board/guest_address.h"
#include "gpu/renderer_backend.h"
#include "mods/translations/glyphs.h"
#include "mods/translations/tables.h"
#include "processor/recompiled/code_guards.h"

#include <algorithm>
#include <cstring>

// Puts translated texts into the game's RAM and translated pictures into VRAM, but just where the
// original bytes or pixels stand at that moment. For texts, write_over_game_memory goes through
// the rows, PlacedText encodes and fits each translation, and write() stores it. A row that has
// been written no longer matches its source, so repeated passes leave it alone until the game
// loads the original again. Pictures follow the same rule, after an upload or on a translator's
// request. The marks left in the rows are what is_written_over and the statistics go by.
static void append(std::vector<u8>& bytes, const std::vector<u8>& more) {
    bytes.insert(bytes.end(), more.begin(), more.end());
}

static const std::vector<u8> wide_blank = {0x40, 0x81}, end_of_text = {0xFF, 0xFF};

// A translation in the letters of the bytes that it takes the place of.
struct PlacedText {
    // Must stay declared before bytes: members are initialised in this order, and encoding the
    // text reads it.
    bool one_byte;
    std::vector<u8> bytes;

    PlacedText(const std::string& text, const std::vector<u8>& source)
        : one_byte(has_one_byte_letters(source)),
          bytes(xlate_encode(text, one_byte ? Letters::one_byte : Letters::low_byte_first, true)) {}
    // Cut or filled with blanks, as far as whole letters go.
    void fit(size_t room) {
        // Two-byte letters use an even number of bytes: a room of 7 gives 6, and the seventh byte
        // is not written.
        const size_t wanted = one_byte ? room : room & ~1ull;
        while (bytes.size() < wanted) append(bytes, one_byte ? std::vector<u8>{' '} : wide_blank);
        bytes.resize(wanted);
    }
};

// Null unless all of it lies in main RAM.
static u8* game_memory(u32 address, size_t length) {
    const u32 at = physical_address(address);
    // The length is compared first so that the subtraction after it cannot wrap. The mask turns
    // away addresses such as 0x1F800010, which are not main RAM, while 0x80010000 passes.
    return !(address & 0x1F800000) && length <= guest_ram_size && at <= guest_ram_size - length
               ? guest_ram + at
               : nullptr;
}

static bool holds(u32 address, const std::vector<u8>& bytes) {
    const u8* const memory = game_memory(address, bytes.size());
    return memory && !memcmp(memory, bytes.data(), bytes.size());
}

// The executable's text is still the game's, not a program of its own.
static void write(u32 address, const std::vector<u8>& bytes) {
    u8* const memory = game_memory(address, bytes.size());
    if (!memory) return;
    memcpy(memory, bytes.data(), bytes.size());
    text_image_refresh(physical_address(address), bytes.data(), (u32)bytes.size());
}

static void write_label(GlyphLabel& label) {
    // The width can exceed the source, so it is checked by itself; otherwise write() could drop
    // the line while the label is still marked as patched.
    if (!game_memory(label.address, label.width) || !holds(label.address, label.source)) return;
    std::string line = label.text;
    // A label is one line, so line breaks and other control characters become blanks. Where char
    // is signed, the bytes of multi-byte letters are negative and are kept by the first test.
    for (char& letter : line)
        if (letter >= 0 && letter < ' ') letter = ' ';
    PlacedText text(line, label.source);
    text.fit(label.width);
    write(label.address, text.bytes);
    label.patched = true;
}

static void write_message(InPlaceMessage& message) {
    if (!holds(message.address, message.source)) return;
    const size_t room = message.source.size();
    const bool ffff = message.end == TextEnd::ffff ||
                      (message.end == TextEnd::as_it_was && holds(message.address + (u32)room, end_of_text));
    PlacedText text(message.text, message.source);
    message.patched = true;
    // Without a terminator a short text is not filled up: 5 one-byte letters in a room of 8 leave
    // the source's last 3 bytes standing. With one, 3 blanks follow, and the terminator lands
    // directly behind the room.
    if (message.end != TextEnd::none || text.bytes.size() > room) text.fit(room);
    if (text.bytes.empty()) return;
    if (message.end != TextEnd::none) append(text.bytes, ffff ? end_of_text : std::vector<u8>{0});
    write(message.address, text.bytes);
}

bool is_written_over(u32 address) {
    const auto covers = [=](const auto& row) {
        // Unsigned, so an address below the row wraps to a huge distance and fails: for a row at
        // 0x1000, 0x0FFF gives 0xFFFFFFFF.
        return row.patched && physical_address(address) - physical_address(row.address) < row.source.size();
    };
    return std::any_of(xlate_tables.labels.begin(), xlate_tables.labels.end(), covers) ||
           std::any_of(xlate_tables.messages.begin(), xlate_tables.messages.end(), covers);
}

void write_over_game_memory() {
    const std::lock_guard lock(xlate_mutex);
    for (GlyphLabel& label : xlate_tables.labels) write_label(label);
    for (InPlaceMessage& message : xlate_tables.messages) write_message(message);
    for (MessageSeparator& separator : xlate_tables.separators) {
        // Unlike labels and messages, a separator is written once. Later passes do not turn a new
        // blank at this address into an end of text.
        if (separator.done || !holds(separator.address, wide_blank)) continue;
        write(separator.address, end_of_text);
        separator.done = true;
    }
}

// Pictures

static bool shows(const VramPatch& patch) {
    // Source pixels lie row by row without gaps. One differing pixel is enough to leave the
    // picture alone.
    size_t pixel = 0;
    for (int y = patch.y; y < patch.y + patch.h; y++)
        for (int x = patch.x; x < patch.x + patch.w; x++)
            if (backend_call<&RendererBackend::read_pixel>(x, y) != patch.source[pixel++]) return false;
    return true;
}

int xlate_apply_vram_patches(int x, int y, int w, int h, bool all) {
    int written = 0;
    for (VramPatch& patch : xlate_tables.vram_patches) {
        // The patch must lie wholly in the upload: after one of 64 x 64 at 0,0, a patch at x 60
        // that is 8 wide reaches 68 and is passed over.
        const bool inside =
            patch.x >= x && patch.y >= y && patch.x + patch.w <= x + w && patch.y + patch.h <= y + h;
        if ((!all && !inside) || !shows(patch)) continue;
        size_t pixel = 0;
        for (int row = patch.y; row < patch.y + patch.h; row++)
            for (int column = patch.x; column < patch.x + patch.w; column++)
                backend_call<&RendererBackend::write_pixel>(column, row, patch.replacement[pixel++]);
        patch.applied++;
        written++;
    }
    return written;
}

void xlate_on_vram_upload(int x, int y, int w, int h) {
    // Locked here and not in xlate_apply_vram_patches, because xlate_command calls that with the
    // lock held and a std::mutex cannot be taken twice by one thread.
    const std::lock_guard lock(xlate_mutex);
    xlate_apply_vram_patches(x, y, w, h, false);
}
