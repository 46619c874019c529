/* Reads every file in the disc's root folder and adds up its bytes. */
#include "scenes.h"

static u8 sectors[16 * 2048];

static u32 add_file(u32 sum, const struct search_entry* entry) {
    char path[32];
    strcpy(path, "cdrom:\\");
    strcat(path, entry->name);
    const int file = open(path, OPEN_READ);
    if (file < 0) return sum;
    for (int left = (int)entry->size; left > 0; left -= sizeof sectors) {
        const int count = left < (int)sizeof sectors ? left : (int)sizeof sectors;
        const int whole = (count + 2047) & ~2047;
        if (read(file, sectors, whole) != whole) break;
        for (int i = 0; i < count; i++) sum = checksum_add(sum, sectors[i]);
    }
    close(file);
    printf("%s %d %08x\n", entry->name, (int)entry->size, sum);
    return sum;
}

u32 scene_disc(void) {
    struct search_entry entry;
    u32 sum = CHECKSUM_START;
    for (struct search_entry* found = firstfile2("cdrom:\\*", &entry); found; found = nextfile(&entry))
        sum = add_file(sum, found);
    return sum;
}
