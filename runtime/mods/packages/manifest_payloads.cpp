// The manifest's files that cover a part of the disc, its calls for code of this program, and the discs that
// it derives. A payload is checked against its digest here, then dropped: whoever applies it reads it again.
#include "mods/packages/manifest_reader.h"

#include "base/checksums.h"
#include "mods/packages/payload_files.h"
#include "mods/packages/versions.h"

#include <algorithm>

using VantrelV4::ModPackage;

// For a path that was found safe. Without its ".." no link inside the package can lead
// elsewhere through them.
static std::filesystem::path inside_package(const ModPackage& package, const std::string& path) {
    // Joining with an absolute path would drop the package's directory, so both callers test the
    // path with is_safe_relative_path first. An inner "data/x/../a.bin" becomes "data/a.bin" by
    // text alone, without a look at the disk.
    return package.directory / std::filesystem::path(path).lexically_normal();
}

// Only the form of the two ids is checked. Whether such a package or feature exists is not looked
// up here, so an unknown name passes.
static void read_when_feature(const toml::value& entry, const ModPackage& package, ModOverlay& overlay) {
    const toml::value* table = find_key(entry, "when_feature");
    if (!table) return;
    require(package.format_version >= 4, "overlay when_feature requires format_version 4");
    require_known_fields(*table, "overlay when_feature", {"package", "feature", "enabled"});
    overlay.has_when_feature = true;
    ModWhenFeature& when = overlay.when_feature;
    // All three fields are required, since each look-up throws if its key is missing. The values
    // are assigned by position, so they must follow the order of the struct's members.
    when = {read_text(*table, "package"), read_text(*table, "feature"), toml::find<bool>(*table, "enabled")};
    require(is_valid_mod_id(when.package) && is_valid_mod_id(when.feature),
            "overlay when_feature references an invalid id");
}

// Needs the overlay's target, offset, file and sha256, so read_overlay calls it after these are
// set and their form is checked. Of the payload only its size is kept.
static void check_payload(ModOverlay& overlay) {
    std::vector<u8> payload;
    std::string error;
    bool read = read_file_bytes(overlay.file, payload, error);
    require(read, error);
    // Also needed for the sum below: with offset 0 and no bytes, the position of the last byte
    // would wrap around to a huge number.
    require(!payload.empty(), "overlay payload is empty");
    require(sha256_of(payload.data(), payload.size()) == overlay.sha256, "overlay payload checksum failed");
    overlay.payload_size = payload.size();
    // An overlay may cross sectors, unlike a patch, so it is the sector of the last byte that
    // counts. With 2048-byte sectors, 100 bytes at offset 2000 end at byte 2099, in sector 1.
    u64 last = (u64)overlay.offset + payload.size() - 1;
    require(last / (u64)sector_bytes(overlay.target) <= (u64)LAST_SECTOR,
            "overlay LBA exceeds runtime index range");
}

static ModOverlay read_overlay(const toml::value& entry, const ModPackage& package) {
    ModOverlay overlay;
    overlay.feature = read_owner(entry, package, "overlay");
    std::string target = read_text(entry, "target");
    // The short name "disc", which patches accept, is refused here.
    require(target == "disc_raw" || target == "disc_user", "overlay target must be disc_raw or disc_user");
    overlay.target = target == "disc_raw" ? ModPatchTarget::disc_raw : ModPatchTarget::disc_user;
    overlay.offset = read_integer(entry, "offset");
    // Must hold before check_payload casts the offset to unsigned, where a negative one would turn
    // into a huge position.
    require(overlay.offset >= 0, "overlay offset is negative");
    std::string file = read_text(entry, "file");
    require(is_safe_relative_path(file), "overlay file path is unsafe");
    overlay.file = inside_package(package, file);
    overlay.sha256 = read_text(entry, "sha256");
    // Optional and only checked for its form here; unlike sha256 it is not compared with the
    // payload.
    read_optional(entry, "expected_sha256", overlay.expected_sha256);
    require(is_sha256_text(overlay.sha256) &&
                (overlay.expected_sha256.empty() || is_sha256_text(overlay.expected_sha256)),
            "overlay hashes must be lowercase SHA-256");
    check_payload(overlay);
    overlay.order = read_lenient(entry, "order", (i64)package.overlays.size());
    overlay.conditions = read_entry_conditions(entry, package.options, overlay.feature, "overlay");
    read_when_feature(entry, package, overlay);
    return overlay;
}

