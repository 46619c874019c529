// Compiled code runs only while memory still holds what it was compiled from.
#include "base/checksums.h"
#include "bios/bios_modules.h"
#include "board/guest_memory.h"
#include "bus/memory_bus.h"
#include "processor/power_on.h"
#include "processor/recompiled/code_guards.h"
#include "processor/recompiled/generated_module.h"
#include "processor/recompiled/native_overlays.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <vector>

static void store(u32 address, u32 value, u32 width = 4) {
    width == 1 ? psx_write8(address, value) : psx_write32(address, value);
}

static const KernelFunction functions[] = {
    {0x500, 0x500, 0x540}, {0x520, 0x500, 0x540}, {0x540, 0x540, 0x580}};
static const KernelPatchRange patches[] = {{0x510, 0x518}};

struct KernelGuards : testing::Test {
    BiosImageInfo info{};
    GeneratedBiosModule module{&info, nullptr, nullptr, functions, 3, patches, 1};

    void SetUp() override {
        guest_memory_reset();
        for (u32 i = 0; i < 0x100; i++) bios_rom[0x10000 + i] = guest_ram[0x500 + i] = i * 7;
        info.kernel_start = 0x500;
        info.kernel_end = 0x600;
        info.kernel_rom_offset = 0x10000;
        ASSERT_TRUE(psx_bios_backend_activate(&module));
    }
};

TEST_F(KernelGuards, changed_code_is_refused_until_it_is_restored) {
    for (const u32 entry : {0x500, 0x520, 0x540}) EXPECT_TRUE(psx_kernel_function_blessed(entry));
    for (const u32 other : {0x4FC, 0x504, 0x580, 0x600}) EXPECT_FALSE(psx_kernel_function_blessed(other));

    const u8 original = guest_ram[0x53F];
    store(0x53F, original ^ 1, 1);
    EXPECT_FALSE(psx_kernel_function_blessed(0x500));
    EXPECT_FALSE(psx_kernel_function_blessed(0x520));
    EXPECT_TRUE(psx_kernel_function_blessed(0x540));
    EXPECT_TRUE(psx_ram_code_dirty(0x80000500));
    store(0x53F, original, 1);
    EXPECT_TRUE(psx_kernel_function_blessed(0x500));

    mark_code_pages_written(0x5F0, 0x20);
    guest_ram[0x540] ^= 1; // as a transfer does, which tells the guards of the range alone
    mark_code_pages_written(0x540, 4);
    EXPECT_FALSE(psx_kernel_function_blessed(0x540));
}

TEST_F(KernelGuards, what_the_bios_rewrites_does_not_count) {
    store(0x510, 0x12345678);
    store(0x514, 0x12345678);
    EXPECT_TRUE(psx_kernel_function_blessed(0x500));
    store(0x518, 0x12345678);
    EXPECT_FALSE(psx_kernel_function_blessed(0x500));
}

TEST_F(KernelGuards, patch_ranges_can_be_switched_off) {
    setenv("PSX_KERNEL_PATCH_RANGES", "0", 1);
    store(0x510, 0x12345678);
    EXPECT_FALSE(psx_kernel_function_blessed(0x500));
    EXPECT_TRUE(psx_kernel_function_blessed(0x540));
}

TEST_F(KernelGuards, another_backend_brings_its_own_functions) {
    EXPECT_TRUE(psx_kernel_function_blessed(0x540));
    GeneratedBiosModule smaller = module;
    smaller.function_count = 2;
    psx_bios_backend_activate(&smaller);
    EXPECT_FALSE(psx_kernel_function_blessed(0x540));
}

TEST_F(KernelGuards, a_window_beyond_the_rom_ends_the_program) {
    info.kernel_rom_offset = 0x7FF80;
    psx_bios_backend_activate(&module);
    EXPECT_EXIT(psx_kernel_function_blessed(0x500), testing::ExitedWithCode(1),
                "FATAL: psx_bios_image kbless window \\[0x7FF80,\\+0x100\\) exceeds the 524288-byte ROM");
}

enum { TEXT = 0x10000, TEXT_END = 0x14800 };

struct TextGuards : testing::Test {
    std::vector<u8> text = std::vector<u8>(TEXT_END - TEXT);

