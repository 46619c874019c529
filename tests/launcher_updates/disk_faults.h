// Counts the calls that change folders, and lets one of them fail or end the process; leaves out what some
// disks can't do. The definitions take the place of the C library's for the whole test program.
#pragma once

#include <cerrno>

struct DiskFaults {
    int steps = 0;         // calls so far
    int fails_at = 0;      // the call, counted from 1, that fails; 0: none
    int reason = EIO;      // why it fails
    int killed_at = 0;     // the call before which the process ends
    bool no_links = false; // the disk knows no second names
    bool no_rights = false;
    bool no_locks = false;
    bool no_exchange = false; // of two names
};

inline constexpr int killed_status = 77;
extern DiskFaults disk_faults;
