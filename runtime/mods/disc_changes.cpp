#include "mods/disc_changes.h"

#include "base/checksums.h"
#include "disc/disc_selection.h"
#include "mods/mods_log.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace fs = std::filesystem;

static u32 sector_bytes(ModPatchTarget target) {
    return target == ModPatchTarget::disc_raw ? SECTOR_BYTES : USER_DATA_BYTES;
}

// Calls use(lba, position in the sector, bytes) for the part in each sector, until that answers false.
template <typename Use>
static bool each_sector(ModPatchTarget target, u64 offset, std::span<const u8> bytes, Use use) {
    const u32 size = sector_bytes(target);
    while (!bytes.empty()) {
        const u32 at = (u32)(offset % size);
        const std::span<const u8> part = bytes.first(std::min<size_t>(bytes.size(), size - at));
        if (!use(offset / size, at, part)) return false;
        offset += part.size();
        bytes = bytes.subspan(part.size());
    }
    return true;
}

// Where a whole sector has its 2048 bytes; null: it has none (mode 2, form 2: movies and their sound).
static u8* user_data(u8* sector) {
    constexpr u8 FORM_2 = 0x20;
    if (sector[15] == 1) return sector + 16;
    return sector[15] == 2 && !(sector[18] & FORM_2) ? sector + 24 : nullptr;
}

// What a target's offsets count in, for one sector of the disc; null = it can't be read so.
static const u8* read_sector(DiscImage* image, ModPatchTarget target, u64 lba, u8* buffer) {
    if (lba > UINT32_MAX) return nullptr;
    const bool whole = disc_image_read_raw(image, (u32)lba, buffer);
    if (target == ModPatchTarget::disc_raw) return whole ? buffer : nullptr;
    if (whole) return user_data(buffer);
    return disc_image_read_cooked(image, (u32)lba, buffer) ? buffer : nullptr;
}

DiscChanges sort_disc_changes(const ModPlan& plan, const fs::path& disc) {
    DiscChanges changes;
    const auto add = [&](const auto& owner, u64 offset, const std::vector<u8>& bytes) {
        ChangedSectors& sectors = owner.target == ModPatchTarget::disc_raw ? changes.raw : changes.user;
        each_sector(owner.target, offset, bytes, [&](u64 lba, u32 at, std::span<const u8> part) {
            sectors[(u32)lba].push_back({at, part, &owner.package_id, &owner.feature_id});
            return true;
        });
    };
    for (const ModPlanWrite& write : plan.writes) {
        if (write.target == ModPatchTarget::main_exe) continue;
        add(write, (u64)write.address, write.replacement);
        for (const ModPlanField& field : write.fields)
            add(write, (u64)write.address + field.offset, field.bytes);
    }
    for (const ModPlanDiscOverlay& overlay : plan.disc_overlays)
        add(overlay, overlay.offset, overlay.payload);
    if (changes.raw.empty() && changes.user.empty()) return changes;
    changes.image = std::make_unique<DiscImage>();
    disc_image_open(changes.image.get(), disc);
    return changes;
}

bool disc_guards_hold(const ModPlan& plan, const DiscChanges& changes) {
    u8 buffer[SECTOR_BYTES];
    for (const ModPlanWrite& write : plan.writes) {
        const auto matches = [&](u64 lba, u32 at, std::span<const u8> expected) {
            const u8* const sector = read_sector(changes.image.get(), write.target, lba, buffer);
            const auto difference =
                sector ? std::ranges::mismatch(expected, std::span(sector + at, expected.size())).in1
                       : expected.begin();
            if (difference == expected.end()) return true;
            fprintf(
                stderr,
                "vantrel: disc mod plan %s rejected at LBA %llu+%zu (expected-byte guard failed; booting unmodified)\n",
                plan.digest.c_str(), (unsigned long long)lba, at + (size_t)(difference - expected.begin()));
            report_misfit(write, fmt::format("sector {} of the disc", lba));
            return false;
        };
        if (write.target != ModPatchTarget::main_exe &&
            !each_sector(write.target, (u64)write.address, write.expected, matches))
            return false;
    }
    return true;
}

