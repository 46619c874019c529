/* Reads every file in the disc's root folder behind a loading screen, and adds up its bytes. */
#include "loading.h"
#include "scenes.h"

#define CHUNK (16 * 2048)

static u8 sectors[CHUNK];
static int read_bytes, all_bytes;

static u32 add_file(u32 sum, const struct search_entry* entry) {
    char path[32];
    strcpy(path, "cdrom:\\");
    strcat(path, entry->name);
    char shown[20];
    strcpy(shown, entry->name);
    shown[strcspn(shown, ";")] = 0; /* the version */
    const int file = open(path, OPEN_READ);
    if (file < 0) return sum;
    for (int left = (int)entry->size; left > 0; left -= CHUNK) {
        const int count = left < CHUNK ? left : CHUNK;
        const int whole = (count + 2047) & ~2047;
        if (read(file, sectors, whole) != whole) break;
        for (int i = 0; i < count; i++) sum = checksum_add(sum, sectors[i]);
        loading_show(shown, read_bytes += count, all_bytes);
    }
    close(file);
    printf("%s %d %08x\n", entry->name, (int)entry->size, sum);
    return sum;
}

u32 scene_disc(void) {
    struct search_entry entry;
    u32 sum = CHECKSUM_START;
    read_bytes = all_bytes = 0;
    for (struct search_entry* found = firstfile2("cdrom:\\*", &entry); found; found = nextfile(&entry))
        all_bytes += (int)entry.size;
    for (struct search_entry* found = firstfile2("cdrom:\\*", &entry); found; found = nextfile(&entry))
        sum = add_file(sum, found);
    return sum;
}
