// A disc of a few sectors that names its boot file, as whole 2352-byte sectors or as user data only.
#pragma once

#include "support/iso_builder.h"
#include "support/raw_sector.h"

#include <string>

// The boot file itself, so many bytes from sector 20 on, is there only with a size.
inline std::string small_disc_data(const std::string& boot_file, u32 sectors = 24, u32 boot_bytes = 0) {
    std::string image(sectors * 2048, '\0');
    const std::string boot = "TCB = 4\r\nboot=cdrom:\\" + boot_file + ";1\r\n";
    iso_put_volume(&image, "SMALL", 18, 2048);
    std::string root = iso_record(std::string(1, '\0'), 18, 2048, true) +
                       iso_record(std::string(1, '\1'), 18, 2048, true) +
                       iso_record("SYSTEM.CNF;1", 19, (u32)boot.size());
    if (boot_bytes) root += iso_record(boot_file + ";1", 20, boot_bytes);
    image.replace(18 * 2048, root.size(), root);
    image.replace(19 * 2048, boot.size(), boot);
    return image;
}

inline std::string small_disc_track(const std::string& boot_file, u32 sectors = 24) {
    const std::string data = small_disc_data(boot_file, sectors);
    std::string track;
    for (u32 lba = 0; lba < sectors; lba++)
        track += sector_head(lba) + data.substr(lba * 2048, 2048) + std::string(280, '\0');
    return track;
}
