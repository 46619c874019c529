// The cursor through which devices turn their state into bytes and back: little-endian, bounds-checked.
// A null `cur` makes a counting pass that only adds up `size`.
#pragma once

#include "base/types.h"

struct ByteWriter {
    u8* cur;
    u8* end;
    u64 size;
};

// Each answers 1, or 0 when the buffer is short; then nothing was written or read.
int byte_writer_put_bytes(ByteWriter* writer, const void* bytes, u64 count);

int byte_writer_get_bytes(ByteWriter* reader, void* bytes, u64 count);
