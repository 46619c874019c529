// Look-ups and rules that reading a manifest and resolving a selection share.
#include "mods/packages/options.h"

#include <algorithm>
#include <charconv>

const ModFeature* find_feature(const VantrelV4::ModPackage& package, const std::string& id) {
    for (const ModFeature& feature : package.features)
        if (feature.id == id) return &feature;
    return nullptr;
}

bool is_legacy_package(const VantrelV4::ModPackage& package) {
    return package.features.size() == 1 && package.features[0].legacy;
}

const ModOption* find_feature_option(const std::vector<ModOption>& options, const std::string& feature,
                                     const std::string& id) {
    for (const ModOption& option : options)
        if (option.id == id && option.feature == feature) return &option;
    return nullptr;
}

std::optional<i64> parse_canonical_integer(std::string_view text) {
    i64 value = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || std::to_string(value) != text) return {};
    return value;
}

// The difference may need all 64 bits.
bool is_on_step(i64 value, i64 min, i64 step) { return step > 0 && ((u64)value - (u64)min) % (u64)step == 0; }

bool option_accepts_value(const ModOption& option, const std::string& value) {
    if (option.type == ModOptionType::boolean) return value == "true" || value == "false";
    if (option.type == ModOptionType::choice)
        return std::any_of(option.choices.begin(), option.choices.end(),
                           [&](const ModOptionChoice& choice) { return choice.value == value; });
    std::optional<i64> number = parse_canonical_integer(value);
    return number && *number >= option.min && *number <= option.max &&
           is_on_step(*number, option.min, option.step);
}

bool ordered_integer_holds(const VantrelV4::ModPackage& package, const VantrelV4::ModConstraint& constraint,
                           const std::function<std::string(const std::string& option)>& value_of,
                           std::string& reason) {
    if (constraint.kind != ModConstraintKind::ordered_integer) return false;
    auto label = [&](const std::string& id) {
        const ModOption* option = find_feature_option(package.options, constraint.feature, id);
        return option ? option->label : id;
    };
    bool rising = constraint.direction == ModOrderDirection::nondecreasing;
    for (size_t i = 1; i < constraint.options.size(); i++) {
        const std::string &first = constraint.options[i - 1], &second = constraint.options[i];
        std::optional<i64> a = parse_canonical_integer(value_of(first));
        std::optional<i64> b = parse_canonical_integer(value_of(second));
        if (!a || !b) {
            reason = "constraint references a non-integer value";
            return false;
        }
        if (rising ? *a > *b : *a < *b) {
            reason = label(first) + " must be " + (rising ? "less" : "greater") + " than or equal to " +
                     label(second);
            return false;
        }
    }
    return true;
}
