// What mods change on the disc. The player's image stays as it is: sectors change as they are read.
#pragma once

#include "disc/disc_image.h"
#include "mods/packages/plan.h"

#include <memory>
#include <span>
#include <unordered_map>

// One stretch of bytes in one sector. It refers to the plan that it comes from.
struct SectorChange {
    u32 at;
    std::span<const u8> bytes;
    const std::string *package_id, *feature_id;
};
using ChangedSectors = std::unordered_map<u32, std::vector<SectorChange>>; // by LBA

struct DiscChanges {
    std::unique_ptr<DiscImage> image; // that they are for; null = there are none
    ChangedSectors raw, user;         // in whole sectors, and in the 2048 bytes of their user data
};

DiscChanges sort_disc_changes(const ModPlan& plan, const std::filesystem::path& disc);
// Whether the disc holds what every change expects; if not, the first difference is reported.
bool disc_guards_hold(const ModPlan& plan, const DiscChanges& changes);
// A sector can be changed as a whole and through its user data: the first byte that would become two things,
// as an error. Empty = none.
std::string find_clash(const DiscChanges& changes);
// From now on the disc reads so.
void take_disc_changes(DiscChanges changes);

// Whether the disc holds what overlays may cover. Those that don't say are free to cover anything.
bool stock_overlays_fit(const ModPlan& plan, const std::filesystem::path& disc, std::string& error);
