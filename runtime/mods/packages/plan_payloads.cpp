// What a package brings along besides patches: files over the disc, code of this program, the player's own
// files, and another disc made out of the player's.
#include "mods/packages/payload_files.h"

#include "base/checksums.h"
#include "mods/packages/resolution.h"

#include <fmt/format.h>

using VantrelV4::ModPackage;
using VantrelV4::ModSelection;

bool (*is_mod_plugin_usable)(const std::string& key) = nullptr;

// A package that takes no part has all its features off.
static bool other_feature_agrees(const Resolution& resolution, const ModOverlay& overlay) {
    if (!overlay.has_when_feature) return true;
    const ModWhenFeature& when = overlay.when_feature;
    auto other = resolution.active.find(when.package);
    bool on = other != resolution.active.end() &&
              is_feature_on(*other->second, resolution.selection_of(when.package), when.feature);
    return on == when.enabled;
}

static void add_overlay(ModPlan& plan, const ModPackage& package, const ModOverlay& overlay) {
    ModPlanDiscOverlay entry{overlay.target, (u64)overlay.offset, {}, overlay.sha256, overlay.expected_sha256,
                             package.id,     overlay.feature};
    std::string fault;
    if (read_file_bytes(overlay.file, entry.payload, fault) &&
        (entry.payload.size() != overlay.payload_size ||
         sha256_of(entry.payload.data(), entry.payload.size()) != overlay.sha256))
        fault = "overlay payload changed after installation";
    if (fault.empty())
        plan.disc_overlays.push_back(std::move(entry));
    else
        plan.errors.push_back(fmt::format("{}/{}: {}", package.id, overlay.feature, fault));
}

static void add_resource(ModPlan& plan, const ModPackage& package, const ModSelection& selection,
                         const ModResource& resource) {
    if (!is_feature_on(package, selection, resource.feature)) return;
    const ModFeatureSelection* choice = find_feature_selection(package, selection, resource.feature);
    if (choice && choice->resources.contains(resource.id) && !choice->resources.at(resource.id).empty())
        plan.resources.push_back(
            {package.id, resource.feature, resource.id, choice->resources.at(resource.id)});
    else if (resource.required)
        plan.errors.push_back(fmt::format("{}/{}: required resource not selected: {}", package.id,
                                          resource.feature, resource.id));
}

void add_payloads(Resolution& resolution, const ModPackage& package) {
    const ModSelection& selection = resolution.selection_of(package.id);
    ModPlan& plan = resolution.plan;
    if (is_legacy_package(package) && selection.enabled)
        for (const ModDerivedDisc& disc : package.derived_discs)
            if (conditions_hold(package, selection, package.features[0].id, disc.conditions))
                plan.derived_discs.push_back({disc.kind, disc.patch, disc.patch_sha256, (u64)disc.output_size,
                                              disc.output_sha256, package.id});
    for (const ModOverlay* overlay : live_entries(package, selection, package.overlays))
        if (other_feature_agrees(resolution, *overlay)) add_overlay(plan, package, *overlay);
    for (const ModPlugin* plugin : live_entries(package, selection, package.plugins))
        if (is_mod_plugin_usable && is_mod_plugin_usable(plugin->id))
            plan.active_features.push_back({plugin->id, package.id, plugin->feature});
        else
            plan.errors.push_back(fmt::format("{}/{}: trusted plugin is unavailable: {}", package.id,
                                              plugin->feature, plugin->id));
    for (const ModResource& resource : package.resources) add_resource(plan, package, selection, resource);
}
