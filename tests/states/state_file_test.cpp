// A state goes back into the machine whole or not at all.
#include "states/boot_state.h"
#include "states/save_states.h"
#include "states/state_file.h"
#include "support/host_guest.h"

#include "bus/dma.h"
#include "bus/frame_clock.h"
#include "bus/root_counters.h"
#include "drive/cdrom.h"
#include "geometry/gte.h"
#include "gpu/gpu.h"
#include "movie/mdec.h"
#include "ports/controller_port.h"
#include "processor/recompiled/code_guards.h"
#include "sound/spu.h"

#include <algorithm>
#include <cstring>
#include <random>

constexpr u32 BIOS = 0x1234, ENTRY = 0x80010000, PC = 0x80012340;

struct States : HostGuest {
    States() {
        root_counters_reset();
        dma_reset();
        spu_init();
        sio_reset();
        cdrom_init(nullptr);
        gpu_init();
        gte_sync_derived_regs(&ctx);
        ctx.resume_pc = PC;
        bios_checksum = BIOS;
        for (u32 i = 0; i < 0x10000; i++) guest_ram[i] = (u8)(i * 7);
        gpu_vram[777] = 0x1234;
    }
    StateBytes saved(bool compress = false) {
        StateBytes bytes;
        savestate_write(bytes, ctx, BIOS, ENTRY, compress);
        return bytes;
    }
    void play_on() {
        ctx.gpr[4] = 99;
        ctx.resume_pc = PC + 64;
        psx_write32(0x80000500, 0xDEADBEEF);
        gpu_vram[777] = 0x7FFF;
        i_mask = 5;
        psx_advance_cycles(5000);
    }
};

// "" or where two uncompressed states differ first: section and byte.
static std::string difference(const StateBytes& a, const StateBytes& b) {
    if (a.size() != b.size()) return "size";
    for (size_t at = STATE_HEADER_BYTES; at < a.size();) {
        u64 length;
        memcpy(&length, a.data() + at + 8, 8);
        const u8 *from = a.data() + at + STATE_SECTION_HEADER_BYTES, *end = from + length;
        const u8* found = std::mismatch(from, end, b.data() + at + STATE_SECTION_HEADER_BYTES).first;
        if (found != end) return "section " + std::to_string(a[at]) + " byte " + std::to_string(found - from);
        at += STATE_SECTION_HEADER_BYTES + length;
    }
    return "";
}

static void set_word(StateBytes& bytes, size_t at, u32 value) { memcpy(bytes.data() + at, &value, 4); }

// An update brings another BIOS, while the state's kernel calls into its own.
TEST_F(States, BringTheBiosThatTheyWereSavedWith) {
    const auto put_in = [](u8 filling) {
        memset(bios_rom, filling, BIOS_ROM_BYTES);
        bios_checksum = bios_checksum_of(bios_rom);
        psx_bios_image.info.shipped = 1;
        return bios_checksum;
    };
    const auto save = [this](bool compress) {
        StateBytes bytes;
        savestate_write(bytes, ctx, bios_checksum, ENTRY, compress);
        return bytes;
    };
    const u32 old_bios = put_in(1);
    const StateBytes old_state = save(true);
    psx_bios_image.info.shipped = 0; // one of the player's own isn't handed on
    const StateBytes bare = save(true);

    const u32 new_bios = put_in(2);
    const StateBytes snapshot = save(false);
    EXPECT_EQ(savestate_restore(bare, new_bios, ENTRY, &ctx), 0u);
    StateBytes wrong = old_state;
    set_word(wrong, 8, old_bios + 1);
    EXPECT_EQ(savestate_restore(wrong, new_bios, ENTRY, &ctx), 0u);
    StateBytes cut = old_state;
    cut.pop_back();
    EXPECT_EQ(savestate_restore(cut, new_bios, ENTRY, &ctx), 0u);
    EXPECT_EQ(bios_checksum, new_bios);
    EXPECT_EQ(bios_rom[BIOS_ROM_BYTES - 1], 2);

    EXPECT_EQ(savestate_restore(old_state, new_bios, ENTRY, &ctx), PC);
    EXPECT_EQ(bios_checksum, old_bios);
    EXPECT_EQ(bios_rom[BIOS_ROM_BYTES - 1], 1);
    const StateBytes saved_again = save(true);
    EXPECT_EQ(savestate_restore(snapshot, old_bios, ENTRY, &ctx), PC) << "rewound to before the load";
    EXPECT_EQ(bios_rom[0], 2);
    EXPECT_EQ(savestate_restore(saved_again, new_bios, ENTRY, &ctx), PC);
    EXPECT_EQ(bios_rom[0], 1);
}

