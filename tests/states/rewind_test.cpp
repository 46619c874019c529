// Going back in time, and what the player sees of it.
#include "states/boot_state.h"
#include "states/rewind.h"
#include "states/save_states.h"
#include "states/slot_menu_picture.h"
#include "states/state_file.h"
#include "support/host_guest.h"

#include "base/osd.h"
#include "base/png.h"
#include "bus/dma.h"
#include "bus/root_counters.h"
#include "disc/disc_selection.h"
#include "drive/cdrom.h"
#include "gpu/gpu.h"
#include "ports/controller_port.h"
#include "sound/spu.h"

#include <cstring>

constexpr u32 PC = 0x80012340;

struct Rewind : HostGuest {
    Rewind() {
        root_counters_reset();
        dma_reset();
        spu_init();
        sio_reset();
        cdrom_init(nullptr);
        gpu_init();
        gpu_write_gp1(0x03000000); // display on
        std::filesystem::remove_all("saves");
        bios_checksum = 1;
        savestate_init_dirs("saves", 2, "bios", 0);
        rewind_set_setting(1);
        rewind_snap_interval(4);
        rewind_init(2);
    }
    ~Rewind() override {
        rewind_shutdown();
        safe_point_services = nullptr;
    }
    // A frame of a game that keeps its number in a register and paints the screen with it.
    static void play_frame(CpuContext* c, u32 number) {
        c->gpr[4] = number;
        for (u32 i = 0; i < VRAM_WIDTH * 240; i++)
            gpu_vram[i] = (u16)(i % VRAM_WIDTH < number * 4 ? 0x03E0 : 0x7C00 + number);
        rewind_capture_due();
        psx_checkpoint_at(c, PC + 4 * number);
    }
    static void press(bool left, bool load) {
        rewind_view_input(false, false, false, false, 0);
        rewind_view_input(left, false, load, false, 1);
    }
    static void write_picture(const char* name, OsdMenuPicture* render) {
        const u32* pixels;
        i32 width, height;
        ASSERT_GT(render(&pixels, &width, &height), 0);
        ASSERT_TRUE(write_png(std::string(OUT_FOLDER "/") + name, pixels, (u32)width, (u32)height));
    }
};

TEST_F(Rewind, GoesOnWhereTheSnapshotWasTaken) {
    static u32 runs, resumed_pc, resumed_number;
    runs = 0;
    guest = [](CpuContext* c, u32 pc) {
        if (runs++) {
            resumed_pc = pc;
            resumed_number = c->gpr[4];
            return;
        }
        for (u32 number = 0; number < 41; number++) play_frame(c, number);
        rewind_toggle_view();
        rewind_fade_step(1);
        rewind_fade_step(500);
        press(true, false);
        press(true, false);
        write_picture("rewind_strip.png", rewind_menu_render);
        press(false, true);
        EXPECT_FALSE(rewind_view_is_open());
        psx_checkpoint_at(c, PC + 4000);
        FAIL() << "the old game must not go on";
    };
    ctx.resume_pc = PC;
    psx_scheduler_run(&ctx);
    ASSERT_EQ(runs, 2u);
    EXPECT_EQ(resumed_pc, PC + 4 * resumed_number);
    EXPECT_GE(resumed_number, 28u);
    EXPECT_LE(resumed_number, 33u) << "two snapshots of four frames before the last";
    const u32* pixels;
    i32 width, height;
    rewind_toggle_view();
    rewind_fade_step(1000);
    rewind_fade_step(1500);
    rewind_menu_render(&pixels, &width, &height);
    write_picture("rewind_after_load.png", rewind_menu_render);
}

// "Save here, then load that": whatever the save has to wait for, it is of here.
TEST_F(Rewind, AJumpWaitsForTheSaveBeforeIt) {
    static bool to_slot;
    static u32 runs;
    for (const bool slot : {true, false}) {
        to_slot = slot;
        runs = 0;
        guest = [](CpuContext* c, u32) {
            if (runs++) return;
            for (u32 number = 0; number < 20; number++) play_frame(c, number);
            savestate_request_save(1);
            psx_checkpoint_at(c, PC);
            c->gpr[4] = 99;
            savestate_request_save(0);
            if (to_slot) savestate_request_load(1);
            if (!to_slot) rewind_toggle_view(), press(false, true);
            psx_checkpoint_at(c, 0x80000080); // no state can go on there
            psx_checkpoint_at(c, PC);
            FAIL() << "the old game must not go on";
        };
        ctx.resume_pc = PC;
        psx_scheduler_run(&ctx);
        EXPECT_EQ(runs, 2u);
        EXPECT_LT(ctx.gpr[4], 20u);
        ASSERT_EQ(boot_state(savestate_slot_path(0), 1, 2, &ctx), PC) << slot;
        EXPECT_EQ(ctx.gpr[4], 99u);
    }
}

