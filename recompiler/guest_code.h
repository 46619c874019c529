// The guest code to compile: where it lies, where it runs, and what is known about it from outside.
#pragma once

#include "base/types.h"

#include <span>
#include <string>
#include <vector>

// A stretch of an image that runs at one place. BIOS code has three addresses: it executes at `run`, its
// labels are named after its place in the image, and the dispatcher files it under a key. Game code has one.
struct Segment {
    u32 run;
    u32 image;
    u32 key;
    std::vector<u32> words;

    u32 bytes() const { return (u32)words.size() * 4; }
    u32 end() const { return run + bytes(); }
    bool holds(u32 pc) const { return pc - run < bytes(); }
};

struct AddressRange {
    u32 start, end;
    bool holds(u32 address) const { return address - start < end - start; }
    bool operator==(const AddressRange&) const = default;
};

struct GuestCode {
    std::vector<Segment> segments;     // don't overlap where they run
    std::vector<u32> entries;          // functions known from outside, run addresses
    std::vector<AddressRange> patched; // rewritten by the guest itself: run addresses, ascending

    const Segment* segment_at(u32 pc) const;
    // The run address of a pointer's target in any of the console's segments; 0 = not in this code.
    u32 run_address(u32 pointer) const;
    u32 word(u32 pc) const; // pc lies in a segment
    u32 image_address(u32 pc) const;
    u32 key(u32 pc) const;
    const AddressRange* patch_at(u32 pc) const;
};

constexpr u32 physical(u32 address) { return address & 0x1FFFFFFF; }
std::vector<u32> words_of(std::span<const u8> bytes); // little-endian, a rest of less than a word dropped
std::vector<u8> read_whole_file(const std::string& path, size_t limit);
