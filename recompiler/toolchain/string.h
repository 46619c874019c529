// For the bundled compiler on machines without the C library's headers.
#pragma once

#include <stddef.h>

void* memcpy(void* to, const void* from, size_t bytes);