// The discs of two countries may start at the same address, and so have the same slots.
TEST_F(Rewind, SlotsOfAnotherDiscAreRefused) {
    static u32 runs;
    const struct {
        const char *saved, *now;
        bool loads;
    } cases[] = {{"PDMU-00001", "PDMU-00001", true},
                 {"PDMU-00001", "PDME-00001", false},
                 {"", "PDME-00001", true}, // of an older version
                 {"PDMU-00001", "", true}};
    for (const auto& c : cases) {
        savestate_disc_serial = c.saved;
        savestate_request_save(0);
        psx_checkpoint_at(&ctx, PC);
        savestate_disc_serial = c.now;
        runs = 0;
        guest = [](CpuContext* context, u32) {
            if (runs++) return;
            savestate_request_load(0);
            psx_checkpoint_at(context, PC);
        };
        ctx.resume_pc = PC;
        testing::internal::CaptureStdout();
        psx_scheduler_run(&ctx);
        const std::string said = testing::internal::GetCapturedStdout();
        EXPECT_EQ(runs, c.loads ? 2u : 1u) << c.saved << " / " << c.now;
        EXPECT_EQ(said.find("was saved with disc PDMU-00001, this is PDME-00001") != said.npos, !c.loads);
    }
    savestate_disc_serial.clear();
}

TEST_F(Rewind, SavingInASlotKeepsWhatItHoldsOfAnotherDisc) {
    const char* discs[] = {"PDMU-00001", "PSXEXE-32B37176"};
    u32 pixels[SLOT_PICTURE_WIDTH * SLOT_PICTURE_HEIGHT];
    for (i32 round = 0; round < 2; round++) {
        for (const char* disc : discs) {
            savestate_disc_serial = disc;
            savestate_request_save(0);
            psx_checkpoint_at(&ctx, PC);
        }
        for (const char* disc : discs) {
            savestate_disc_serial = disc;
            EXPECT_EQ(savestate_disc_of(savestate_slot_path(0)), disc) << round;
            EXPECT_TRUE(savestate_slot_picture(0, pixels)) << disc;
        }
    }
    savestate_disc_serial.clear();
}

TEST_F(Rewind, NoJumpLosesAGameThatCouldNotBeSaved) {
    static u32 runs, kept;
    runs = kept = 0;
    guest = [](CpuContext* c, u32) {
        if (runs++) return;
        for (u32 number = 0; number < 20; number++) play_frame(c, number);
        savestate_request_save(1);
        psx_checkpoint_at(c, PC);
        c->gpr[4] = 99;
        std::filesystem::create_directories(savestate_slot_path(0)); // in the way
        for (const bool slot : {true, false}) {
            savestate_request_save(0);
            if (slot) savestate_request_load(1);
            if (!slot) rewind_toggle_view(), press(false, true);
            psx_checkpoint_at(c, PC);
            psx_checkpoint_at(c, PC);
            kept++;
        }
        savestate_request_load(1); // the player insists
        psx_checkpoint_at(c, PC);
        FAIL() << "the old game must not go on";
    };
    ctx.resume_pc = PC;
    psx_scheduler_run(&ctx);
    EXPECT_EQ(runs, 2u);
    EXPECT_EQ(kept, 2u);
}

// A player may have taken the menus' keys away and open them by gamepad.
TEST_F(Rewind, HelpNamesNoKeyThatDoesNothing) {
    const auto drawn = [](OsdMenuPicture* render) {
        const u32* pixels;
        i32 width, height;
        EXPECT_GT(render(&pixels, &width, &height), 0);
        return std::vector<u32>(pixels, pixels + width * height);
    };
    const auto slots = [&](const char* key) {
        strcpy(osd_savestate_key, key);
        savestate_menu_set(true, 0);
        return drawn(savestate_menu_render);
    };
    const auto strip = [&](const char* key) {
        strcpy(osd_rewind_key, key);
        rewind_toggle_view();
        rewind_fade_step(1000);
        rewind_fade_step(1500);
        const std::vector<u32> picture = drawn(rewind_menu_render);
        rewind_toggle_view();
        return picture;
    };
    EXPECT_NE(slots(""), slots("F7"));
    EXPECT_EQ(slots(""), slots("Esc"));
    EXPECT_NE(strip(""), strip("F8"));
    savestate_menu_set(false, 0);
    *osd_savestate_key = *osd_rewind_key = 0;
}

TEST_F(Rewind, MenuShowsTheSlots) {
    for (const i32 slot : {0, 1, 6}) {
        play_frame(&ctx, (u32)slot * 10);
        ASSERT_TRUE(savestate_request_save(slot));
        psx_checkpoint_at(&ctx, PC);
    }
    savestate_menu_set(true, 1);
    write_picture("slot_menu.png", savestate_menu_render);
    savestate_menu_set(false, 1);
    const u32* pixels;
    i32 width, height;
    EXPECT_EQ(savestate_menu_render(&pixels, &width, &height), 0);
}
