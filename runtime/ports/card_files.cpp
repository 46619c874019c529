// Writes a new file beside the card and renames it over the card. Where the folder or the disk has no room
// for a second file, the card's own bytes are overwritten in place, which needs no new space.
#include "ports/card_files.h"

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <thread>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

static struct {
    std::atomic<u32> writes;
    std::atomic<bool> scheduled;
} pushes[2];

static std::string last_error() { return strerror(errno); }

// A card may be a link into another folder; the new file has to lie beside the real one, even before there is
// one.
static std::string real_path(const char* path) {
    std::error_code error;
    std::filesystem::path real = path;
    for (int links = 0; links < 16 && std::filesystem::is_symlink(real, error); links++)
        real = real.parent_path() / std::filesystem::read_symlink(real, error);
    return real.string();
}

static bool write_image(int file, const u8* image) {
    for (u32 done = 0; done < CARD_BYTES;) {
        const ssize_t count = pwrite(file, image + done, CARD_BYTES - done, done);
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) return false;
        done += (u32)count;
    }
    return true;
}

CardFile card_file_read(const char* path, u8* image, std::string& reason) {
    const int file = open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    if (file < 0) {
        const bool missing = errno == ENOENT;
        reason = last_error();
        return missing ? CardFile::missing : CardFile::unusable;
    }
    struct stat status;
    u32 done = 0;
    if (fstat(file, &status) != 0) {
        reason = last_error();
    } else if (!S_ISREG(status.st_mode)) {
        reason = "it is no regular file";
    } else if (status.st_size != CARD_BYTES) {
        reason = "a memory card is a file of 131072 bytes, this has " + std::to_string(status.st_size);
    } else {
        ssize_t count;
        while (done < CARD_BYTES && (count = read(file, image + done, CARD_BYTES - done)) > 0)
            done += (u32)count;
        if (done < CARD_BYTES) reason = "it can't be read whole";
    }
    close(file);
    return done == CARD_BYTES ? CardFile::loaded : CardFile::unusable;
}

// The temporary file beside the card, written and closed.
static bool write_beside(const std::string& temporary, const u8* image, mode_t mode, std::string& reason) {
    const int file = open(temporary.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, mode);
    bool written = file >= 0 && write_image(file, image);
    if (!written) reason = last_error();
    if (file >= 0 && close(file) != 0 && written) written = false, reason = last_error();
    if (!written && file >= 0) unlink(temporary.c_str());
    return written;
}

// File systems without that flag of rename get a look first and a plain rename.
static int rename_to_new(const char* from, const char* to) {
    if (renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE) == 0) return 0;
    if (errno != EINVAL && errno != ENOSYS) return -1;
    if (access(to, F_OK) == 0) return errno = EEXIST, -1;
    return rename(from, to);
}

bool card_file_create(const char* path, const u8* image, std::string& reason) {
    const std::string real = real_path(path), temporary = real + ".tmp";
    if (!write_beside(temporary, image, 0644, reason)) return false;
    if (rename_to_new(temporary.c_str(), real.c_str()) == 0) return true;
    reason = last_error();
    unlink(temporary.c_str());
    return false;
}

static bool overwrite_in_place(const std::string& path, const u8* image, std::string& reason) {
    const int file = open(path.c_str(), O_WRONLY | O_CLOEXEC);
    bool written = file >= 0 && write_image(file, image);
    if (!written) reason = last_error();
    if (file >= 0 && close(file) != 0 && written) written = false, reason = last_error();
    return written;
}

void card_file_push_to_disk(const char* path) {
    const std::string real = real_path(path);
    for (const std::string& name : {real, std::filesystem::path(real).parent_path().string()}) {
        const int file = open(name.c_str(), O_RDONLY | O_CLOEXEC);
        if (file < 0) continue;
        fsync(file);
        close(file);
    }
}

void card_file_push_later(u32 card, const char* path) {
    auto& push = pushes[card];
    push.writes++;
    if (push.scheduled.exchange(true)) return;
    std::thread([&push, path = std::string(path)] {
        for (u32 seen = push.writes - 1; seen != push.writes;) {
            seen = push.writes;
            std::this_thread::sleep_for(std::chrono::seconds(1));
        }
        push.scheduled = false;
        card_file_push_to_disk(path.c_str());
    }).detach();
}

bool card_file_replace(const char* path, const u8* image, std::string& reason) {
    const std::string real = real_path(path), temporary = real + ".tmp";
    struct stat status;
    const bool exists = stat(real.c_str(), &status) == 0;
    // Renaming would replace a file that its owner has protected from writing.
    if (exists && faccessat(AT_FDCWD, real.c_str(), W_OK, AT_EACCESS) != 0) {
        reason = last_error();
        return false;
    }
    const mode_t mode = exists ? status.st_mode & 0777 : 0644;
    const bool renamed =
        write_beside(temporary, image, mode, reason) && rename(temporary.c_str(), real.c_str()) == 0;
    return renamed || (exists && overwrite_in_place(real, image, reason));
}
