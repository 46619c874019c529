/* Files on memory cards. A card has 16 blocks of 64 sectors; block 0 holds the directory, one sector for each
   of the other blocks, and a list of worn sectors with their replacements. Files are chains of blocks and
   never grow. Jobs of several sectors run in the background, each finished sector starting the next; the
   functions that wait only wait for their job. */
#include "kernel.h"

enum { SECTOR = 128, BLOCK_SECTORS = 64, BLOCK = SECTOR * BLOCK_SECTORS, BLOCKS = 15, WORN = 20 };
enum { FIRST_WORN_SECTOR = 16, FIRST_REPLACEMENT = 36, TEST_SECTOR = 63 };
enum { FIRST = 0x51, MIDDLE = 0x52, LAST = 0x53, FREE = 0xA0, DELETED_FIRST = 0xA1, CHAIN_END = 0xFFFF };
enum { NAME_BYTES = 21, NO_SECTOR = 0xFFFFFFFF, CARD_PENDING = 0xFF };

/* A directory sector; blocks are numbered from 0 here, as in `next`. */
struct entry {
    u32 state;
    u32 size;
    u16 next;
    char name[NAME_BYTES];
    u8 unused[96];
    u8 checksum;
};

enum job_kind { IDLE, LOAD, FORMAT, READ, WRITE };

static struct card {
    u8 loaded;
    volatile u8 job, result; /* enum job_kind, enum card_result */
    u8 port;
    int sector;        /* the one at hand, of jobs on the directory */
    struct file* file; /* of READ and WRITE; it keeps what is left of the transfer */
    struct entry buffer;
    struct {
        u8 state, next;
        char name[NAME_BYTES];
        u32 size;
    } blocks[BLOCKS];
    u32 worn[WORN];
} cards[2];

static u8 format_automatically, find_deleted;

static struct card* card_of(const struct file* file) { return &cards[file->disc_or_port >> 4 & 1]; }
static int is_free(int state) { return (state & 0xF0) == FREE; }

static u8 checksum_of(const struct entry* sector) {
    u8 sum = 0;
    for (int i = 0; i < SECTOR - 1; i++) sum ^= ((const u8*)sector)[i];
    return sum;
}

/* ---- Jobs ---- */

static void continue_job(int slot, enum card_result result);

/* Where a position of a file lies on the card, worn sectors replaced. */
static int sector_of(const struct card* card, const struct file* file) {
    int block = file->first_sector / BLOCK_SECTORS - 1;
    for (u32 i = file->position / BLOCK; i && block < BLOCKS; i--) block = card->blocks[block].next;
    if (block >= BLOCKS) return -1;
    int sector = (block + 1) * BLOCK_SECTORS + file->position / SECTOR % BLOCK_SECTORS;
    for (int i = 0; i < WORN; i++)
        if (card->worn[i] == (u32)sector) return FIRST_REPLACEMENT + i;
    return sector;
}

static void fill_formatted_sector(struct entry* sector, int number) {
    bzero(sector, SECTOR);
    if (number == 0 || number == TEST_SECTOR)
        sector->state = 'M' | 'C' << 8;
    else {
        sector->state = number < FIRST_WORN_SECTOR ? FREE : NO_SECTOR;
        sector->next = CHAIN_END;
    }
    sector->checksum = checksum_of(sector);
}

static int start_sector(struct card* card) {
    struct file* file = card->file;
    switch (card->job) {
    case LOAD: return start_card_read(card->port, card->sector, &card->buffer, continue_job);
    case FORMAT:
        fill_formatted_sector(&card->buffer, card->sector);
        return start_card_write(card->port, card->sector, &card->buffer, continue_job);
    case READ:
        return start_card_read(card->port, sector_of(card, file), file->transfer_address, continue_job);
    default: return start_card_write(card->port, sector_of(card, file), file->transfer_address, continue_job);
    }
}

