// A plan as text. Its digest tells plans apart, and names what is kept for them: the form never changes.
#include "mods/packages/plan_names.h"
#include "mods/packages/resolution.h"

#include <fmt/format.h>

using VantrelV4::ModPackage;

static std::string hex_text(const std::vector<u8>& bytes) {
    std::string text;
    for (u8 byte : bytes) text += fmt::format("{:02x}", byte);
    return text;
}

static std::string package_text(const ModPackage& package, const VantrelV4::ModSelection& selection) {
    std::string text = fmt::format("{}@{}\n", package.id, package.version);
    for (const ModFeature& feature : package.features) {
        bool on = is_feature_on(package, selection, feature.id);
        text += fmt::format("feature:{}={}\n", feature.id, on ? "enabled" : "disabled");
        for (const ModOption& option : package.options)
            if (option.feature == feature.id)
                text += fmt::format("feature:{}:{}={}\n", feature.id, option.id,
                                    effective_option_value(package, selection, feature.id, option.id));
    }
    return text;
}

static std::string write_text(const ModPlanWrite& write) {
    const std::string owner = fmt::format(":{}:{}\n", write.package_id, write.feature_id);
    const std::string place = fmt::format("{}@{:x}:", target_name(write.target), write.address);
    if (write.fields.empty())
        return place + hex_text(write.expected) + ">" + hex_text(write.replacement) + owner;
    std::string text = "sparse_" + place + "guard=" + hex_text(write.expected) + ":owned=";
    for (const ModPlanField& field : write.fields)
        text += fmt::format("{:x}={},", field.offset, hex_text(field.bytes));
    return text + owner;
}

std::string plan_text(const ModPlan& plan, const std::string& disc_fingerprint) {
    std::string text = "source_disc=" + disc_fingerprint + "\n";
    for (const ModPackage* package : plan.packages) {
        auto chosen = plan.selection.find(package->id);
        text += package_text(*package,
                             chosen == plan.selection.end() ? VantrelV4::ModSelection() : chosen->second);
    }
    for (const ModPlanWrite& write : plan.writes) text += write_text(write);
    for (const ModPlanDiscOverlay& overlay : plan.disc_overlays)
        text += fmt::format("{}_overlay@{:x}:{}:{}:{}:{}\n", target_name(overlay.target), overlay.offset,
                            overlay.sha256, overlay.expected_sha256, overlay.package_id, overlay.feature_id);
    for (const ModPlanDerivedDisc& disc : plan.derived_discs)
        text += fmt::format("derived_disc:{}:{}:{}:{}:{}\n", disc.kind, disc.patch_sha256, disc.output_size,
                            disc.output_sha256, disc.package_id);
    for (const ModPlanActiveFeature& feature : plan.active_features)
        text += fmt::format("plugin:{}:{}:{}\n", feature.key, feature.package_id, feature.feature_id);
    for (const ModPlanResource& resource : plan.resources)
        text += fmt::format("resource:{}:{}:{}={}\n", resource.package_id, resource.feature_id,
                            resource.resource_id, resource.path.string());
    return text;
}
