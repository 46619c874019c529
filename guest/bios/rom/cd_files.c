/* Files of the disc in the drive: ISO 9660 folders, and names like \DIR\NAME.EXT;1. The path table stays in
   memory; its checksum tells a changed disc from the one that a handle was opened on. */
#include "kernel.h"

enum { SECTOR = 0x800, DESCRIPTOR_SECTOR = 16, DOOR_OPENED = 0x10, ROOT = 1 };

struct __attribute__((packed)) folder { /* of the path table */
    u8 name_length, extended;
    u32 sector;
    u16 parent;
    char name[];
};

struct __attribute__((packed)) record { /* of a folder's sectors */
    u8 length, extended;
    u32 sector, sector_big_endian, size, size_big_endian;
    u8 date[7], flags, unit, gap;
    u32 volume;
    u8 name_length;
    char name[];
};
enum { FLAG_FOLDER = 2 };

static u8 path_table[SECTOR], buffer[SECTOR];
static u32 path_table_bytes, disc_id, buffered_sector;
static int current_folder; /* its number in the path table */

static const void* buffered(u32 sector) {
    if (buffered_sector == sector) return buffer;
    buffered_sector = CdReadSector(1, sector, buffer) == 1 ? sector : 0;
    return buffered_sector ? buffer : 0;
}

/* disc_id is 0 afterwards when there is no disc that can be read. */
static void read_disc(void) {
    disc_id = buffered_sector = 0;
    current_folder = ROOT;
    const u8* descriptor = buffered(DESCRIPTOR_SECTOR);
    if (!descriptor || strncmp((char*)descriptor + 1, "CD001", 5)) return;
    path_table_bytes = *(u32*)(descriptor + 0x84);
    if (path_table_bytes > SECTOR) path_table_bytes = SECTOR;
    if (CdReadSector(1, *(u32*)(descriptor + 0x8C), path_table) != 1) return;
    for (u32 i = 0; i < path_table_bytes; i++) disc_id = disc_id * 31 + path_table[i];
    disc_id |= 1;
}

static int disc_ready(void) {
    if (!disc_id || CdGetStatus() & DOOR_OPENED) read_disc();
    return disc_id != 0;
}

/* ---- Names ---- */

static int same_letters(const char* a, const char* b, int length) {
    while (length && toupper(*a) == toupper(*b)) a++, b++, length--;
    return !length;
}

static const struct folder* folder_at(int number) {
    const u8 *at = path_table, *end = path_table + path_table_bytes;
    while (--number > 0 && at < end) at += sizeof(struct folder) + ((*at + 1) & ~1);
    return number == 0 && at + sizeof(struct folder) < end && *at ? (const void*)at : 0;
}

/* The number of a subfolder, 0 when there is none. */
static int find_subfolder(int parent, const char* name, int length) {
    const struct folder* folder;
    for (int number = ROOT + 1; (folder = folder_at(number)); number++)
        if (folder->parent == parent && folder->name_length == length &&
            same_letters(folder->name, name, length))
            return number;
    return 0;
}

/* Walks down to the folder of a path. `path` is left at the part behind the last backslash. */
static int walk_path(const char** path) {
    int number = **path == '\\' ? ROOT : current_folder;
    while (**path == '\\') ++*path;
    for (const char* end; number && (end = strchr(*path, '\\')); *path = end + 1)
        number = find_subfolder(number, *path, end - *path);
    return number;
}

/* ---- Folders ---- */

/* A walk through a folder keeps its place in the file block: first_sector is the sector at hand, size what is
   left of the folder from there, position the place in that sector. */
static int enter_folder(struct file* file, int number) {
    const struct folder* folder = folder_at(number);
    const struct record* self = folder ? buffered(folder->sector) : 0;
    if (!self) return 0;
    file->first_sector = folder->sector;
    file->size = self->size;
    file->position = 0;
    return 1;
}

