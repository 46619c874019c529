// What disc is this: serial and region from its boot file's name, a fingerprint of its table of contents, and
// whether it is the dump that a netplay session needs.
#pragma once

#include "base/types.h"

#include <filesystem>
#include <string>
#include <string_view>

struct DiscInspection {
    u8 opened;
    u8 cd001_found;
    std::string volume_id;
    std::string serial; // "ABCD-12345"
    std::string region; // "NTSC-U", "PAL", "NTSC-J" or empty
    u8 serial_expected;
    u8 serial_matches;
    u8 crc_computed;
    u32 crc_value;
    u8 crc_expected;
    u8 crc_matches;
    u8 full_cue;
    u8 cue_fallback;
    u8 switched_to_cue;
    u8 toc_opened;
    u32 track_count;
    u32 leadout_lba;
    std::string toc_fingerprint; // SHA-256, lower-case hexadecimal
    u8 netplay_ok;
    std::string netplay_message;
    std::string error;
};

struct NetplayDiscRequirement {
    u8 require_full_cue;
    i32 track_count; // 0 = any
    u8 check_leadout;
    u32 leadout_lba;
    std::string toc_fingerprint; // empty = not checked
};

// Never fails: what went wrong stands in the fields.
DiscInspection disc_inspect(const std::filesystem::path& path, const std::string& expected_serial,
                            u32 expected_crc, int compare_crc, int compute_crc,
                            const NetplayDiscRequirement* requirement);
void disc_check_netplay_requirement(DiscInspection* disc, const NetplayDiscRequirement& requirement);

std::string disc_region_from_serial(std::string_view serial);
std::string disc_find_boot_serial(std::string_view bytes); // the first boot file reference in them

// For the player who has chosen an archive in place of the disc image in it; empty when it is none.
std::string disc_explain_archive(const std::filesystem::path& path);
