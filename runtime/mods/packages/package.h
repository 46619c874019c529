// What one version of a mod package says about itself: the records that its manifest.toml is read into. Lists
// keep the order of the file.
#pragma once

#include "base/types.h"

#include <filesystem>
#include <map>
#include <string>
#include <vector>

using ModConditions = std::map<std::string, std::string>; // option of the entry's own feature -> its value

enum class ModChannel : i32 { stable, experimental, developer };

struct ModAuthorLink {
    std::string name, url;
};

struct ModTarget {
    std::string game_id;
    std::string exe_sha256, disc_sha256; // empty: any
};

struct ModDependency {
    std::string id;
    std::string version; // a constraint
};

struct ModFeature {
    std::string id, name, author, description, group;
    ModChannel channel = ModChannel::stable;
    bool default_enabled = false;
    bool hidden = false;
    bool legacy = false; // stands for the whole of a package that names no features
};

enum class ModOptionType : i32 { boolean, choice, integer };

struct ModOptionChoice {
    std::string value, label;
};

// Values are texts: "true" or "false", one of the choices, or a decimal number.
struct ModOption {
    std::string feature, id, label, description, group;
    ModOptionType type = ModOptionType::boolean;
    std::string default_value;
    i64 min = 0, max = 0, step = 1;
    std::vector<ModOptionChoice> choices;
    std::string disabled_by; // a switch of the same feature
};

// A file or folder that the player provides.
struct ModResource {
    std::string feature, id, label, description, file_patterns, file_description;
    std::string format; // "file", "folder" or "directory"
    bool required = false;
};

enum class ModConstraintKind : i32 { ordered_integer, requires_feature };
enum class ModOrderDirection : i32 { nondecreasing, nonincreasing };

struct ModRequirement {
    std::string feature;
    std::string package, version, requires_feature; // the other package, a constraint on it, its feature
    ModConditions conditions;
};

enum class ModPatchTarget : i32 {
    main_exe,  // guest memory
    disc_raw,  // the image in sectors of 2352 bytes
    disc_user, // the 2048 bytes of user data of each sector, one after the other
};

enum class ModValueEncoding : i32 {
    u8,
    u16le,
    u32le,
    mips_lui_ori_u32, // the two immediates of an address or number loaded in halves
};

enum class ModCompareOp : i32 { eq, ne, lt, le, gt, ge };

struct ModReplaceFrom {
    std::string option; // empty: the patch has none
    ModValueEncoding encoding = ModValueEncoding::u8;
    i64 offset = 0;
    i64 addend = 0;
    bool omit_when_default = false;
};

struct ModWhenInteger {
    std::string option;
    ModCompareOp op = ModCompareOp::eq;
    i64 value = 0;
};

struct ModPatchField {
    i64 offset = 0;
    std::vector<u8> replace; // empty: the option's value
    std::string option;
    ModValueEncoding encoding = ModValueEncoding::u8;
    i64 addend = 0;
};

// A write that happens only where `expected` stands. Its new bytes come from one of `replace`,
// `replace_from` and `fields`.
struct ModPatch {
    std::string feature;
    ModPatchTarget target = ModPatchTarget::main_exe;
    i64 address = 0; // in guest memory, or bytes into the disc
    std::vector<u8> expected, replace;
    ModReplaceFrom replace_from;
    std::string when_option, when_value; // the first of `conditions`
    ModConditions conditions;
    bool has_when_integer = false;
    ModWhenInteger when_integer;
    std::vector<ModPatchField> fields;
    i64 order = 0;
};

struct ModWhenFeature {
    std::string package, feature;
    bool enabled = false;
};

// A file of the package that covers a part of the disc.
struct ModOverlay {
    std::string feature;
    ModPatchTarget target = ModPatchTarget::disc_raw;
    i64 offset = 0;
    std::filesystem::path file;
    std::string sha256;
    std::string expected_sha256; // of what it covers; empty: anything
    u64 payload_size = 0;
    ModConditions conditions;
    bool has_when_feature = false;
    ModWhenFeature when_feature;
    i64 order = 0;
};

// Code of this program that a feature switches on.
struct ModPlugin {
    std::string feature, id;
    ModConditions conditions;
    i64 order = 0;
};

// Makes another disc image out of the player's.
struct ModDerivedDisc {
    std::string kind;
    std::filesystem::path patch;
    std::string patch_sha256;
    i64 output_size = 0;
    std::string output_sha256;
    std::string when_option, when_value; // the first of `conditions`
    ModConditions conditions;
};

namespace VantrelV4 {

struct ModConstraint {
    std::string feature;
    ModConstraintKind kind = ModConstraintKind::ordered_integer;
    ModOrderDirection direction = ModOrderDirection::nondecreasing;
    std::vector<std::string> options;
    std::string requires_feature, requires_option, requires_value;
};

struct ModPackage {
    i32 format_version = 0;
    std::string id, version, name, author;
    std::vector<ModAuthorLink> author_links;
    std::string description, license, source_name, source_url;
    std::string resolver = "declarative";
    std::string save_compatibility = "shared";
    ModChannel channel = ModChannel::stable;
    std::filesystem::path directory;
    std::vector<ModTarget> targets;
    std::vector<ModDependency> dependencies;
    std::vector<std::string> conflicts;
    std::vector<ModFeature> features;
    std::vector<ModOption> options;
    std::vector<ModConstraint> constraints;
    std::vector<ModRequirement> requirements;
    std::vector<ModPatch> patches;
    std::vector<ModOverlay> overlays;
    std::vector<ModPlugin> plugins;
    std::vector<ModResource> resources;
    std::vector<ModDerivedDisc> derived_discs;
};

} // namespace VantrelV4

const ModFeature* find_feature(const VantrelV4::ModPackage& package, const std::string& id);
bool is_legacy_package(const VantrelV4::ModPackage& package);
