// Typed look-ups in a manifest, and the parts that entries of several sections have in common.
#include "mods/packages/manifest_reader.h"

#include <algorithm>

// Gives the section readers look-ups and checks that throw instead of answering an error, so they
// can run straight down without testing results. Conditions can be written in two ways, which are
// merged into one set before each is checked against the options of the owning feature.
std::string read_text(const toml::value& table, const char* key) {
    return toml::find<std::string>(table, key);
}

i64 read_integer(const toml::value& table, const char* key) { return toml::find(table, key).as_integer(); }

// The message is built even when the test holds, so it must not depend on the very thing that is
// being tested.
void require(bool holds, const std::string& message) {
    if (!holds) throw std::runtime_error(message);
}

void require_known_fields(const toml::value& table, const char* what,
                          std::initializer_list<const char*> known) {
    std::string unknown; // the first in the alphabet: the library's tables have no order
    for (const auto& [key, value] : table.as_table())
        if (std::find(known.begin(), known.end(), key) == known.end() && (unknown.empty() || key < unknown))
            unknown = key;
    require(unknown.empty(), std::string(what) + " has unknown field: " + unknown);
}

std::string read_owner(const toml::value& entry, const VantrelV4::ModPackage& package, const char* what) {
    // A legacy entry's own feature field is not read. The name still has to be found, so the
    // package needs a feature called "legacy" by then.
    std::string feature = is_legacy_package(package) ? "legacy" : read_text(entry, "feature");
    require(find_feature(package, feature), std::string(what) + " references unknown feature");
    return feature;
}

ModConditions read_entry_conditions(const toml::value& entry, const std::vector<ModOption>& options,
                                    const std::string& feature, const std::string& what) {
    ModConditions conditions;
    std::string option, value;
    read_optional(entry, "when_option", option);
    read_optional(entry, "when_value", value);
    require(option.empty() == value.empty(), what + " condition requires both when_option and when_value");
    if (!option.empty()) conditions[option] = value;

    std::map<std::string, std::string> more;
    read_optional(entry, "when", more);
    // emplace keeps a value that is already there, so repeating a condition with the same value is
    // harmless, while a different value for the same option throws.
    for (const auto& [id, wanted] : more)
        require(conditions.emplace(id, wanted).first->second == wanted,
                what + " has conflicting conditions for " + id);

    for (const auto& [id, wanted] : conditions) {
        const ModOption* found = find_feature_option(options, feature, id);
        require(found, what + " references unknown option");
        require(option_accepts_value(*found, wanted), what + " condition has invalid option value");
    }
    return conditions;
}
