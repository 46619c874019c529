// For the bundled compiler on machines without the C library's headers: its own stddef.h names the integers.
#pragma once

#include <stddef.h>
