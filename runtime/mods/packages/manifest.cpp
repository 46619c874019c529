// A manifest from top to bottom: who made the package, for which game, its features and their options and
// resources. The sections that change the game follow in files of their own. The order of the checks decides
// which of several faults is reported.
#include "mods/packages/manifest_reader.h"
#include "mods/packages/package_manager.h"
#include "mods/packages/versions.h"

#include <algorithm>

using VantrelV4::ModPackage;

static bool is_web_address(const std::string& url) {
    return url.starts_with("https://") || url.starts_with("http://");
}

static ModChannel read_channel(const toml::value& table, ModChannel fallback) {
    std::string name;
    if (!read_optional(table, "channel", name)) return fallback;
    if (name == "stable") return ModChannel::stable;
    if (name == "experimental") return ModChannel::experimental;
    require(name == "developer", "channel must be stable, experimental or developer");
    return ModChannel::developer;
}

static void read_author_links(const toml::value& manifest, ModPackage& package) {
    for (const toml::value& entry : find_entries(manifest, "author_link")) {
        ModAuthorLink link{read_text(entry, "name"), read_text(entry, "url")};
        bool repeated = std::any_of(package.author_links.begin(), package.author_links.end(),
                                    [&](const ModAuthorLink& earlier) { return earlier.name == link.name; });
        require(!link.name.empty() && !repeated, "empty or duplicate author link name");
        require(is_web_address(link.url), "author link URL must use http or https");
        package.author_links.push_back(std::move(link));
    }
}

static void read_identity(const toml::value& manifest, ModPackage& package) {
    i64 format_version = read_integer(manifest, "format_version");
    package.id = read_text(manifest, "id");
    package.version = read_text(manifest, "version");
    package.name = read_text(manifest, "name");
    read_optional(manifest, "author", package.author);
    read_author_links(manifest, package);
    read_optional(manifest, "description", package.description);
    read_optional(manifest, "license", package.license);
    read_optional(manifest, "source_name", package.source_name);
    read_optional(manifest, "source_url", package.source_url);
    if (!package.source_url.empty()) {
        require(is_web_address(package.source_url), "source URL must use http or https");
        if (package.source_name.empty()) package.source_name = "Project page";
    }
    read_optional(manifest, "resolver", package.resolver);
    read_optional(manifest, "save_compatibility", package.save_compatibility);
    package.channel = read_channel(manifest, ModChannel::stable);

    require(format_version >= 1 && format_version <= 7, "unsupported format_version");
    package.format_version = (i32)format_version;
    require(is_valid_mod_id(package.id), "invalid package id");
    require(parse_semantic_version(package.version).valid, "invalid semantic version");
    require(!package.name.empty(), "package name is empty");
    require(package.resolver == "declarative" || package.resolver.starts_with("builtin:"),
            "resolver must be declarative or builtin:<id>");
    require(package.save_compatibility == "shared" || package.save_compatibility == "isolated",
            "save_compatibility must be shared or isolated");
}

static void read_relations(const toml::value& manifest, ModPackage& package) {
    for (const toml::value& entry : find_entries(manifest, "target")) {
        ModTarget target{read_text(entry, "game_id"), "", ""};
        read_optional(entry, "exe_sha256", target.exe_sha256);
        read_optional(entry, "disc_sha256", target.disc_sha256);
        require(!target.game_id.empty(), "target game_id is empty");
        package.targets.push_back(std::move(target));
    }
    require(!package.targets.empty(), "package has no [[target]] entries");

    for (const toml::value& entry : find_entries(manifest, "dependency")) {
        ModDependency dependency{read_text(entry, "id"), "*"};
        read_optional(entry, "version", dependency.version);
        require(is_valid_mod_id(dependency.id), "invalid dependency id");
        package.dependencies.push_back(std::move(dependency));
    }

    read_optional(manifest, "conflicts", package.conflicts);
    for (const std::string& id : package.conflicts) require(is_valid_mod_id(id), "invalid conflict id");
}

static ModFeature read_feature(const toml::value& entry, const ModPackage& package) {
    ModFeature feature;
    feature.id = read_text(entry, "id");
    feature.name = read_text(entry, "name");
    feature.group = "General";
    read_optional(entry, "author", feature.author);
    read_optional(entry, "description", feature.description);
    read_optional(entry, "group", feature.group);
    feature.default_enabled = read_lenient(entry, "default_enabled", false);
    feature.hidden = read_lenient(entry, "hidden", false);
    require(!find_key(entry, "channel") || package.format_version >= 6,
            "per-feature channel requires format_version 6");
    feature.channel = read_channel(entry, package.channel);
    require(is_valid_mod_id(feature.id) && !find_feature(package, feature.id),
            "invalid or duplicate feature id");
    require(!feature.name.empty(), "feature name is empty");
    return feature;
}

