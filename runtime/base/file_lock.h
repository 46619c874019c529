// Locks on whole files. They end with the program that holds them.
#pragma once

#include <cerrno>
#include <filesystem>
#include <string>

#include <fcntl.h>
#include <sys/file.h>

// Network disks lock only what is open for writing.
inline int open_for_lock(const char* path) {
    const int file = open(path, O_RDWR | O_CLOEXEC | O_NONBLOCK);
    return file >= 0 || errno == ENOENT ? file : open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK);
}

// Takes the lock unless another program has it, for which Windows' shares have a word of their own. Some
// disks know no locks: nobody has one there.
inline bool locked_by_another(int file, int kind = LOCK_EX) {
    return flock(file, kind | LOCK_NB) != 0 && (errno == EWOULDBLOCK || errno == EACCES);
}

// Some files have shared memory beside them, under this name and a sum of their path. Its lock counts as
// well: the file's own disk may know none, and another file may have taken its place.
constexpr char FILE_MEMORY[] = "card-journal-";
// By whatever path; empty when there is no file.
std::string memory_name_of(const std::filesystem::path& file);
bool is_own_memory(int file); // every user of the computer can make some under that name

bool in_use_by_another(const std::filesystem::path& file); // by one lock or the other
