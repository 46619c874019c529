/* Files by handle, and the devices behind them: "DEVICE:PATH", where digits at the end of the device's name
   are a port number. */
#include "kernel.h"
#include <stddef.h>

/* Maps small integer handles onto a fixed array of file blocks and passes reads, writes and other
   requests to the functions of the device behind the block. open parses the name with
   attach_device, lets the device prepare the block and marks it taken with a nonzero mode; calls
   with a handle then find it through file_of. Calls by name work on a temporary block and use up
   no handle. InstallDevices has to run before all this, as it numbers the blocks and adds the
   console before handles 0 and 1 are attached to it. */
int file_error;

static struct file files[FILE_COUNT];
static struct device devices[DEVICE_COUNT];
static struct file search; /* what firstfile2 leaves for nextfile */

int fail(struct file* file, int error) {
    file_error = error;
    if (file) file->error = error;
    return -1;
}

/* fail returns -1, so this returns 0, for calls that report failure with 0. */
int fail_call(struct file* file, int error) { return fail(file, error) + 1; }

/* ---- Devices ---- */

static struct device* device_slot(const char* name) {
    /* A slot is free when its name is null, so a null `name` finds the first free slot. */
    for (struct device* slot = devices; slot < devices + DEVICE_COUNT; slot++)
        if (name ? slot->name && !strcmp(slot->name, name) : !slot->name) return slot;
    return 0;
}

/* A device takes the place of an older one of its name. */
int AddDrv(const struct device* device) {
    struct device* slot = device_slot(device->name);
    if (!slot) slot = device_slot(0);
    if (!slot) return 0;
    *slot = *device;
    /* init runs after the copy, so it finds the device already in the table. */
    if (slot->init) slot->init();
    return 1;
}

int DelDrv(const char* name) {
    struct device* slot = name ? device_slot(name) : 0;
    if (!slot) return 0;
    if (slot->remove) slot->remove();
    slot->name = 0;
    return 1;
}

void PrintInstalledDevices(void) {
    for (struct device* slot = devices; slot < devices + DEVICE_COUNT; slot++)
        if (slot->name) printf("%s: %s\n", slot->name, slot->long_name);
}

static int is_digit(int character) { return character >= '0' && character <= '9'; }

/* Fills the block with device and port of a name; returns the path behind the colon, null without a device.
 */
static const char* attach_device(struct file* file, const char* name) {
    *file = (struct file){.index = file->index};
    const char* colon = name ? strchr(name, ':') : 0;
    int length = colon ? colon - name : 0, port = 0;
    while (length && is_digit(name[length - 1])) length--;
    /* Each digit takes four bits: "abc12:" gives the name "abc" and port 0x12, not 12. */
    for (const char* digit = name + length; digit < colon; digit++) port = port << 4 | (*digit - '0');
    /* The check for the end of the device's name keeps a shortened name such as "cd:" from
       matching "cdrom". A length of 0, from a missing colon or a name of digits alone, skips the
       search and ends in ERROR_DEVICE. */
    for (struct device* device = devices; length && device < devices + DEVICE_COUNT; device++)
        if (device->name && !strncmp(device->name, name, length) && !device->name[length]) {
            file->disc_or_port = port;
            file->device = device;
            file->device_flags = device->flags;
            return colon + 1;
        }
    fail(file, ERROR_DEVICE);
    return 0;
}

void InstallDevices(void) {
    bzero(devices, sizeof devices);
    bzero(files, sizeof files);
    for (int i = 0; i < FILE_COUNT; i++) files[i].index = i;
    kernel_tables.files = files;
    kernel_tables.files_bytes = sizeof files;
    kernel_tables.devices = devices;
    kernel_tables.devices_bytes = sizeof devices;
    AddDrv(&console_device);
    AddDrv(&cd_device);
    FlushStdInOutPut();
}

/* Handles 0 and 1 are the console. */
void FlushStdInOutPut(void) {
    for (int fd = 0; fd < 2; fd++) {
        /* This only attaches the block; the device's open function isn't called. The nonzero mode
           set next is what makes the handle valid. */
        attach_device(&files[fd], "tty:");
        files[fd].mode = fd + 1;
    }
}

/* ---- Handles ---- */

static struct file* file_of(int fd) {
    /* The cast turns a negative handle into a huge number, so one comparison rejects both ends of
       the range. Mode 0 means that the handle isn't open. */
    if ((u32)fd < FILE_COUNT && files[fd].mode) return &files[fd];
    fail(0, ERROR_HANDLE);
    return 0;
}

int open(const char* name, u32 mode) {
    for (struct file* file = files; file < files + FILE_COUNT; file++) {
        if (file->mode) continue;
        const char* path = attach_device(file, name);
        if (!path) return -1;
        /* The mode is still 0 on failure, so the block stays free for the next open. */
        if (file->device->open && file->device->open(file, path, mode) < 0) return -1;
        /* A stored mode of 0 would leave the block looking free, so it becomes OPEN_READ. The
           device has already seen the mode as the caller gave it. */
        file->mode = mode ? mode : OPEN_READ;
        return file->index;
    }
    return fail(0, ERROR_NO_HANDLE);
}

