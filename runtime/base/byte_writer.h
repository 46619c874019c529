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
int byte_writer_put_u8(ByteWriter* writer, u8 value);
int byte_writer_put_u16(ByteWriter* writer, u16 value);
int byte_writer_put_u32(ByteWriter* writer, u32 value);
int byte_writer_put_i32(ByteWriter* writer, i32 value);
int byte_writer_put_u64(ByteWriter* writer, u64 value);
int byte_writer_put_bytes(ByteWriter* writer, const void* bytes, u64 count);

int byte_writer_get_u8(ByteWriter* reader, u8* value);
int byte_writer_get_u16(ByteWriter* reader, u16* value);
int byte_writer_get_u32(ByteWriter* reader, u32* value);
int byte_writer_get_i32(ByteWriter* reader, i32* value);
int byte_writer_get_u64(ByteWriter* reader, u64* value);
int byte_writer_get_bytes(ByteWriter* reader, void* bytes, u64 count);
