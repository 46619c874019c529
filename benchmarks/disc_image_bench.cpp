// Sector reads as the drive makes them, from a CHD and from a .bin, against a bare loop over libchdr.
#include "figures.h"

#include "disc/chd_image.h"
#include "disc/disc_image.h"
#include "support/temp_folder.h"

#include <libchdr/chd.h>

#include <algorithm>
#include <random>

// Has to divide by 8, the sectors in a hunk, and by the number of places, or some sectors would
// not be read.
static const u32 SECTORS = 20000;

// Half noise, half zeros a sector, about as compressible as game data.
static void write_disc(const std::filesystem::path& folder) {
    // The fixed seed gives the same disc in each run, so figures can be compared.
    std::mt19937 random(1);
    std::ofstream bin(folder / "disc.bin", std::ios::binary);
    for (u32 i = 0; i < SECTORS; i++) {
        u32 sector[SECTOR_BYTES / 4] = {};
        // Fills 294 of the 588 words. The first six stay zero, where the sync, header and
        // subheader of a sector lie.
        for (int word = 6; word < 300; word++) sector[word] = random();
        bin.write((char*)sector, sizeof sector);
    }
    std::ofstream(folder / "disc.cue") << "FILE disc.bin BINARY\nTRACK 01 MODE2/2352\nINDEX 01 00:00:00\n";
}

static void read_hunks(const std::string& path) {
    chd_file* chd;
    if (chd_open(path.c_str(), CHD_OPEN_READ, nullptr, &chd) != CHDERR_NONE) exit(1);
    std::vector<u8> hunk(chd_get_header(chd)->hunkbytes);
    // Takes eight sectors to a hunk, which makes 2500 hunks.
    for (u32 i = 0; i < SECTORS / 8; i++) chd_read(chd, i, hunk.data());
    chd_close(chd);
}

// Seconds for every sector of the disc, read at `places` spots in turn.
static double read_sectors(const std::string& path, u32 places, double* hunks_per_sector) {
    DiscImage image;
    if (!disc_image_open(&image, path)) exit(1);
    // Opening may read hunks as well, so their number is taken off below.
    const u64 opened = image.chd ? image.chd->hunks_read : 0;
    const double start = seconds_now();
    for (u32 i = 0; i < SECTORS; i++) {
        u8 sector[SECTOR_BYTES];
        // Goes round the places and moves one sector on after each turn: with two places it reads
        // 0, 10000, 1, 10001 and so on; with one it reads straight through.
        if (!disc_image_read_raw(&image, i % places * (SECTORS / places) + i / places, sector)) exit(1);
    }
    const double seconds = seconds_now() - start;
    // Written only for a CHD, which is why the .bin may pass a null pointer.
    if (image.chd) *hunks_per_sector = (double)(image.chd->hunks_read - opened) / SECTORS;
    return seconds;
}

int main() {
    const TempFolder temporary;
    const std::filesystem::path& folder = temporary.path;
    write_disc(folder);
    if (system(("cd " + folder.string() + " && chdman createcd -i disc.cue -o disc.chd >log 2>&1").c_str()))
        return 1;
    const std::string chd = folder / "disc.chd", bin = folder / "disc.bin";

    double sequential = 0, alternating = 0, bare = 1e9, through_image = 1e9, file = 1e9;
    for (int round = 0; round < 3; round++) {
        // One round at a time, so that a busy spell on the machine falls on all three kinds of
        // reading.
        bare = std::min(bare, best_seconds(1, [&] { read_hunks(chd); }));
        through_image = std::min(through_image, read_sectors(chd, 1, &sequential));
        file = std::min(file, read_sectors(bin, 1, nullptr));
    }
    // Only the number of hunks counts here; the time is dropped.
    read_sectors(chd, 2, &alternating);
    print_figure("disc.chd_sectors", SECTORS / through_image, "sectors/s");
    print_figure("disc.chd_against_bare_library", through_image / bare, "times");
    // If each hunk is unpacked just once this is 2500 / 20000, or 0.125.
    print_figure("disc.chd_hunks_per_sector", sequential, "hunks");
    print_figure("disc.chd_hunks_per_sector_at_two_places", alternating, "hunks");
    print_figure("disc.bin_sectors", SECTORS / file, "sectors/s");
}
