// Finds entries of a plan that would fight over the same bytes or the same code. The later one goes, with an
// error; of two that are alike, one stays.
#include "mods/packages/plan_names.h"
#include "mods/packages/resolution.h"

#include <algorithm>
#include <optional>
#include <span>

#include <fmt/format.h>

struct Stretch {
    u64 begin;
    std::span<const u8> bytes;
    u64 end() const { return begin + bytes.size(); }
};
using Stretches = std::vector<Stretch>; // ascending, without overlaps

// The console's memory shows at several addresses.
static u64 begin_of(const ModPlanWrite& write) {
    return write.target == ModPatchTarget::main_exe ? write.address & 0x1FFFFFFF : (u64)write.address;
}

static Stretches guarded_bytes(const ModPlanWrite& write) { return {{begin_of(write), write.expected}}; }

static Stretches owned_bytes(const ModPlanWrite& write) {
    if (write.fields.empty()) return {{begin_of(write), write.replacement}};
    Stretches owned;
    for (const ModPlanField& field : write.fields)
        owned.push_back({begin_of(write) + field.offset, field.bytes});
    return owned;
}

// The lowest address that both cover with different bytes.
static std::optional<u64> first_difference(const Stretches& left, const Stretches& right) {
    for (size_t i = 0, j = 0; i < left.size() && j < right.size();) {
        const Stretch &a = left[i], &b = right[j];
        const u64 begin = std::max(a.begin, b.begin), end = std::min(a.end(), b.end());
        for (u64 at = begin; at < end; at++)
            if (a.bytes[at - a.begin] != b.bytes[at - b.begin]) return at;
        a.end() <= b.end() ? i++ : j++;
    }
    return {};
}

template <class Entry, class Other>
static void record_conflict(ModPlan& plan, const char* what, const std::string& subject, const Entry& entry,
                            const Other& other) {
    plan.errors.push_back(fmt::format("{}/{} {} {} with {}/{}", entry.package_id, entry.feature_id, what,
                                      subject, other.package_id, other.feature_id));
    plan.problems.push_back({plan.errors.back(), subject, entry.package_id, entry.feature_id,
                             other.package_id, other.feature_id});
}

static std::string location(ModPatchTarget target, u64 address) {
    return fmt::format("{}:0x{:x}-0x{:x}", target_name(target), address, address + 1);
}

static bool accept(ModPlan& plan, const ModPlanActiveFeature& entry,
                   const std::vector<ModPlanActiveFeature>& accepted) {
    for (const ModPlanActiveFeature& other : accepted) {
        if (other.key != entry.key) continue;
        if (other.package_id != entry.package_id || other.feature_id != entry.feature_id)
            record_conflict(plan, "collides at", "plugin:" + entry.key, entry, other);
        return false;
    }
    return true;
}

static bool is_well_formed(const ModPlanWrite& write) {
    if (write.expected.empty()) return false;
    if (write.fields.empty()) return write.replacement.size() == write.expected.size();
    u64 end = 0, size = write.expected.size();
    for (const ModPlanField& field : write.fields) {
        if (field.bytes.empty() || field.offset < end || field.offset > size ||
            field.bytes.size() > size - field.offset)
            return false;
        end = field.offset + field.bytes.size();
    }
    return write.replacement.empty();
}

static bool accept(ModPlan& plan, const ModPlanWrite& write, const std::vector<ModPlanWrite>& accepted) {
    if (!is_well_formed(write)) {
        plan.errors.push_back(
            fmt::format("{}/{}: resolver emitted invalid write", write.package_id, write.feature_id));
        return false;
    }
    const u64 begin = begin_of(write);
    const auto place = [&](u64 at) { return location(write.target, at - begin + (u64)write.address); };
    for (const ModPlanWrite& other : accepted) {
        const u64 other_begin = begin_of(other);
        if (other.target != write.target || begin >= other_begin + other.expected.size() ||
            other_begin >= begin + write.expected.size())
            continue;
        if (begin == other_begin && write.expected == other.expected &&
            write.replacement == other.replacement && write.fields == other.fields)
            return false;
        if (auto at = first_difference(guarded_bytes(other), guarded_bytes(write))) {
            record_conflict(plan, "has an incompatible guard at", place(*at), write, other);
            return false;
        }
        if (auto at = first_difference(owned_bytes(other), owned_bytes(write))) {
            record_conflict(plan, "collides at", place(*at), write, other);
            return false;
        }
    }
    return true;
}

static bool accept(ModPlan& plan, const ModPlanDiscOverlay& overlay,
                   const std::vector<ModPlanDiscOverlay>& accepted) {
    const Stretches covered{{overlay.offset, overlay.payload}};
    auto collides = [&](const auto& other, const Stretches& bytes) {
        if (other.target != overlay.target) return false;
        std::optional<u64> at = first_difference(bytes, covered);
        if (at) record_conflict(plan, "collides at", location(overlay.target, *at), overlay, other);
        return at.has_value();
    };
    for (const ModPlanWrite& write : plan.writes)
        if (collides(write, owned_bytes(write))) return false;
    for (const ModPlanDiscOverlay& other : accepted) {
        if (collides(other, {{other.offset, other.payload}})) return false;
        if (other.target == overlay.target && other.offset == overlay.offset &&
            other.payload.size() == overlay.payload.size() &&
            other.expected_sha256 == overlay.expected_sha256)
            return false;
    }
    return true;
}

template <class Entry> static void keep_accepted(ModPlan& plan, std::vector<Entry>& entries) {
    std::vector<Entry> accepted;
    for (Entry& entry : entries)
        if (accept(plan, entry, accepted)) accepted.push_back(std::move(entry));
    entries = std::move(accepted);
}

void settle_collisions(ModPlan& plan) {
    if (plan.derived_discs.size() > 1) {
        std::string providers;
        for (const ModPlanDerivedDisc& disc : plan.derived_discs)
            providers += (providers.empty() ? "" : ", ") + disc.package_id;
        plan.errors.push_back("more than one derived-disc provider is active: " + providers);
    }
    keep_accepted(plan, plan.active_features);
    keep_accepted(plan, plan.writes);
    keep_accepted(plan, plan.disc_overlays);
}
