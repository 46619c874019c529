// Plays the guest program in front of the CD-ROM registers, and makes discs whose sectors say which they are.
#pragma once

#include "board/guest_memory.h"
#include "board/interrupts.h"
#include "bus/cycle_clock.h"
#include "bus/dma.h"
#include "bus/memory_bus.h"
#include "disc/disc_image.h"
#include "drive/cdrom.h"
#include "support/bare_machine.h"
#include "support/raw_sector.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <vector>

using Bytes = std::vector<u8>;

// A Mode 2 sector of noise; `submode` 8 is data.
inline std::string noise_sector(u32 lba, u8 submode = 8) {
    std::mt19937 random(lba);
    std::string sector = sector_head(lba, submode);
    while (sector.size() < SECTOR_BYTES) sector += (char)random();
    return sector;
}

struct DriveGuest : testing::Test {
    TempFolder folder;

    void insert_data_disc(u32 sectors) {
        std::string bytes;
        for (u32 lba = 0; lba < sectors; lba++) bytes += noise_sector(lba);
        cdrom_init(folder.write("disc.bin", bytes).c_str());
    }

    void SetUp() override {
        bare_machine_power_on();
        dma_reset();
        i_stat = 0;
    }
    void TearDown() override { cdrom_init("/nothing"); }

    static void write(u32 reg, u8 index, u8 value) {
        psx_write8(0x1F801800, index);
        psx_write8(0x1F801800 + reg, value);
    }
    static u8 read(u32 reg, u8 index) {
        psx_write8(0x1F801800, index);
        return (u8)psx_read8(0x1F801800 + reg);
    }

    static void command(u8 number, const Bytes& parameters = {}) {
        for (u8 parameter : parameters) write(2, 0, parameter);
        write(1, 0, number);
    }
    static u8 flags() { return read(3, 1) & 0x1F; }
    static void acknowledge() {
        write(3, 1, 0x1F);
        i_stat &= ~(1u << IRQ_CDROM);
    }
    static Bytes response() {
        Bytes bytes;
        while (read(0, 0) & 0x20) bytes.push_back(read(1, 0));
        return bytes;
    }

    // Runs the clock to the drive's next interrupt and answers its number, 0 after `patience` cycles.
    static u8 wait(u64 patience = 100000000) {
        for (const u64 end = cycle_counter + patience; !(i_stat & 1u << IRQ_CDROM);) {
            if (cycle_counter >= end) return 0;
            const u32 step = std::min<u32>(cdrom_cycles_to_next_event(~0u), 100000);
            psx_advance_cycles(std::max(step, 1u));
            run_due_events();
        }
        return flags();
    }

    // A command whose answers don't matter.
    static void settle(u8 number, const Bytes& parameters = {}) {
        command(number, parameters);
        wait();
        acknowledge();
    }
    static void seek_to(u32 lba) {
        const u32 time = lba + 150;
        settle(0x02, {bcd(time / 4500), bcd(time / 75 % 60), bcd(time % 75)});
    }

    // As a BIOS does it: the data FIFO opened, then DMA channel 3 by the block.
    static void start_sector_dma(u32 address, u32 words) {
        write(3, 0, 0);
        write(3, 0, 0x80);
        psx_write32(0x1F8010F0, psx_read32(0x1F8010F0) | 0x8000);
        psx_write32(0x1F8010B0, address);
        psx_write32(0x1F8010B4, 0x10000 | words);
        psx_write32(0x1F8010B8, 0x11000000);
    }
    static bool dma_busy() { return psx_read32(0x1F8010B8) & 0x01000000; }
};
