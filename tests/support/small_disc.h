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

// A disc with a program from sector 20 on, perhaps in a folder, as FOLDER\MAIN.EXE. An empty text: there is
// no SYSTEM.CNF.
inline std::string small_program_disc(const std::string& system_cnf, const std::string& name,
                                      const std::string& program) {
    std::string image((21 + program.size() / 2048) * 2048, '\0');
    iso_put_volume(&image, "SMALL", 18, 2048);
    const size_t separator = name.find('\\');
    const bool in_folder = separator != name.npos;
    const std::string file =
        iso_record(name.substr(in_folder ? separator + 1 : 0) + ";1", 20, (u32)program.size());
    const std::string root =
        (system_cnf.empty() ? "" : iso_record("SYSTEM.CNF;1", 19, (u32)system_cnf.size())) +
        (in_folder ? iso_record(name.substr(0, separator), 17, 2048, true) : file);
    if (in_folder) image.replace(17 * 2048, file.size(), file);
    image.replace(18 * 2048, root.size(), root);
    image.replace(19 * 2048, system_cnf.size(), system_cnf);
    image.replace(20 * 2048, program.size(), program);
    return image;
}

inline std::string small_disc_track(const std::string& boot_file, u32 sectors = 24) {
    const std::string data = small_disc_data(boot_file, sectors);
    std::string track;
    for (u32 lba = 0; lba < sectors; lba++)
        track += sector_head(lba) + data.substr(lba * 2048, 2048) + std::string(280, '\0');
    return track;
}
