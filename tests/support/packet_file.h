// Packets for the GPU from a file: little-endian u32 pairs {port, word}. Port 0 is GP0, 1 is GP1; 2 sends as
// many words of GPUREAD back to GP0.
#pragma once

#include "gpu/gpu.h"

#include <cstdio>

inline bool feed_packet_file(const char* path) {
    FILE* packets = std::fopen(path, "rb");
    if (!packets) return std::perror(path), false;
    u32 pair[2];
    while (std::fread(pair, sizeof pair, 1, packets) == 1) {
        if (pair[0] == 0) gpu_write_gp0(pair[1]);
        if (pair[0] == 1) gpu_write_gp1(pair[1]);
        while (pair[0] == 2 && pair[1]--) gpu_write_gp0(gpu_read_data());
    }
    std::fclose(packets);
    return true;
}
