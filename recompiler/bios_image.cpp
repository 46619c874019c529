#include "bios_image.h"

#include <algorithm>

GuestCode guest_code_of(const BiosImage& image) {
    const std::vector<u32> words = words_of(image.bytes);
    GuestCode code;
    const auto add = [&](u32 offset, u32 end, u32 run, u32 key) {
        if (offset >= end) return;
        const auto first = words.begin() + offset / 4;
        code.segments.push_back({run, rom_run + offset, key, {first, first + (end - offset) / 4}});
    };
    const u32 kernel_bytes = image.kernel.end - image.kernel.start;
    struct Copy {
        u32 offset, bytes, run, key;
    };
    Copy copies[] = {
        {image.kernel_rom_offset, kernel_bytes, image.kernel.start, image.kernel.start},
        {image.shell_rom_offset, image.shell_bytes, shell_run, rom_key + image.shell_rom_offset}};
    std::sort(std::begin(copies), std::end(copies),
              [](const Copy& a, const Copy& b) { return a.offset < b.offset; });
    u32 rest = 0;
    for (const Copy& copy : copies) {
        add(rest, copy.offset, rom_run + rest, rom_key + rest);
        add(copy.offset, copy.offset + copy.bytes, copy.run, copy.key);
        rest = copy.offset + copy.bytes;
    }
    add(rest, (u32)image.bytes.size(), rom_run + rest, rom_key + rest);

    code.entries = image.entries;
    code.entries.push_back(rom_run);
    code.entries.push_back(rom_run + 0x180); // exceptions while BEV is set
    code.patched = image.patched;
    return code;
}