static const struct record* next_record(struct file* file) {
    while ((s32)file->size > 0) {
        const u8* sector = buffered(file->first_sector);
        if (!sector) return 0;
        const struct record* record = (void*)(sector + file->position);
        if (file->position + sizeof(struct record) < SECTOR && record->length) {
            file->position += record->length;
            return record;
        }
        file->first_sector++;
        file->size -= SECTOR;
        file->position = 0;
    }
    return 0;
}

/* A name without a version finds every version. */
static int is_named(const struct record* record, const char* name) {
    int length = strlen(name);
    if (length > record->name_length || !same_letters(record->name, name, length)) return 0;
    return length == record->name_length || record->name[length] == ';';
}

static int find_file(struct file* file, const char* path) {
    if (!disc_ready()) return fail(file, ERROR_GENERAL);
    if (!enter_folder(file, walk_path(&path))) return fail(file, ERROR_NOT_FOUND);
    for (const struct record* record; (record = next_record(file));) {
        if (record->flags & FLAG_FOLDER || !is_named(record, path)) continue;
        file->first_sector = record->sector;
        file->size = record->size;
        file->position = 0;
        file->disc_or_port = disc_id;
        return 0;
    }
    return fail(file, ERROR_NOT_FOUND);
}

int CdGetLbn(const char* name) {
    struct file file = {0};
    const char* colon = name ? strchr(name, ':') : 0;
    return name && !find_file(&file, colon ? colon + 1 : name) ? (int)file.first_sector : -1;
}

/* ---- The device ---- */

static int cd_open(struct file* file, const char* path, u32 mode) { return find_file(file, path); }

static int cd_read(struct file* file, void* target, int bytes) {
    int left = ((file->size + SECTOR - 1) & ~(SECTOR - 1)) - file->position;
    if (bytes % SECTOR || file->position % SECTOR || left <= 0) return fail(file, ERROR_ARGUMENT);
    if (bytes > left) bytes = left;
    if (!disc_ready() || disc_id != file->disc_or_port) return fail(file, ERROR_GENERAL);
    if (bytes <= 0) return 0;
    int sectors = bytes / SECTOR;
    if (CdReadSector(sectors, file->first_sector + file->position / SECTOR, target) != sectors)
        return fail(file, ERROR_GENERAL);
    file->position += bytes;
    return bytes;
}

static int cd_write(struct file* file, const void* source, int bytes) { return 0; }

static char pattern[20];

static struct search_entry* cd_nextfile(struct file* file, struct search_entry* entry) {
    for (const struct record* record; (record = next_record(file));) {
        int length = record->name_length < sizeof entry->name ? record->name_length : sizeof entry->name - 1;
        if (length == 1 && record->name[0] < ' ') continue; /* the folder itself and its parent */
        *entry = (struct search_entry){.size = record->size, .first_sector = record->sector};
        memcpy(entry->name, record->name, length);
        if (name_matches(pattern, entry->name)) return entry;
    }
    return 0;
}

static struct search_entry* cd_firstfile(struct file* file, const char* path, struct search_entry* entry) {
    if (!disc_ready() || !enter_folder(file, walk_path(&path))) return 0;
    strncpy(pattern, path, sizeof pattern - 1);
    return cd_nextfile(file, entry);
}

/* The folder needn't exist: names are looked for in it later. */
static int cd_cd(struct file* file, const char* path) {
    read_disc();
    if (!disc_id) return fail_call(file, ERROR_GENERAL);
    int parent = walk_path(&path);
    current_folder = *path ? find_subfolder(parent, path, strlen(path)) : parent;
    return 1;
}

const struct device cd_device = {
    .name = "cdrom",
    .flags = DEVICE_BLOCKS,
    .sector_bytes = SECTOR,
    .long_name = "CD-ROM",
    .open = cd_open,
    .read = cd_read,
    .write = cd_write,
    .firstfile = cd_firstfile,
    .nextfile = cd_nextfile,
    .cd = cd_cd,
};
