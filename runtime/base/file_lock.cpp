#include "base/file_lock.h"

#include "base/checksums.h"

#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

std::string memory_name_of(const std::filesystem::path& file) {
    std::error_code error;
    const std::string path = std::filesystem::canonical(file, error).string();
    return error ? "" : "/" + (FILE_MEMORY + sha256_of(path.data(), path.size()).substr(0, 32));
}

bool is_own_memory(int file) {
    struct stat status;
    return fstat(file, &status) == 0 && status.st_uid == geteuid() && (status.st_mode & 0777) == 0600;
}

static bool is_locked(int file, bool is_memory = false) {
    const bool locked = file >= 0 && (!is_memory || is_own_memory(file)) && locked_by_another(file);
    if (file >= 0) close(file);
    return locked;
}

bool in_use_by_another(const std::filesystem::path& file) {
    const std::string name = memory_name_of(file);
    return is_locked(open_for_lock(file.c_str())) ||
           (!name.empty() && is_locked(shm_open(name.c_str(), O_RDWR | O_CLOEXEC, 0), true));
}
