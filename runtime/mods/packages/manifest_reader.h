// What the readers of a manifest's sections share. Each section throws at its first fault; the text of the
// exception is what the player gets to read.
#pragma once

#include "config/toml_file.h"
#include "mods/packages/options.h"

std::string read_text(const toml::value& table, const char* key); // required
i64 read_integer(const toml::value& table, const char* key);      // required

void require(bool holds, const std::string& message);
void require_known_fields(const toml::value& table, const char* what,
                          std::initializer_list<const char*> known);

// The feature that owns an entry of the section `what`.
std::string read_owner(const toml::value& entry, const VantrelV4::ModPackage& package, const char* what);

// The values of the feature's options under which an entry counts.
ModConditions read_entry_conditions(const toml::value& entry, const std::vector<ModOption>& options,
                                    const std::string& feature, const std::string& what);

// Sections, in the order in which they are read.
void read_constraints(const toml::value& manifest, VantrelV4::ModPackage& package);
void read_requirements(const toml::value& manifest, VantrelV4::ModPackage& package);
void read_patches(const toml::value& manifest, VantrelV4::ModPackage& package);
void read_overlays(const toml::value& manifest, VantrelV4::ModPackage& package);
void read_plugins(const toml::value& manifest, VantrelV4::ModPackage& package);
void read_derived_discs(const toml::value& manifest, VantrelV4::ModPackage& package);

constexpr i64 LAST_SECTOR = 0xFFFFFFFF; // sectors are counted in 32 bits

constexpr i64 sector_bytes(ModPatchTarget target) { return target == ModPatchTarget::disc_raw ? 2352 : 2048; }
