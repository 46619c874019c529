// What the program knows about mods: every package version in the mods folder (the catalogue) and what the
// player chose of them (the selection, kept in state.toml). Read once at start-up, on the main thread.
//
//   mods/bundled/ID/VERSION/manifest.toml     comes with the program
//   mods/installed/ID/VERSION/manifest.toml   the player's own; wins over the same version in bundled
//   mods/state.toml                           the selection
#pragma once

#include "mods/packages/package.h"

#include <functional>
#include <utility>

struct ModFeatureSelection {
    bool enabled = false;
    bool enabled_set = false; // else the feature's own default counts
    std::map<std::string, std::string> values;
    std::map<std::string, std::string> resources; // resource -> path
};

struct ModPlan; // mods/packages/plan.h

// An image's SHA-256 in lower-case digits, or empty. A disc takes seconds to read, so it is looked for only
// when a package asks.
class ImageFingerprint {
  public:
    ImageFingerprint(const char* text) : text(text) {}
    ImageFingerprint(std::string text) : text(std::move(text)) {}
    explicit ImageFingerprint(std::function<std::string()> find) : find(std::move(find)) {}
    const std::string& ask() const {
        if (find) text = std::exchange(find, nullptr)();
        return text;
    }
    const std::string& known() const { return text; } // empty while nobody has asked

  private:
    mutable std::function<std::string()> find;
    mutable std::string text;
};

namespace VantrelV4 {

// `enabled` and `values` count for a package that names no features, `features` for one that does.
struct ModSelection {
    bool enabled = false;
    std::string version; // empty: the highest
    std::map<std::string, std::string> values;
    std::map<std::string, ModFeatureSelection> features;
};

class ModPackageManager {
  public:
    using Versions = std::map<std::string, ModPackage>; // in the order of text: 1.10.0 before 1.9.0

    explicit ModPackageManager(std::filesystem::path root);
    void set_root(std::filesystem::path root); // forgets catalogue and selection

    // Each answers false with a reason in `error`, which may be null.
    bool load_catalog(std::string* error); // a bad package is only a warning
    bool load_state(std::string* error);
    bool save_state(std::string* error) const; // a start without it loses nothing that was on disk

    // False with the manifest's path and its first fault in `error`.
    static bool read_manifest(const std::filesystem::path& manifest, ModPackage& out, std::string* error);

    const ModPackage* find_package(const std::string& id, const std::string& version) const;
    std::vector<std::string> inactive_selections() const; // chosen packages that aren't there

    // What the selection means for this game.
    ModPlan resolve(const std::string& game_id, const ImageFingerprint& exe_fingerprint,
                    const ImageFingerprint& disc_fingerprint) const;

    std::filesystem::path mods_root;
    std::vector<std::string> catalog_warnings;
    std::vector<std::string> state_warnings; // choices that mean nothing to the package
    std::map<std::string, Versions> catalog;
    std::map<std::string, ModSelection> selections;

  private:
    void move_older_layout();
    bool scan_package_root(const std::filesystem::path& folder, std::string* error);
    void find_idle_choice(const std::string& package);
    void find_unknown_names();
    std::string state_text() const;
    std::string open_choices() const;
};

} // namespace VantrelV4

// An option's value as the player chose it, else its default; empty without such an option.
std::string effective_option_value(const VantrelV4::ModPackage& package,
                                   const VantrelV4::ModSelection& selection, const std::string& feature,
                                   const std::string& option);

// The same with one option's value replaced, to see whether a choice would be allowed.
struct ModOptionOverride {
    std::string feature, option, value;
};
std::string constraint_option_value(const VantrelV4::ModPackage& package,
                                    const VantrelV4::ModSelection& selection, const std::string& feature,
                                    const std::string& option, const ModOptionOverride* override_value);

// The value in a plan, whose own selection may hold more than the player's.
std::string plan_option_value(const VantrelV4::ModPackageManager& manager,
                              const std::map<std::string, VantrelV4::ModSelection>& plan_selection,
                              const std::string& package, const std::string& feature,
                              const std::string& option);
