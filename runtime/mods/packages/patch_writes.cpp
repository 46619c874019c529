// Turns a package's patches into bytes, with the values that the player chose.
#include "mods/packages/options.h"
#include "mods/packages/resolution.h"

#include <fmt/format.h>

#include <algorithm>

using VantrelV4::ModPackage;
using VantrelV4::ModSelection;

static bool compare(i64 a, ModCompareOp op, i64 b) {
    switch (op) {
    case ModCompareOp::eq: return a == b;
    case ModCompareOp::ne: return a != b;
    case ModCompareOp::lt: return a < b;
    case ModCompareOp::le: return a <= b;
    case ModCompareOp::gt: return a > b;
    case ModCompareOp::ge: return a >= b;
    }
    return false;
}

// The bytes for an option's value, placed from `offset` on; none when the value doesn't fit.
static std::vector<ModPlanField> encode_value(const std::string& text, i64 addend, ModValueEncoding encoding,
                                              i64 offset) {
    std::optional<i64> value = parse_canonical_integer(text);
    i64 sum = 0;
    if (!value || __builtin_add_overflow(*value, addend, &sum)) return {};
    const i64 most = encoding == ModValueEncoding::u8      ? 0xFF
                     : encoding == ModValueEncoding::u16le ? 0xFFFF
                                                           : 0xFFFFFFFF;
    if (sum < 0 || sum > most) return {};
    const u64 at = (u64)offset;
    const u8 bytes[] = {(u8)sum, (u8)(sum >> 8), (u8)(sum >> 16), (u8)(sum >> 24)};
    switch (encoding) {
    case ModValueEncoding::u8: return {{at, {bytes[0]}}};
    case ModValueEncoding::u16le: return {{at, {bytes[0], bytes[1]}}};
    case ModValueEncoding::u32le: return {{at, {bytes[0], bytes[1], bytes[2], bytes[3]}}};
    case ModValueEncoding::mips_lui_ori_u32: // the immediates alone, never the instructions
        return {{at, {bytes[2], bytes[3]}}, {at + 4, {bytes[0], bytes[1]}}};
    }
    return {};
}

static bool already_there(const ModPlanField& field, const std::vector<u8>& expected) {
    return std::equal(field.bytes.begin(), field.bytes.end(), expected.begin() + (i64)field.offset);
}

static bool stays_out_as_default(const ModPackage& package, const ModSelection& selection,
                                 const ModPatch& patch) {
    const ModReplaceFrom& from = patch.replace_from;
    const ModOption* option = find_feature_option(package.options, patch.feature, from.option);
    return option && from.omit_when_default &&
           effective_option_value(package, selection, patch.feature, from.option) == option->default_value;
}

// Each of the two answers whether there is anything to write.
static bool fill_from_option(ModPlan& plan, const ModPackage& package, const ModSelection& selection,
                             const ModPatch& patch, ModPlanWrite& write) {
    const ModReplaceFrom& from = patch.replace_from;
    if (stays_out_as_default(package, selection, patch)) return false;
    const std::string value = effective_option_value(package, selection, patch.feature, from.option);
    const std::vector<ModPlanField> parts = encode_value(value, from.addend, from.encoding, from.offset);
    if (parts.empty()) {
        plan.errors.push_back(fmt::format("{}/{}: could not encode replace_from option {}", package.id,
                                          patch.feature, from.option));
        return false;
    }
    write.replacement = patch.expected;
    for (const ModPlanField& part : parts)
        std::copy(part.bytes.begin(), part.bytes.end(), write.replacement.begin() + (i64)part.offset);
    return from.omit_when_default || write.replacement != patch.expected;
}