TEST_F(States, ComeBackWhole) {
    for (const bool compressed : {false, true}) {
        const StateBytes plain = saved(), state = saved(compressed);
        play_on();
        EXPECT_NE(difference(saved(), plain), "");
        ASSERT_EQ(savestate_restore(state, BIOS, ENTRY, &ctx), PC);
        events_done_cycle = cycle_counter;
        EXPECT_EQ(difference(saved(), plain), "");
    }
}

TEST_F(States, HeaderSaysWhatIsWrong) {
    const StateBytes good = saved();
    const struct {
        size_t at;
        u32 value;
        const char* reasons;
    } cases[] = {
        {0, 1, "magic=00000001(want 50535842)"},
        {4, 6, "version=6(want 7..9)"},
        {4, 10, "version=10(want 7..9)"},
        {8, 5, "bios=00000005(want 00001234)"},
        {12, 5, "entry=00000005(want 80010000)"},
        {16, 1, "codegen_hash=00000001(want 5D6C84B1)"},
        {20, 1, "abi_tag=1(want 28)"},
        {24, 1, "codegen_ver=1(want 15)"},
        {32, 0x384D4252, "main_ram=8MiB(want 2MiB)"},
        {32, 5, "enhancement_memory_layout"},
    };
    for (const auto& c : cases) {
        StateBytes bytes = good;
        set_word(bytes, c.at, c.value);
        EXPECT_EQ(savestate_check_header(bytes, BIOS, ENTRY), c.reasons);
    }
    EXPECT_EQ(savestate_check_header(good, BIOS, ENTRY), "");
    EXPECT_EQ(savestate_check_header(StateView(good).first(35), BIOS, ENTRY), "missing_or_truncated");
}

// A mod that reserves memory is switched on or off between saving and loading.
TEST_F(States, LoadWithAndWithoutReservedMemory) {
    const StateBytes plain = saved();
    const u32 buffer = enhancement_alloc(4096, 16);
    psx_write32(buffer, 0x1234);
    const StateBytes modded = saved();
    EXPECT_EQ(savestate_restore(plain, BIOS, ENTRY, &ctx), PC);
    EXPECT_EQ(psx_read32(buffer), 0x1234u);

    enhancement_memory_len2 = 0;
    enhancement_memory_2[0] = 0;
    EXPECT_EQ(savestate_restore(StateView(modded).first(modded.size() - 1), BIOS, ENTRY, &ctx), 0u);
    EXPECT_EQ(enhancement_memory_len2, 0u);
    EXPECT_EQ(savestate_restore(modded, BIOS, ENTRY, &ctx), PC);
    EXPECT_EQ(psx_read32(buffer), 0x1234u);
    enhancement_memory_len2 = 0;
}

TEST_F(States, BrokenFilesLeaveTheGameAlone) {
    const StateBytes packed = saved(true), raw = saved(false);
    play_on();
    const StateBytes running = saved();
    std::mt19937 random(1);
    u32 refused = 0;
    for (u32 round = 0; round < 120; round++) {
        StateBytes bytes = round % 2 ? packed : raw;
        if (round % 5 == 0)
            bytes.resize(random() % bytes.size());
        else
            for (u32 i = 0; i < 4; i++) // headers of sections lie near the start, devices near the end
                bytes[(random() % 2 ? bytes.size() - 1 - random() % 6000 : random() % 700) % bytes.size()] ^=
                    (u8)(1 + random() % 255);
        if (savestate_restore(bytes, BIOS, ENTRY, &ctx)) {
            savestate_restore(running, BIOS, ENTRY, &ctx);
            events_done_cycle = cycle_counter;
            continue;
        }
        refused++;
        ASSERT_EQ(difference(saved(), running), "") << "round " << round;
    }
    EXPECT_GT(refused, 40u);
}

TEST_F(States, OneFlippedBitIsEnough) {
    const StateBytes good = saved(true);
    play_on();
    std::mt19937 random(1);
    for (u32 round = 0; round < 400; round++) {
        StateBytes bytes = good;
        const size_t at = STATE_HEADER_BYTES + random() % (good.size() - STATE_HEADER_BYTES - 20);
        bytes[at] ^= (u8)(1 << random() % 8);
        ASSERT_EQ(savestate_restore(bytes, BIOS, ENTRY, &ctx), 0u) << at;
    }
    EXPECT_EQ(savestate_restore(good, BIOS, ENTRY, &ctx), PC);
}