    void SetUp() override {
        guest_memory_reset();
        text_image_lo = 0x10000;
        overlay_region_floor = TEXT_END;
        for (size_t i = 0; i < text.size(); i++) text[i] = i * 13 >> 3;
        memcpy(guest_ram + TEXT, text.data(), text.size());
        set_text_image_guard(TEXT, text.data(), text.size());
    }
    static int pristine(u32 start, u32 length) {
        const GameCodeRange range{start, length};
        return native_code_pristine(&range, 1);
    }
};

TEST_F(TextGuards, a_function_is_pristine_while_its_own_bytes_are) {
    store(0x11000, 0, 1); // text[0x1000] is 0 too
    EXPECT_EQ(text_written_word(0), 0u);
    EXPECT_TRUE(pristine(0x80011000, 0x100));

    const u32 old = guest_ram[0x11080];
    store(0x11080, old ^ 0x40, 1);
    EXPECT_FALSE(pristine(0x80011000, 0x100));
    EXPECT_TRUE(pristine(0x80011100, 0x100));  // same page
    EXPECT_FALSE(pristine(0x80010F00, 0x200)); // reaches into the page
    u64 count;
    NativeMismatch mismatch;
    text_image_mismatch(&count, &mismatch);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(mismatch.address, 0x11080u);
    EXPECT_EQ(mismatch.ram_byte, mismatch.pristine_byte ^ 0x40);
    store(0x11080, old, 1);
    EXPECT_TRUE(pristine(0x80011000, 0x100));

    EXPECT_FALSE(pristine(0x80011000, 0));
    EXPECT_FALSE(pristine(0x8000F000, 0x10));
    EXPECT_FALSE(pristine(TEXT_END - 8, 12));
    EXPECT_TRUE(pristine(TEXT_END - 8, 8));
    EXPECT_FALSE(pristine(TEXT_END - 8, 0xFFFFFFFF));
}

// Page bitmaps have a word for every 128 KB.
TEST_F(TextGuards, a_function_may_lie_in_two_words_of_a_bitmap) {
    enum { START = 0x1E000, SIZE = 0x4000 };
    overlay_region_floor = START + SIZE;
    text.assign(SIZE, 0x5A);
    memcpy(guest_ram + START, text.data(), SIZE);
    set_text_image_guard(START, text.data(), SIZE);
    const GameCodeRange across{0x8001F800, 0x1000};
    EXPECT_TRUE(native_code_untouched(&across, 1));
    store(0x1E000, 0);
    store(0x21000, 0);
    EXPECT_TRUE(native_code_untouched(&across, 1)) << "the pages beside it";
    store(0x20FFC, 0);
    EXPECT_FALSE(native_code_untouched(&across, 1));
    EXPECT_TRUE(native_code_pristine(&across, 1)) << "behind its end";
    store(0x20000, 0);
    EXPECT_FALSE(native_code_pristine(&across, 1));
}

TEST_F(TextGuards, a_diverged_page_stays_so_until_it_is_refreshed) {
    const u32 old = guest_ram[0x12000];
    store(0x12000, old ^ 1, 1);
    EXPECT_FALSE(psx_ram_code_clean(0x12000));
    EXPECT_FALSE(psx_ram_code_clean(0x12800));
    store(0x12000, old, 1);
    EXPECT_FALSE(psx_ram_code_clean(0x12000));
    EXPECT_TRUE(psx_ram_code_clean(0x13000));

    store(0x12000, 0x55, 1);
    text_image_refresh(0x12000, guest_ram + 0x12000, 16); // the new bytes are the text from now on
    EXPECT_TRUE(psx_ram_code_clean(0x12000));
}

// The executable comes by disc transfer; the game's start declares its pages clean.
TEST_F(TextGuards, other_text_from_the_disc_is_found_at_the_games_start) {
    guest_ram[0x12345] ^= 1;
    mark_code_pages_written(TEXT, TEXT_END - TEXT);
    EXPECT_TRUE(psx_ram_code_dirty(0x80010000));
    code_pages_clear_game_range();
    EXPECT_FALSE(psx_ram_code_dirty(0x80010000));
    EXPECT_TRUE(pristine(0x80010000, 0x100));
    EXPECT_FALSE(pristine(0x80012300, 0x100));
}

TEST_F(TextGuards, a_restored_state_is_compared) {
    store(0x11000, 0xFF, 1);
    text[0x1000] = 0xFF; // as if that byte came back with the state
    guest_ram[0x13000] ^= 1;
    reset_code_guards_after_restore();
    EXPECT_EQ(text_written_word(0), 1u << 0x13);
}

