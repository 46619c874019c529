// The list beside a compiled library, NAME.ranges: which guest functions it holds and which bytes of guest
// RAM each was made from. Text of one record a line: S segment, P pair, F function and checksum, R range. Our
// own compiler begins it with a digest of the rest and the library.
#pragma once

#include "processor/recompiled/native_overlays.h"

#include <filesystem>
#include <vector>

struct OverlayManifestEntry {
    u32 address; // with its segment
    u32 crc;
    std::vector<NativeRange> ranges; // starts as KSEG0 addresses
};

struct OverlayRangesManifest {
    std::vector<OverlayManifestEntry> entries; // empty = there is no valid list
    u32 segment = 0x80000000;
    u64 pair = 0;
    bool has_pair = false;
    i32 provenance = 0; // 1 hosted, 2 orphan, -1 unknown
};

// False when a disk or anybody has changed the library or its list since they were written.
bool overlay_library_unchanged(const std::filesystem::path& library);
OverlayRangesManifest overlay_manifest_read(const std::filesystem::path& path);
bool overlay_manifest_entry_valid(const OverlayManifestEntry& entry);
NativeCode native_code_of(const OverlayManifestEntry& entry);