// Files were written without a checksum once.
TEST_F(States, OlderFilesLoadAndRunWhateverTheirDamage) {
    StateBytes old = saved(false);
    for (size_t at = STATE_HEADER_BYTES; at < old.size();) {
        u64 length;
        memcpy(&length, &old[at + 8], 8);
        u8* const content = &old[at + STATE_SECTION_HEADER_BYTES];
        if (old[at] == 5) set_word(old, (size_t)(content - old.data()) + 36, 0x01000000); // a timer's rest
        if (old[at] == 14) memset(content, 0, 4);                                         // code pages
        at += STATE_SECTION_HEADER_BYTES + length;
    }
    play_on();
    write_file("old.pst", {(const char*)old.data(), old.size()});
    ASSERT_EQ(boot_state("old.pst", BIOS, ENTRY, &ctx), PC);
    psx_write32(0x1F801108, 0x1000);
    EXPECT_GT(root_counters_cycles_to_event(~0u), 1u);
    EXPECT_TRUE(psx_ram_code_dirty(0x80000C84)) << "the kernel's code runs from RAM";
}

TEST_F(States, ClaimsAreCheckedFirst) {
    StateBytes huge = saved(true); // RAM's section follows that of the 524 bytes of registers
    u64 length;
    memcpy(&length, huge.data() + STATE_HEADER_BYTES + 8, 8);
    const size_t ram = STATE_HEADER_BYTES + STATE_SECTION_HEADER_BYTES + length + STATE_SECTION_HEADER_BYTES;
    ASSERT_EQ(memcmp(huge.data() + ram, "\0\0\x20\0", 4), 0);
    set_word(huge, ram, 0x3FFFFFFF);
    EXPECT_EQ(savestate_restore(huge, BIOS, ENTRY, &ctx), 0u);

    for (const u32 pc : {0u, 0x80000080u, 0x80012342u, 0x80000048u}) {
        ctx.resume_pc = pc;
        const StateBytes nowhere = saved();
        ctx.resume_pc = PC;
        const StateBytes running = saved();
        EXPECT_EQ(savestate_restore(nowhere, BIOS, ENTRY, &ctx), 0u) << pc;
        EXPECT_EQ(difference(saved(), running), "");
    }
}

TEST_F(States, TheStartOfTheGameIsKeptOnce) {
    boot_state_path = "started.pst";
    ctx.resume_pc = 0; // on the way into the game
    savestate_write_boot_state(&ctx, PC);
    EXPECT_TRUE(boot_state_path.empty());
    play_on();
    write_file("short.pst", std::string(35, 'x'));
    testing::internal::CaptureStdout();
    EXPECT_EQ(boot_state("short.pst", 0, 0, &ctx), 0u);
    EXPECT_EQ(boot_state("nowhere.pst", 0, 0, &ctx), 0u);
    EXPECT_EQ(boot_state("started.pst", BIOS, ENTRY, &ctx), 0u);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "boot_state: reject — bad size 35 for short.pst\nboot_state: reject — missing nowhere.pst\n"
              "boot_state: reject — bios=00000000(want 00001234),entry=00000000(want 80010000)\n");
    EXPECT_EQ(ctx.gpr[4], 99u);
    EXPECT_EQ(boot_state("started.pst", 0, 0, &ctx), PC);
    EXPECT_NE(ctx.gpr[4], 99u);
}

TEST_F(States, SavingWaitsForASafePollAndKeepsTheOldFile) {
    namespace fs = std::filesystem;
    fs::remove_all("saves");
    savestate_init_dirs("saves", ENTRY, "bios", 0);
    EXPECT_FALSE(savestate_request_save(12));
    ASSERT_TRUE(savestate_request_save(0));
    exception_state = 1;
    ctx.cop0[COP0_SR] = 0;
    psx_checkpoint_at(&ctx, PC);
    EXPECT_FALSE(savestate_slot_exists(0)) << "inside a handler";
    exception_state = 0;
    switch_pending |= PENDING_SWITCH;
    EXPECT_FALSE(psx_resume_pc_safe(PC)) << "a handler has chosen another thread, which doesn't run yet";
    switch_pending &= PENDING_SERVICE;
    psx_checkpoint_at(&ctx, PC);
    ASSERT_TRUE(savestate_slot_exists(0)) << "at the very next poll";
    EXPECT_EQ(switch_pending, 0);
    const std::string first = read_file(savestate_slot_path(0));

    fs::create_directory("saves/bios/elsewhere");
    fs::rename("saves/bios", "saves/away"); // a save that can't be written
    ASSERT_TRUE(savestate_request_save(0));
    psx_checkpoint_at(&ctx, PC);
    fs::rename("saves/away", "saves/bios");
    EXPECT_NE(savestate_status_json().find("\"last_ok\":0"), std::string::npos);
    EXPECT_EQ(read_file(savestate_slot_path(0)), first);
    safe_point_services = nullptr;
}