static bool fill_fields(ModPlan& plan, const ModPackage& package, const ModSelection& selection,
                        const ModPatch& patch, ModPlanWrite& write) {
    for (const ModPatchField& field : patch.fields) {
        std::vector<ModPlanField> parts{{(u64)field.offset, field.replace}};
        if (field.replace.empty())
            parts = encode_value(effective_option_value(package, selection, patch.feature, field.option),
                                 field.addend, field.encoding, field.offset);
        if (parts.empty()) {
            plan.errors.push_back(fmt::format("{}/{}: could not encode sparse field option {}", package.id,
                                              patch.feature, field.option));
            return false;
        }
        for (ModPlanField& part : parts)
            if (!already_there(part, patch.expected)) write.fields.push_back(std::move(part));
    }
    std::sort(write.fields.begin(), write.fields.end(),
              [](const ModPlanField& a, const ModPlanField& b) { return a.offset < b.offset; });
    return !write.fields.empty();
}

static bool integer_condition_holds(const ModPackage& package, const ModSelection& selection,
                                    const ModPatch& patch) {
    if (!patch.has_when_integer) return true;
    const ModWhenInteger& when = patch.when_integer;
    std::optional<i64> value =
        parse_canonical_integer(effective_option_value(package, selection, patch.feature, when.option));
    return value && compare(*value, when.op, when.value);
}

struct Part {
    ModPlanField field;
    bool is_value; // of an option
};

// What the patch puts in place, whether it applies or not.
static std::vector<Part> parts_of(const ModPackage& package, const ModSelection& selection,
                                  const ModPatch& patch) {
    std::vector<Part> parts;
    const auto add_value = [&](const std::string& option, i64 addend, ModValueEncoding encoding, i64 offset) {
        const std::string value = effective_option_value(package, selection, patch.feature, option);
        for (ModPlanField& field : encode_value(value, addend, encoding, offset))
            parts.push_back({std::move(field), true});
    };
    const ModReplaceFrom& from = patch.replace_from;
    if (!from.option.empty()) add_value(from.option, from.addend, from.encoding, from.offset);
    if (!patch.replace.empty()) parts.push_back({{0, patch.replace}, false});
    for (const ModPatchField& field : patch.fields)
        if (field.replace.empty())
            add_value(field.option, field.addend, field.encoding, field.offset);
        else
            parts.push_back({{(u64)field.offset, field.replace}, false});
    return parts;
}

// An option decides through its value, or through whether the patch applies at all.
static void add_choice(ModPlan& plan, const ModPackage& package, const ModSelection& selection,
                       const ModPatch& patch) {
    if (patch.target != ModPatchTarget::main_exe || !is_feature_on(package, selection, patch.feature)) return;
    const bool conditional = !patch.conditions.empty() || patch.has_when_integer,
               applies = conditions_hold(package, selection, patch.feature, patch.conditions) &&
                         integer_condition_holds(package, selection, patch) &&
                         !stays_out_as_default(package, selection, patch);
    ModPlanChoice choice{(u32)patch.address, patch.expected, patch.expected,
                         std::vector<bool>(patch.expected.size())};
    bool any = false;
    for (const Part& part : parts_of(package, selection, patch))
        for (size_t i = 0; i < part.field.bytes.size(); i++) {
            const size_t at = part.field.offset + i;
            const u8 byte = part.field.bytes[i];
            if (applies) choice.wanted[at] = byte;
            if (part.is_value || (conditional && byte != patch.expected[at])) any = choice.open[at] = true;
        }
    if (any) plan.choices.push_back(std::move(choice));
}

void add_patch_writes(Resolution& resolution, const ModPackage& package) {
    const ModSelection& selection = resolution.selection_of(package.id);
    ModPlan& plan = resolution.plan;
    for (const ModPatch* patch : live_entries(package, selection, package.patches)) {
        if (!integer_condition_holds(package, selection, *patch)) continue;
        ModPlanWrite write{patch->target, patch->address, patch->expected, {}, {},
                           package.id,    patch->feature};
        bool needed = true;
        if (!patch->fields.empty())
            needed = fill_fields(plan, package, selection, *patch, write);
        else if (!patch->replace_from.option.empty())
            needed = fill_from_option(plan, package, selection, *patch, write);
        else
            write.replacement = patch->replace;
        if (needed) plan.writes.push_back(std::move(write));
    }
    for (const ModPatch& patch : package.patches) add_choice(plan, package, selection, patch);
}
