// The manifest's rules between features: orders of numbers, features that need another one of the same
// package (constraints) or of a different package (requirements).
#include "mods/packages/manifest_reader.h"
#include "mods/packages/versions.h"

#include <algorithm>

using VantrelV4::ModConstraint;
using VantrelV4::ModPackage;

// Reads the two sections that tie features together and throws at the first rule that can't hold.
// read_constraints checks the owner and the kind, then passes the entry to one of two readers: one
// for a needed feature of the same package, one for an order among integer options. Both look
// names up in the package, so its features and options must be complete before. read_requirements
// handles needs that point to a different package, where only the form of the ids can be checked.
static void read_needed_feature(const toml::value& entry, const ModPackage& package,
                                ModConstraint& constraint) {
    require(package.format_version >= 4, "requires_feature constraints require format_version 4");
    constraint.kind = ModConstraintKind::requires_feature;
    constraint.requires_feature = read_text(entry, "requires_feature");
    require(find_feature(package, constraint.requires_feature),
            "requires_feature references unknown feature");
    constraint.requires_option = read_lenient(entry, "requires_option", "");
    constraint.requires_value = read_lenient(entry, "requires_value", "");
    require(constraint.requires_option.empty() == constraint.requires_value.empty(),
            "requires_feature option constraint requires both requires_option and requires_value");
    // Without an option, the entry asks for the feature alone. Both fields are known to be empty
    // here, since one without the other has just been refused.
    if (constraint.requires_option.empty()) return;
    // Looked up under the feature that is needed, not under the one that owns the constraint.
    const ModOption* option =
        find_feature_option(package.options, constraint.requires_feature, constraint.requires_option);
    require(option, "requires_feature references unknown option");
    require(option_accepts_value(*option, constraint.requires_value),
            "requires_feature references invalid option value");
}

static void read_order(const toml::value& entry, const ModPackage& package, ModConstraint& constraint) {
    std::string direction = read_text(entry, "direction");
    constraint.options = toml::find<std::vector<std::string>>(entry, "options");
    require(direction == "nondecreasing" || direction == "nonincreasing",
            "ordered_integer direction must be nondecreasing or nonincreasing");
    // For "nondecreasing" nothing is assigned, so this relies on that being the default direction.
    if (direction == "nonincreasing") constraint.direction = ModOrderDirection::nonincreasing;
    const auto& ids = constraint.options;
    require(ids.size() >= 2, "ordered_integer requires at least two options");
    for (auto id = ids.begin(); id != ids.end(); ++id) {
        const ModOption* option = find_feature_option(package.options, constraint.feature, *id);
        require(option && option->type == ModOptionType::integer,
                "ordered_integer must reference same-feature integer options");
        // Searches only the ids before this one, and the search ends at the current position if
        // none is equal. For a, b, a the third search stops at position 0 instead of 2 and throws.
        require(std::find(ids.begin(), id, *id) == id, "ordered_integer contains a duplicate option");
    }
    // Uses the look-up's result without a test for null, which holds only because the loop above
    // has found every id. Keep it behind that loop.
    auto default_of = [&](const std::string& id) {
        return find_feature_option(package.options, constraint.feature, id)->default_value;
    };
    std::string reason;
    // A call of its own, because it fills in the reason that the message is joined from. Inside
    // one call to require, the order of the two arguments would not be fixed.
    bool holds = ordered_integer_holds(package, constraint, default_of, reason);
    require(holds, "constraint defaults are invalid: " + reason);
}

void read_constraints(const toml::value& manifest, ModPackage& package) {
    require(!find_key(manifest, "constraint") || package.format_version >= 3,
            "constraints require format_version 3");
    for (const toml::value& entry : find_entries(manifest, "constraint")) {
        ModConstraint constraint;
        // Read straight from the entry instead of through read_owner, so a legacy package has to
        // name the feature as well.
        constraint.feature = read_text(entry, "feature");
        std::string kind = read_text(entry, "kind");
        require(find_feature(package, constraint.feature), "constraint references unknown feature");
        // Must come before the choice below, which treats every kind other than "ordered_integer"
        // as a needed feature.
        require(kind == "requires_feature" || kind == "ordered_integer", "unknown constraint kind");
        (kind == "ordered_integer" ? read_order : read_needed_feature)(entry, package, constraint);
        package.constraints.push_back(std::move(constraint));
    }
}

static ModRequirement read_requirement(const toml::value& entry, const ModPackage& package) {
    require_known_fields(
        entry, "requirement",
        {"feature", "package", "version", "requires_feature", "when_option", "when_value", "when"});
    ModRequirement requirement;
    requirement.feature = read_owner(entry, package, "requirement");
    requirement.package = read_text(entry, "package");
    requirement.requires_feature = read_text(entry, "requires_feature");
    // A missing version becomes "*", while one that is given but empty is refused below. No other
    // check of its syntax is made here.
    requirement.version = read_lenient(entry, "version", "*");
    require(is_valid_mod_id(requirement.package) && is_valid_mod_id(requirement.requires_feature),
            "requirement references an invalid id");
    // Compares with the package's own id, which must therefore be read before this section.
    require(requirement.package != package.id,
            "requirement names its own package; use a requires_feature [[constraint]] instead");
    require(!requirement.version.empty(), "requirement version is empty");
    // The conditions refer to options of the owning feature in this package, not to options of the
    // package that is required.
    requirement.conditions =
        read_entry_conditions(entry, package.options, requirement.feature, "requirement");
    return requirement;
}

void read_requirements(const toml::value& manifest, ModPackage& package) {
    if (!find_key(manifest, "requirement")) return;
    // Checked only if the section is present, and before the format, so a legacy package gets the
    // message about ownership first.
    require(!is_legacy_package(package), "requirements require explicit [[feature]] ownership");
    require(package.format_version >= 7, "requirements require format_version 7");
    for (const toml::value& entry : find_entries(manifest, "requirement"))
        package.requirements.push_back(read_requirement(entry, package));
}
