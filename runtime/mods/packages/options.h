// The options of a package's features: finding them, judging values, and the order that constraints
// ask of them.
#pragma once

#include "mods/packages/package.h"

#include <functional>
#include <optional>
#include <string_view>

const ModOption* find_feature_option(const std::vector<ModOption>& options, const std::string& feature,
                                     const std::string& id);

// A number written the one usual way: no '+', no leading zeros, no "-0".
std::optional<i64> parse_canonical_integer(std::string_view text);

// Whether `value` is a whole number of steps above `min`; `value` >= `min`.
bool is_on_step(i64 value, i64 min, i64 step);

bool option_accepts_value(const ModOption& option, const std::string& value);

// On failure `reason` says which two options are in the wrong order.
bool ordered_integer_holds(const VantrelV4::ModPackage& package, const VantrelV4::ModConstraint& constraint,
                           const std::function<std::string(const std::string& option)>& value_of,
                           std::string& reason);
