// For the bundled compiler on machines without the C library's headers. Generated code only passes
// such buffers by.
#pragma once

typedef struct {
    long words[25];
} jmp_buf[1];
