#include "launcher_updates/disk_faults.h"

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

DiskFaults disk_faults;

static bool Fails() {
    const int step = ++disk_faults.steps;
    if (step == disk_faults.killed_at) _exit(killed_status);
    if (step != disk_faults.fails_at) return false;
    errno = disk_faults.reason;
    return true;
}

extern "C" {
int rename(const char* from, const char* to) noexcept {
    return Fails() ? -1 : (int)syscall(SYS_renameat2, AT_FDCWD, from, AT_FDCWD, to, 0);
}
int link(const char* from, const char* to) noexcept {
    if (disk_faults.no_links) return errno = ENOSYS, -1;
    return Fails() ? -1 : (int)syscall(SYS_linkat, AT_FDCWD, from, AT_FDCWD, to, 0);
}
int renameat2(int from_folder, const char* from, int to_folder, const char* to, unsigned flags) noexcept {
    if (disk_faults.no_exchange && (flags & RENAME_EXCHANGE))
        return errno = faccessat(to_folder, to, F_OK, 0) == 0 ? EINVAL : ENOENT, -1;
    return Fails() ? -1 : (int)syscall(SYS_renameat2, from_folder, from, to_folder, to, flags);
}
int fchmod(int file, mode_t mode) noexcept {
    return disk_faults.no_rights ? (errno = EPERM, -1) : (int)syscall(SYS_fchmod, file, mode);
}
int flock(int file, int operation) noexcept {
    return disk_faults.no_locks ? (errno = ENOLCK, -1) : (int)syscall(SYS_flock, file, operation);
}
int mkdir(const char* path, mode_t mode) noexcept {
    return Fails() ? -1 : (int)syscall(SYS_mkdirat, AT_FDCWD, path, mode);
}
int fsync(int) { return Fails() ? -1 : 0; } // no test cuts the power
int remove(const char* path) noexcept {
    if (Fails()) return -1;
    if (syscall(SYS_unlinkat, AT_FDCWD, path, 0) == 0) return 0;
    return errno == EISDIR ? (int)syscall(SYS_unlinkat, AT_FDCWD, path, AT_REMOVEDIR) : -1;
}
}