TEST_F(TextGuards, of_another_executable_only_equal_functions_run_compiled) {
    static const GameCodeRange functions[] = {
        {0x80010000, 0x100}, {0x80012000, 0x80}, {0x80012080, 0x80}, {0x80013000, 4}};
    static u32 checksums[std::size(functions)];
    static GameModule module{};
    for (size_t i = 0; i < std::size(functions); i++)
        checksums[i] = crc32(&text[functions[i].start - 0x80000000 - TEXT], functions[i].length);
    module.code_ranges = functions;
    module.code_range_count = std::size(functions);
    module.range_checksums = checksums;
    game_module = &module;
    const auto load = [&](std::vector<u8> executable) {
        memcpy(guest_ram + TEXT, executable.data(), executable.size());
        text = std::move(executable);
        const int known = set_text_image_guard(TEXT, text.data(), text.size());
        code_pages_clear_game_range();
        return known;
    };
    const std::vector<u8> compiled = text;
    EXPECT_TRUE(load(compiled));
    for (const GameCodeRange& function : functions) EXPECT_TRUE(native_code_pristine(&function, 1));
    EXPECT_EQ(text_functions_changed(), 0u);

    std::vector<u8> other = compiled;
    other[0x2010] ^= 1;
    other[0x2800] ^= 1; // a text between the functions
    EXPECT_TRUE(load(other));
    EXPECT_EQ(text_functions_changed(), 1u);
    for (const GameCodeRange& function : functions)
        EXPECT_EQ(native_code_pristine(&function, 1), function.start != 0x80012000);
    EXPECT_TRUE(psx_ram_code_dirty(0x80012000));
    EXPECT_FALSE(psx_ram_code_dirty(0x80010000));

    for (u8& byte : other) byte ^= 1;
    EXPECT_FALSE(load(other));
    EXPECT_FALSE(pristine(0x80010000, 0x100));
    EXPECT_TRUE(psx_ram_code_dirty(0x80010000));
}

TEST_F(TextGuards, the_interpreter_can_be_forced) {
    setenv("PSX_FORCE_INTERP", "1", 1);
    EXPECT_FALSE(pristine(0x80010000, 0x100));
    EXPECT_FALSE(psx_ram_code_clean(0x10000));
    EXPECT_TRUE(psx_ram_code_dirty(0x80010000));
    EXPECT_FALSE(psx_ram_code_dirty(0x80000500));
}

TEST(CodeGuards, only_the_kernel_and_the_games_text_are_tracked) {
    guest_memory_reset();
    text_image_lo = 0x20000;
    overlay_region_floor = 0x30000;
    const struct {
        u32 address;
        int dirty;
    } cases[] = {{0x00000500, 0}, {0x8000FFFC, 0}, {0x80010000, 1}, {0x8001FFFC, 1},
                 {0x80020000, 0}, {0xA002FFFC, 0}, {0x80030000, 1}, {0x801FFFFC, 1},
                 {0x80400500, 0}, {0x80800000, 0}, {0xBFC00000, 0}};
    for (const auto& [address, dirty] : cases)
        EXPECT_EQ(psx_ram_code_dirty(address), dirty) << std::hex << address;

    const u32 generation = code_page_generation;
    store(0x2000, 1);
    store(0x2004, 1);
    EXPECT_EQ(code_page_generation, generation + 1);
    EXPECT_TRUE(psx_ram_code_dirty(0x80002FFC));
    EXPECT_FALSE(psx_ram_code_dirty(0x80003000));
}

TEST(CodeGuards, stores_into_compiled_overlay_code_advance_its_pages) {
    guest_memory_reset();
    mark_native_code_pages(0x50000, 0x300);
    const u32 before = page_write_epoch_sum(0x50000, 0x1000), generation = code_write_generation;
    store(0x502FC, 1);
    EXPECT_EQ(page_write_epoch_sum(0x50000, 0x1000), before + 1);
    EXPECT_EQ(code_write_generation, generation + 1);
    store(0x50300, 1); // data on the same page
    store(0x60000, 1);
    EXPECT_EQ(code_write_generation, generation + 1);
    mark_code_pages_written(0x50000, 0x2000); // a disc transfer brings the next overlay
    EXPECT_GT(page_write_epoch_sum(0x50000, 0x2000), before + 1);

    guest_memory_reset();
    const u32 after_power_on = code_write_generation;
    store(0x50000, 1);
    EXPECT_EQ(code_write_generation, after_power_on + 1) << "power-on forgets no library";
}
