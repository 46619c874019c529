// The steps from a selection to a plan, in the order in which they run, and what they share. Each records all
// the faults that it finds.
#pragma once

#include "mods/packages/plan.h"

#include <algorithm>
#include <set>

struct Resolution {
    const VantrelV4::ModPackageManager& manager;
    const std::string& game_id;
    const ImageFingerprint &exe_fingerprint, &disc_fingerprint;
    ModPlan plan;
    std::set<std::string> required; // packages with a feature that another package needs
    std::map<std::string, const VantrelV4::ModPackage*> active;

    const VantrelV4::ModSelection& selection_of(const std::string& package) const;
    const VantrelV4::ModPackage* chosen_version(const std::string& package) const;
    bool targets_game(const VantrelV4::ModPackage& package) const;
    // By the player for this game, or by another package.
    bool is_wanted(const VantrelV4::ModPackage& package) const;
};

void meet_requirements(Resolution& resolution);
void choose_active_packages(Resolution& resolution);
void check_active_packages(Resolution& resolution);
void order_packages(Resolution& resolution);
void add_patch_writes(Resolution& resolution, const VantrelV4::ModPackage& package);
void add_payloads(Resolution& resolution, const VantrelV4::ModPackage& package);
void settle_collisions(ModPlan& plan);
std::string plan_text(const ModPlan& plan, const std::string& disc_fingerprint);

// What the selection says about a feature, if anything; null for a package that names no features.
const ModFeatureSelection* find_feature_selection(const VantrelV4::ModPackage& package,
                                                  const VantrelV4::ModSelection& selection,
                                                  const std::string& feature);
bool is_feature_on(const VantrelV4::ModPackage& package, const VantrelV4::ModSelection& selection,
                   const std::string& feature);
bool conditions_hold(const VantrelV4::ModPackage& package, const VantrelV4::ModSelection& selection,
                     const std::string& feature, const ModConditions& conditions);

// The entries of switched-on features whose conditions hold, in the order that the package asks for.
template <class Entry>
std::vector<const Entry*> live_entries(const VantrelV4::ModPackage& package,
                                       const VantrelV4::ModSelection& selection,
                                       const std::vector<Entry>& entries) {
    std::vector<const Entry*> live;
    for (const Entry& entry : entries)
        if (is_feature_on(package, selection, entry.feature) &&
            conditions_hold(package, selection, entry.feature, entry.conditions))
            live.push_back(&entry);
    std::stable_sort(live.begin(), live.end(),
                     [](const Entry* a, const Entry* b) { return a->order < b->order; });
    return live;
}