int close(int fd) {
    struct file* file = file_of(fd);
    if (!file) return -1;
    if (file->device->close) file->device->close(file);
    file->mode = 0;
    return fd;
}

int lseek(int fd, int offset, int whence) {
    struct file* file = file_of(fd);
    if (!file) return -1;
    if ((u32)whence > 2) return fail(file, ERROR_ARGUMENT);
    /* whence counts from the start (0), the present position (1) or the end (2): with size 0x1000,
       offset -0x800 and whence 2 the position becomes 0x800. */
    file->position = offset + (whence == 0 ? 0 : whence == 1 ? file->position : file->size);
    return file->position;
}

static int transfer(int fd, void* memory, int bytes, int command) {
    struct file* file = file_of(fd);
    if (!file) return -1;
    const struct device* device = file->device;
    if (command == 1 && device->read) return device->read(file, memory, bytes);
    if (command == 2 && device->write) return device->write(file, memory, bytes);
    /* Devices without a read or write function of their own get address and length through the
       block, and in_out tells the direction by the command. With no in_out either, the result is
       0. */
    file->transfer_address = memory;
    file->transfer_bytes = bytes;
    return device->in_out ? device->in_out(file, command) : 0;
}

int read(int fd, void* target, int bytes) { return transfer(fd, target, bytes, 1); }
int write(int fd, const void* source, int bytes) { return transfer(fd, (void*)source, bytes, 2); }

int ioctl(int fd, int command, int argument) {
    struct file* file = file_of(fd);
    if (!file) return -1;
    return file->device->ioctl ? file->device->ioctl(file, command, argument) : fail(file, ERROR_ARGUMENT);
}

int isatty(int fd) {
    struct file* file = file_of(fd);
    return file ? file->device_flags & DEVICE_TTY : 0;
}

int getc(int fd) {
    s8 character;
    return read(fd, &character, 1) == 1 ? character : -1;
}

int putc(int character, int fd) {
    char byte = character;
    return write(fd, &byte, 1);
}

int _get_errno(void) { return file_error; }

int _get_error(int fd) {
    struct file* file = file_of(fd);
    return file ? (int)file->error : -1;
}

/* ---- By name ---- */

/* Calls the function at `offset` of the named device; devices without one refuse. */
static int call_device(const char* name, u32 offset) {
    struct file file = {0};
    const char* path = attach_device(&file, name);
    if (!path) return 0;
    /* The offset must be that of a member that takes a block and a path, because the pointer found
       there is called that way. */
    int (*function)(struct file*, const char*) = *(void**)((char*)file.device + offset);
    return function ? function(&file, path) : fail_call(&file, ERROR_ARGUMENT);
}

int cd(const char* name) { return call_device(name, offsetof(struct device, cd)); }
int format(const char* name) { return call_device(name, offsetof(struct device, format)); }
int erase(const char* name) { return call_device(name, offsetof(struct device, erase)); }
int undelete(const char* name) { return call_device(name, offsetof(struct device, undelete)); }
int testdevice(const char* name) { return call_device(name, offsetof(struct device, testdevice)); }

int rename(const char* old_name, const char* new_name) {
    struct file old_file = {0}, new_file = {0};
    const char* old_path = attach_device(&old_file, old_name);
    const char* new_path = attach_device(&new_file, new_name);
    if (!old_path || !new_path) return 0;
    /* One device does the whole renaming and gets only the old name's block, so both names have to
       lead to the same device and port. */
    if (old_file.device != new_file.device || old_file.disc_or_port != new_file.disc_or_port)
        return fail_call(0, ERROR_RENAME);
    if (!old_file.device->rename) return fail_call(0, ERROR_ARGUMENT);
    return old_file.device->rename(&old_file, old_path, new_path);
}

struct search_entry* firstfile2(const char* pattern, struct search_entry* entry) {
    /* There is a single search block, so a new search ends the one before. attach_device clears it
       first; after an unknown device nextfile finds no device there and returns null. */
    const char* path = attach_device(&search, pattern);
    if (!path || !search.device->firstfile) return 0;
    return search.device->firstfile(&search, path, entry);
}

struct search_entry* nextfile(struct search_entry* entry) {
    return search.device && search.device->nextfile ? search.device->nextfile(&search, entry) : 0;
}

/* `?` matches one character, `*` everything after it. An empty pattern means all. */
int name_matches(const char* pattern, const char* name) {
    if (!*pattern) return 1;
    /* The star is looked for before the characters are compared, so "AB*" matches "AB" as well as
       "ABC". */
    for (; *pattern != '*'; pattern++, name++) {
        /* `?` needs a character to stand for: "A?" doesn't match "A". */
        if (*pattern != *name && !(*pattern == '?' && *name)) return 0;
        if (!*pattern) return 1;
    }
    return 1;
}