static void read_features(const toml::value& manifest, ModPackage& package) {
    if (!find_key(manifest, "feature")) {
        package.features = {{"legacy", package.name, package.author, package.description, "General",
                             package.channel, false, false, true}};
        return;
    }
    for (const toml::value& entry : find_entries(manifest, "feature"))
        package.features.push_back(read_feature(entry, package));
    require(!package.features.empty(), "package has no [[feature]] entries");
}

static void read_choices(const toml::value& entry, ModOption& option) {
    option.type = ModOptionType::choice;
    option.default_value = read_text(entry, "default");
    for (const toml::value& choice : toml::find(entry, "choice").as_array())
        option.choices.push_back({read_text(choice, "value"), read_text(choice, "label")});
    require(option_accepts_value(option, option.default_value), "choice default is not declared");
}

static void read_bounds(const toml::value& entry, ModOption& option) {
    option.type = ModOptionType::integer;
    option.min = read_integer(entry, "min");
    option.max = read_integer(entry, "max");
    option.step = read_lenient(entry, "step", (i64)1);
    option.default_value = std::to_string(read_integer(entry, "default"));
    require(option_accepts_value(option, option.default_value), "invalid integer bounds/default");
}

static void read_switch(const toml::value& entry, ModOption& option) {
    option.default_value = read_lenient(entry, "default", "false");
    require(option_accepts_value(option, option.default_value), "boolean default must be true or false");
}

static ModOption read_option(const toml::value& entry, const ModPackage& package) {
    ModOption option;
    option.feature = is_legacy_package(package) ? "legacy" : read_text(entry, "feature");
    option.id = read_text(entry, "id");
    option.label = read_text(entry, "label");
    option.group = "General";
    read_optional(entry, "description", option.description);
    read_optional(entry, "group", option.group);
    read_optional(entry, "disabled_by", option.disabled_by);
    std::string type = read_text(entry, "type");
    require(find_feature(package, option.feature), "option references unknown feature");
    require(is_valid_mod_id(option.id) && !find_feature_option(package.options, option.feature, option.id),
            "invalid or duplicate option id");
    require(type == "choice" || type == "integer" || type == "boolean", "unknown option type");
    (type == "choice" ? read_choices : type == "integer" ? read_bounds : read_switch)(entry, option);
    return option;
}

static void read_options(const toml::value& manifest, ModPackage& package) {
    for (const toml::value& entry : find_entries(manifest, "option"))
        package.options.push_back(read_option(entry, package));
    for (const ModOption& option : package.options) {
        if (option.disabled_by.empty()) continue;
        require(option.disabled_by != option.id, "option disabled_by references itself");
        const ModOption* by = find_feature_option(package.options, option.feature, option.disabled_by);
        require(by && by->type == ModOptionType::boolean,
                "option disabled_by must name a boolean option in the same feature");
    }
}

static ModResource read_resource(const toml::value& entry, const ModPackage& package) {
    ModResource resource;
    resource.feature = is_legacy_package(package) ? "legacy" : read_text(entry, "feature");
    resource.id = read_text(entry, "id");
    resource.label = read_text(entry, "label");
    resource.description = read_lenient(entry, "description", "");
    resource.file_patterns = read_lenient(entry, "file_patterns", "");
    resource.file_description = read_lenient(entry, "file_description", "");
    resource.format = read_lenient(entry, "format", "file");
    resource.required = read_lenient(entry, "required", false);
    require(find_feature(package, resource.feature), "resource references unknown feature");
    bool repeated =
        std::any_of(package.resources.begin(), package.resources.end(), [&](const ModResource& other) {
            return other.id == resource.id && other.feature == resource.feature;
        });
    require(is_valid_mod_id(resource.id) && !repeated, "invalid or duplicate resource id");
    require(!resource.label.empty(), "resource label is empty");
    require(resource.format == "file" || resource.format == "folder" || resource.format == "directory",
            "resource format must be file or directory");
    return resource;
}

static void read_resources(const toml::value& manifest, ModPackage& package) {
    require(!find_key(manifest, "resource") || package.format_version >= 5,
            "resources require format_version 5");
    for (const toml::value& entry : find_entries(manifest, "resource"))
        package.resources.push_back(read_resource(entry, package));
}

bool VantrelV4::ModPackageManager::read_manifest(const std::filesystem::path& path, ModPackage& out,
                                                 std::string* error) {
    out = {};
    try {
        const toml::value manifest = read_toml_file(path);
        read_identity(manifest, out);
        out.directory = path.parent_path();
        for (auto read_section :
             {read_relations, read_features, read_options, read_resources, read_constraints,
              read_requirements, read_patches, read_overlays, read_plugins, read_derived_discs})
            read_section(manifest, out);
        return true;
    } catch (const std::exception& fault) {
        *error = path.string() + ": " + fault.what();
        return false;
    }
}