static void take_directory_sector(struct card* card, int number) {
    const struct entry* sector = &card->buffer;
    if (number >= FIRST_WORN_SECTOR) {
        card->worn[number - FIRST_WORN_SECTOR] = sector->state;
        return;
    }
    int valid = sector->checksum == checksum_of(sector);
    card->blocks[number - 1].state = valid ? sector->state : FREE;
    card->blocks[number - 1].next = sector->next < BLOCKS ? sector->next : 0xFF;
    card->blocks[number - 1].size = sector->size;
    memcpy(card->blocks[number - 1].name, sector->name, NAME_BYTES - 1);
}

/* Uses the sector that has just moved; 1 when the job is through, -1 when the card has no directory. */
static int use_sector(struct card* card) {
    struct file* file = card->file;
    int number = card->sector++;
    switch (card->job) {
    case LOAD:
        if (number == 0) return (card->buffer.state & 0xFFFF) == ('M' | 'C' << 8) ? 0 : -1;
        take_directory_sector(card, number);
        return card->sector == FIRST_REPLACEMENT ||
               (number >= FIRST_WORN_SECTOR && card->buffer.state == NO_SECTOR);
    case FORMAT:
        if (number > 0 && number < FIRST_REPLACEMENT) take_directory_sector(card, number);
        if (card->sector == FIRST_REPLACEMENT) card->sector = TEST_SECTOR;
        return number == TEST_SECTOR;
    default:
        file->position += SECTOR;
        file->transfer_address += SECTOR;
        return (file->transfer_bytes -= SECTOR) == 0;
    }
}

static void report(u32 event_class, enum card_result result) {
    static const u16 specs[] = {SPEC_DONE, SPEC_TIMEOUT, SPEC_NEW_DEVICE, SPEC_ERROR, SPEC_ERROR};
    deliver_event(event_class, specs[result]);
}

static void finish_job(struct card* card, enum card_result result) {
    const struct file* file = card->job >= READ && card->file->mode & OPEN_ASYNC ? card->file : 0;
    card->loaded = result == CARD_DONE;
    card->result = result;
    card->job = IDLE;
    report(CLASS_CARD_FILES, result);
    if (file) report(file->index, result);
}

static int start_job(struct card* card, int port, enum job_kind job, struct file* file) {
    if (card->job != IDLE) return 0;
    card->port = port;
    card->job = job;
    card->file = file;
    card->sector = 0;
    if (job == LOAD) memset(card->worn, 0xFF, sizeof card->worn);
    if (start_sector(card)) return 1;
    card->job = IDLE;
    return 0;
}

static void continue_job(int slot, enum card_result result) {
    struct card* card = &cards[slot];
    /* The directory may be read from a card that nothing was written to yet. */
    if (result == CARD_CHANGED && card->job == LOAD) result = CARD_DONE;
    int through = result == CARD_DONE ? use_sector(card) : 1;
    if (through < 0 && format_automatically) {
        card->job = FORMAT;
        card->sector = through = 0;
        _new_card();
    }
    if (through < 0) result = CARD_CHANGED;
    if (through || !start_sector(card)) finish_job(card, result);
}

static int wait_for_job(struct card* card) {
    while (card->job != IDLE) {
    }
    return card->result == CARD_DONE;
}

static int run_job(int port, enum job_kind job, struct file* file) {
    struct card* card = &cards[port >> 4 & 1];
    wait_for_job(card);
    return start_job(card, port, job, file) && wait_for_job(card);
}

/* ---- What programs call for a whole card ---- */

static void report_probe(int slot, enum card_result result) {
    if (result != CARD_DONE) cards[slot].loaded = 0;
    report(CLASS_CARD_FILES, result);
}

int _card_info(int port) { return start_card_probe(port, report_probe); }
int _card_load(int port) { return start_job(&cards[port >> 4 & 1], port, LOAD, 0); }

int _card_auto(int flag) {
    int old = format_automatically;
    format_automatically = flag != 0;
    return old;
}

void set_card_find_mode(int mode) { find_deleted = mode == 1; }
int get_card_find_mode(void) { return find_deleted; }

void _bu_init(void) { AddDrv(&card_device); }

/* ---- The device ---- */

static volatile u8 single_result;