void read_overlays(const toml::value& manifest, ModPackage& package) {
    // Leaves before the ownership rule, so a legacy package without overlays is not refused.
    if (!find_key(manifest, "overlay")) return;
    require(!is_legacy_package(package), "disc overlays require explicit [[feature]] ownership");
    for (const toml::value& entry : find_entries(manifest, "overlay"))
        package.overlays.push_back(read_overlay(entry, package));
    // One target without an exact digest is enough to refuse a package that has overlays. The
    // package's targets must therefore be read before this section.
    bool exact = std::all_of(package.targets.begin(), package.targets.end(),
                             [](const ModTarget& target) { return is_sha256_text(target.disc_sha256); });
    require(package.overlays.empty() || exact,
            "feature disc overlays require an exact disc_sha256 on every [[target]]");
}

void read_plugins(const toml::value& manifest, ModPackage& package) {
    if (!find_key(manifest, "plugin")) return;
    require(!is_legacy_package(package), "plugins require explicit [[feature]] ownership");
    // Both gates stand behind the test for the section, so older formats pass as long as they list
    // no plugins.
    require(package.format_version >= 5, "plugins require format_version 5");
    for (const toml::value& entry : find_entries(manifest, "plugin")) {
        ModPlugin plugin;
        plugin.feature = read_owner(entry, package, "plugin");
        plugin.id = read_text(entry, "id");
        // Checks the id's form only; this reader doesn't look up whether there is code for it.
        require(is_valid_mod_id(plugin.id), "invalid plugin id");
        // The default is the number of plugins read so far, which is the entry's position in the
        // manifest.
        plugin.order = read_lenient(entry, "order", (i64)package.plugins.size());
        plugin.conditions = read_entry_conditions(entry, package.options, plugin.feature, "plugin");
        package.plugins.push_back(std::move(plugin));
    }
}

static ModDerivedDisc read_derived_disc(const toml::value& entry, const ModPackage& package) {
    ModDerivedDisc disc;
    // The kind may be left out, but a given one has to be the same as the default, as the test
    // below shows.
    disc.kind = read_lenient(entry, "kind", "vcdiff");
    std::string patch = read_text(entry, "patch");
    disc.patch_sha256 = read_text(entry, "patch_sha256");
    disc.output_size = read_integer(entry, "output_size");
    disc.output_sha256 = read_text(entry, "output_sha256");
    require(disc.kind == "vcdiff", "derived_disc kind must be vcdiff");
    require(is_safe_relative_path(patch), "derived_disc patch path is unsafe");
    require(is_sha256_text(disc.patch_sha256) && is_sha256_text(disc.output_sha256),
            "derived_disc hashes must be lowercase SHA-256");
    require(disc.output_size >= 1, "derived_disc output_size must be positive");
    // The owner is fixed instead of read from the entry, because read_derived_discs lets only
    // legacy packages get this far.
    disc.conditions = read_entry_conditions(entry, package.options, "legacy", "derived_disc");
    if (!disc.conditions.empty()) std::tie(disc.when_option, disc.when_value) = *disc.conditions.begin();
    disc.patch = inside_package(package, patch);
    // Only the file's presence is checked. Its digest is not computed here, in contrast to an
    // overlay's payload; patch_sha256 is just stored.
    require(std::filesystem::is_regular_file(disc.patch), "derived_disc patch asset is missing: " + patch);
    return disc;
}

void read_derived_discs(const toml::value& manifest, ModPackage& package) {
    if (!find_key(manifest, "derived_disc")) return;
    // The reverse of the gate for overlays and plugins, so no package can pass with both this
    // section and one of those.
    require(is_legacy_package(package),
            "derived_disc is a legacy conversion artifact and may not be used by feature-style packages");
    for (const toml::value& entry : find_entries(manifest, "derived_disc"))
        package.derived_discs.push_back(read_derived_disc(entry, package));
}
