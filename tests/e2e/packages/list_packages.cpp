// list_packages MODS: what the program finds in a folder of mods, and why it leaves others out.
#include "mods/packages/package_manager.h"

#include <cstdio>

// Loads the catalogue of a mods folder and prints each version of each package, with its features
// and, indented below each feature, the options that belong to it. Warnings about ignored packages
// come last and leave the exit status at 0.
static void list(const VantrelV4::ModPackage& package) {
    printf("%s %s: %s\n", package.id.c_str(), package.version.c_str(), package.name.c_str());
    for (const ModFeature& feature : package.features) {
        printf("    %s%s\n", feature.id.c_str(), feature.default_enabled ? " (on)" : "");
        for (const ModOption& option : package.options)
            if (option.feature == feature.id)
                printf("        %s = %s\n", option.id.c_str(), option.default_value.c_str());
    }
}

int main(int, char** words) {
    VantrelV4::ModPackageManager manager(words[1]);
    std::string error;
    // Only a catalogue that can't be loaded at all gives status 1, after its error is printed.
    if (!manager.load_catalog(&error)) return printf("%s\n", error.c_str()), 1;
    for (const auto& [id, versions] : manager.catalog)
        for (const auto& [version, package] : versions) list(package);
    for (const std::string& warning : manager.catalog_warnings) printf("ignored: %s\n", warning.c_str());
}