static void take_single_result(int slot, enum card_result result) { single_result = result; }

/* Waits for one of the sector functions, which was given take_single_result; the result is an enum
 * card_result. */
static int wait_for_sector(int started) {
    while (started && single_result == CARD_PENDING) {
    }
    return started ? single_result : CARD_ERROR;
}

/* The card of a file with its directory loaded; null when there is none. A card that was changed forgets it
   once something was written to its test sector. */
static struct card* open_card(struct file* file) {
    struct card* card = card_of(file);
    int port = file->disc_or_port;
    wait_for_job(card);
    single_result = CARD_PENDING;
    int result = wait_for_sector(start_card_probe(port, take_single_result));
    if (result == CARD_CHANGED) {
        card->loaded = 0;
        card_write_test(port);
        _card_wait(port >> 4);
    } else if (result == CARD_ABSENT || result == CARD_ERROR) {
        card->loaded = 0;
        fail(file, ERROR_GENERAL);
        return 0;
    }
    if (card->loaded || run_job(port, LOAD, 0)) return card;
    fail(file, ERROR_GENERAL);
    return 0;
}

static int find_block(const struct card* card, const char* name, int state) {
    for (int block = 0; block < BLOCKS; block++)
        if (card->blocks[block].state == state && !strncmp(card->blocks[block].name, name, NAME_BYTES - 1))
            return block;
    return -1;
}

/* Writes the directory sector of a block as the table in memory has it. */
static int write_block(struct file* file, struct card* card, int block) {
    struct entry* sector = &card->buffer;
    bzero(sector, SECTOR);
    sector->state = card->blocks[block].state;
    sector->size = card->blocks[block].size;
    sector->next = card->blocks[block].next < BLOCKS ? card->blocks[block].next : CHAIN_END;
    memcpy(sector->name, card->blocks[block].name, NAME_BYTES - 1);
    sector->checksum = checksum_of(sector);
    single_result = CARD_PENDING;
    if (wait_for_sector(start_card_write(file->disc_or_port, block + 1, sector, take_single_result)) ==
        CARD_DONE)
        return 1;
    card->loaded = 0;
    return fail_call(file, ERROR_GENERAL);
}

/* The first block is written last: a file whose creation is cut off never shows. */
static int create_file(struct file* file, struct card* card, const char* name, int blocks) {
    u8 chain[BLOCKS];
    int count = 0;
    for (int block = 0; block < BLOCKS && count < blocks; block++)
        if (is_free(card->blocks[block].state)) chain[count++] = block;
    if (count < blocks || !blocks) return fail_call(file, ERROR_CARD_FULL);
    for (int i = count - 1; i >= 0; i--) {
        int block = chain[i];
        card->blocks[block].state = i == 0 ? FIRST : i == count - 1 ? LAST : MIDDLE;
        card->blocks[block].next = i == count - 1 ? 0xFF : chain[i + 1];
        card->blocks[block].size = i == 0 ? blocks * BLOCK : 0;
        strncpy(card->blocks[block].name, i == 0 ? name : "", NAME_BYTES - 1);
        if (!write_block(file, card, block)) return 0;
    }
    return 1;
}

static int card_open(struct file* file, const char* name, u32 mode) {
    struct card* card = open_card(file);
    if (!card) return -1;
    int block = find_block(card, name, FIRST);
    if (mode & OPEN_CREATE) {
        if (block >= 0) return fail(file, ERROR_EXISTS);
        if (!create_file(file, card, name, mode >> 16)) return -1;
        block = find_block(card, name, FIRST);
    }
    if (block < 0) return fail(file, ERROR_NOT_FOUND);
    file->first_sector = (block + 1) * BLOCK_SECTORS;
    file->size = card->blocks[block].size;
    return 0;
}

