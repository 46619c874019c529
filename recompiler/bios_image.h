// What the generator knows about a BIOS image, and how its parts lie in memory once it has started.
#pragma once

#include "guest_code.h"

constexpr u32 rom_bytes = 0x80000;
constexpr u32 rom_run = 0xBFC00000;
constexpr u32 rom_key = 0x1FC00000;
constexpr u32 shell_run = 0x80030000;

struct BiosImage {
    std::vector<u8> bytes;
    std::string name;
    bool shipped = false;

    AddressRange kernel; // RAM that the kernel's copy fills; it runs there
    u32 kernel_rom_offset;
    u32 shell_bytes; // copied to RAM from shell_run on
    u32 shell_rom_offset;
    std::vector<AddressRange> patched; // kernel code that the BIOS itself rewrites
    std::vector<u32> entries;          // functions that ran while it started
    u32 deliver_event_return = 0;      // behind the kernel's call of an event handler; 0 = not offered
    u32 uncached_kernel_entry = 0;     // the kernel's start is called through its uncached address; 0 = isn't
};

// The image's code where it runs: ROM without the two copies, kernel, shell.
GuestCode guest_code_of(const BiosImage& image);
