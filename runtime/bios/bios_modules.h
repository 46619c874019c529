// BIOS backends: recompiled code for one BIOS image with a description of that image. Two are linked in,
// others are built once on the player's machine and loaded from a cache. The guest runs on the active one.
#pragma once

#include "board/bios.h"

C_LINKAGE_BEGIN

enum { BIOS_BACKENDS_MAX = 8 };

int bios_backend_register(const GeneratedBiosModule* backend);
int psx_bios_backend_activate(const GeneratedBiosModule* backend);

// The module of the BIOS that comes with the program, defined by its generated code. Absent from programs
// that are linked without it, such as the generator.
extern const GeneratedBiosModule openbios_module __attribute__((weak));

// A backend that interprets every instruction, for any image: what a module is checked against, and how an
// image is run before it has a module.
const GeneratedBiosModule* interpreted_bios_backend(const BiosImageInfo* info);

// For any image, too, but beside compiled code: only the BIOS's own is interpreted.
extern const GeneratedBiosModule uncompiled_bios_module;

C_LINKAGE_END

#ifdef __cplusplus
#include <filesystem>
#include <span>
#include <string>

struct BiosSelection {
    std::filesystem::path path;
};

// Chooses and activates the backend of the selected image, building its module first when it has none yet.
// False: nothing changed, and the player has seen why.
bool activate_bios(const BiosSelection& selection);

std::span<const GeneratedBiosModule* const> bios_backends(); // registered ones, the linked ones first
const GeneratedBiosModule* bios_backend_find_shipped();
bool bios_backend_any_user_image(); // one is compiled in that the player must bring

// For save states, whose kernel calls into the ROM that it came from: that one takes the place of the present
// one. Without `image` it must be one that this run has had. False: nothing changed.
bool bios_exchange(u32 checksum, const u8* image);
#endif