std::string find_clash(const DiscChanges& changes) {
    u8 sector[SECTOR_BYTES];
    for (const auto& [lba, by_user] : changes.user) {
        const auto by_raw = changes.raw.find(lba);
        if (by_raw == changes.raw.end() || !disc_image_read_raw(changes.image.get(), lba, sector)) continue;
        const u8* const data = user_data(sector);
        const i64 start = data ? data - sector : (i64)SECTOR_BYTES;
        for (const SectorChange& a : by_user)
            for (const SectorChange& b : by_raw->second) {
                const i64 a_at = a.at + start, b_at = b.at, first = std::max(a_at, b_at),
                          end = std::min(a_at + (i64)a.bytes.size(), b_at + (i64)b.bytes.size());
                for (i64 at = first; at < end; at++)
                    if (a.bytes[(size_t)(at - a_at)] != b.bytes[(size_t)(at - b_at)])
                        return fmt::format("{}/{} collides at disc_raw:0x{:x} with {}/{}", *a.package_id,
                                           *a.feature_id, (u64)lba * SECTOR_BYTES + (u64)at, *b.package_id,
                                           *b.feature_id);
            }
    }
    return {};
}

static DiscChanges in_force;

static void write_changes(const ChangedSectors& sectors, u32 lba, u8* bytes) {
    const auto found = sectors.find(lba);
    if (found == sectors.end()) return;
    for (const SectorChange& change : found->second)
        memcpy(bytes + change.at, change.bytes.data(), change.bytes.size());
}

static void mod_patch_disc_sector(const DiscImage* image, u32 lba, int raw, u8* sector) {
    if (image->image_path != in_force.image->image_path) return; // another disc of the game
    if (raw) write_changes(in_force.raw, lba, sector);
    if (u8* const data = raw ? user_data(sector) : sector) write_changes(in_force.user, lba, data);
}

void take_disc_changes(DiscChanges changes) {
    in_force = std::move(changes);
    disc_sector_patch = in_force.image ? mod_patch_disc_sector : nullptr;
}

// Empty when a part of it can't be read.
static std::string stock_sha256(DiscImage* image, const ModPlanDiscOverlay& overlay) {
    Sha256Context sha;
    sha256_init(&sha);
    u8 buffer[SECTOR_BYTES], digest[32];
    const auto hash = [&](u64 lba, u32 at, std::span<const u8> part) {
        const u8* const sector = read_sector(image, overlay.target, lba, buffer);
        if (sector) sha256_update(&sha, sector + at, part.size());
        return sector != nullptr;
    };
    if (!each_sector(overlay.target, overlay.offset, overlay.payload, hash)) return {};
    sha256_final(&sha, digest);
    return sha256_text(digest);
}

bool stock_overlays_fit(const ModPlan& plan, const fs::path& disc, std::string& error) {
    DiscImage image;
    const bool chd = path_has_extension(disc, ".chd");
    for (const ModPlanDiscOverlay& overlay : plan.disc_overlays) {
        if (overlay.expected_sha256.empty()) continue;
        const u64 end = overlay.offset + overlay.payload.size();
        if (!image.open && !disc_image_open(&image, disc))
            error =
                (chd ? "cannot open stock CHD range: " : "cannot open stock image range: ") + disc.string();
        else if (end > (u64)disc_sector_count(&image) * sector_bytes(overlay.target))
            error = chd ? "overlay expected range exceeds stock CHD"
                        : "overlay expected range exceeds stock image";
        else if (const std::string sha256 = stock_sha256(&image, overlay); sha256.empty())
            error = chd ? "cannot decode stock CHD overlay range" : "cannot read stock image overlay range";
        else if (sha256 != overlay.expected_sha256)
            error = overlay.package_id + "/" + overlay.feature_id + ": stock overlay range checksum failed";
        if (!error.empty()) return false;
    }
    return true;
}
