/* Loads programs from the disc and runs them. */
#include "hardware.h"
#include "rom.h"

/* Loads executables through the file calls and starts them. load reads the first sector, checks
   its opening text and copies the header out, then on request reads the body to the address in the
   header. Exec clears the memory that the header wants zeroed before run_program takes over.
   LoadExec does all of it and ends in system_error when loading fails or Exec returns. */
enum { SECTOR = 0x800, HEADER_OFFSET = 0x10, HEADER_BYTES = 0x3C };

int run_program(struct program_header* header, int argument1, int argument2); /* exec.S */

static int load(const char* name, struct program_header* header, int with_body) {
    static u8 sector[SECTOR]; /* the program's stack may be small */
    int fd = open(name, OPEN_READ);
    if (fd < 0) return 0;
    int loaded = read(fd, sector, SECTOR) == SECTOR && !strncmp((char*)sector, "PS-X EXE", 8);
    if (loaded) memcpy(header, sector + HEADER_OFFSET, HEADER_BYTES);
    if (loaded && with_body) {
        /* The disc is read in whole sectors: a size of 0x801 reads 0x1000 bytes, so memory behind
           the program is overwritten up to there. */
        int bytes = (header->size + SECTOR - 1) & ~(SECTOR - 1);
        loaded = !bytes || read(fd, (void*)header->load_address, bytes) == bytes;
        /* The instruction cache may still hold what was at these addresses before. */
        FlushCache();
    }
    close(fd);
    return loaded;
}

int LoadTest(const char* name, struct program_header* header) { return load(name, header, 0); }
int Load(const char* name, struct program_header* header) { return load(name, header, 1); }

int Exec(struct program_header* header, int argument1, int argument2) {
    for (u32 i = 0; i < header->zero_size / 4; i++) ((u32*)header->zero_address)[i] = 0;
    return run_program(header, argument1, argument2);
}

/* "cdrom:\name" becomes "cdrom:\NAME;1"; a blank ends the name. */
void complete_name(char* target, const char* name, int bytes) {
    int length = 0, in_path = 0, versioned = 0;
    /* The 3 bytes kept back are for ";1" and the terminator. */
    for (; *name > ' ' && length < bytes - 3; name++) {
        target[length++] = in_path ? toupper(*name) : tolower(*name);
        in_path |= *name == ':';
        versioned |= *name == ';';
    }
    strcpy(target + length, versioned ? "" : ";1");
}

void LoadExec(const char* name, u32 stack, u32 offset) {
    char full_name[0x80];
    struct program_header header;
    complete_name(full_name, name, sizeof full_name);
    if (Load(full_name, &header)) {
        header.stack = stack;
        header.stack_offset = offset;
        write_status(read_status() | 0x401); /* interrupts on */
        Exec(&header, 1, 0);
    }
    system_error('B', 0x38A);
}
