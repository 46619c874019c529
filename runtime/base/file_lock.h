// Locks on whole files. They end with the program that holds them.
#pragma once

#include <cerrno>

#include <sys/file.h>

// Takes the lock unless another program has it, for which Windows' shares have a word of their own. Some
// disks know no locks: nobody has one there.
inline bool locked_by_another(int file, int kind = LOCK_EX) {
    return flock(file, kind | LOCK_NB) != 0 && (errno == EWOULDBLOCK || errno == EACCES);
}