static int move_file(struct file* file, void* memory, int bytes, enum job_kind job) {
    if (bytes <= 0 || bytes % SECTOR || file->position % SECTOR || file->position + bytes > file->size)
        return fail(file, ERROR_ARGUMENT);
    struct card* card = card_of(file);
    if (!card->loaded && !open_card(file)) return -1;
    file->transfer_address = memory;
    file->transfer_bytes = bytes;
    int started = file->mode & OPEN_ASYNC ? start_job(card, file->disc_or_port, job, file)
                                          : run_job(file->disc_or_port, job, file);
    return started ? bytes : fail(file, ERROR_GENERAL);
}

static int card_read(struct file* file, void* target, int bytes) {
    return move_file(file, target, bytes, READ);
}
static int card_write(struct file* file, const void* source, int bytes) {
    return move_file(file, (void*)source, bytes, WRITE);
}

/* Turns the states of a file's blocks into those of a deleted one (0x5n into 0xAn) or back. */
static int change_chain(struct file* file, const char* name, int from, int to) {
    struct card* card = open_card(file);
    if (!card) return 0;
    u8 chain[BLOCKS];
    int count = 0, block = find_block(card, name, from | 1);
    if (block < 0) return fail_call(file, ERROR_NOT_FOUND);
    if (from == FREE && find_block(card, name, FIRST) >= 0) return fail_call(file, ERROR_EXISTS);
    for (; block < BLOCKS; block = card->blocks[block].next) {
        int state = card->blocks[block].state;
        if ((state & 0xF0) != from || !(state & 3) || count == BLOCKS)
            return fail_call(file, ERROR_NOT_FOUND); /* another file has taken part of it */
        chain[count++] = block;
    }
    for (int i = 0; i < count; i++) {
        card->blocks[chain[i]].state = to | (card->blocks[chain[i]].state & 3);
        if (!write_block(file, card, chain[i])) return 0;
    }
    return 1;
}

static int card_erase(struct file* file, const char* name) {
    return change_chain(file, name, FIRST & 0xF0, FREE);
}
static int card_undelete(struct file* file, const char* name) {
    return change_chain(file, name, FREE, FIRST & 0xF0);
}

static int card_rename(struct file* file, const char* old_name, const char* new_name) {
    struct card* card = open_card(file);
    if (!card) return 0;
    int block = find_block(card, old_name, FIRST);
    if (block < 0) return fail_call(file, ERROR_NOT_FOUND);
    if (find_block(card, new_name, FIRST) >= 0) return fail_call(file, ERROR_EXISTS);
    strncpy(card->blocks[block].name, new_name, NAME_BYTES - 1);
    return write_block(file, card, block);
}

static int card_format(struct file* file, const char* path) {
    _new_card();
    return run_job(file->disc_or_port, FORMAT, 0) ? 1 : fail_call(file, ERROR_GENERAL);
}

static char pattern[NAME_BYTES];

/* position counts the blocks that were looked at. */
static struct search_entry* card_nextfile(struct file* file, struct search_entry* entry) {
    const struct card* card = card_of(file);
    while (file->position < BLOCKS) {
        int block = file->position++;
        if (card->blocks[block].state != (find_deleted ? DELETED_FIRST : FIRST)) continue;
        if (!name_matches(pattern, card->blocks[block].name)) continue;
        *entry = (struct search_entry){.attribute = card->blocks[block].state & 0xF0,
                                       .size = card->blocks[block].size,
                                       .first_sector = (block + 1) * BLOCK_SECTORS};
        memcpy(entry->name, card->blocks[block].name, sizeof entry->name);
        return entry;
    }
    return 0;
}

static struct search_entry* card_firstfile(struct file* file, const char* name, struct search_entry* entry) {
    if (!open_card(file)) return 0;
    strncpy(pattern, name, sizeof pattern - 1);
    file->position = 0;
    return card_nextfile(file, entry);
}

const struct device card_device = {
    .name = "bu",
    .flags = DEVICE_BLOCKS,
    .sector_bytes = SECTOR,
    .long_name = "MEMORY CARD",
    .open = card_open,
    .read = card_read,
    .write = card_write,
    .erase = card_erase,
    .undelete = card_undelete,
    .firstfile = card_firstfile,
    .nextfile = card_nextfile,
    .format = card_format,
    .rename = card_rename,
};
