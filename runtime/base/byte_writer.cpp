// Little-endian cursor steps behind every device's save-state block.
#include "base/byte_writer.h"

#include <cstring>

static int put(ByteWriter* writer, const void* bytes, u64 count) {
    if (writer->cur) {
        if (!writer->end || (u64)(writer->end - writer->cur) < count) return 0;
        memcpy(writer->cur, bytes, count);
        writer->cur += count;
    }
    writer->size += count;
    return 1;
}

template <typename Value> static int put_number(ByteWriter* writer, Value value) {
    u8 bytes[sizeof(Value)];
    for (u32 i = 0; i < sizeof(Value); i++) bytes[i] = (u8)(value >> (8 * i));
    return put(writer, bytes, sizeof(Value));
}

int byte_writer_put_u8(ByteWriter* writer, u8 value) { return put_number(writer, value); }
int byte_writer_put_u16(ByteWriter* writer, u16 value) { return put_number(writer, value); }
int byte_writer_put_u32(ByteWriter* writer, u32 value) { return put_number(writer, value); }
int byte_writer_put_i32(ByteWriter* writer, i32 value) { return put_number(writer, (u32)value); }
int byte_writer_put_u64(ByteWriter* writer, u64 value) { return put_number(writer, value); }
int byte_writer_put_bytes(ByteWriter* writer, const void* bytes, u64 count) {
    return put(writer, bytes, count);
}

int byte_writer_get_bytes(ByteWriter* reader, void* bytes, u64 count) {
    if (!reader->cur || (u64)(reader->end - reader->cur) < count) return 0;
    memcpy(bytes, reader->cur, count);
    reader->cur += count;
    return 1;
}

template <typename Value> static int get_number(ByteWriter* reader, Value* value) {
    u8 bytes[sizeof(Value)];
    if (!byte_writer_get_bytes(reader, bytes, sizeof(Value))) return 0;
    u64 number = 0;
    for (u32 i = 0; i < sizeof(Value); i++) number |= (u64)bytes[i] << (8 * i);
    *value = (Value)number;
    return 1;
}

int byte_writer_get_u8(ByteWriter* reader, u8* value) { return get_number(reader, value); }
int byte_writer_get_u16(ByteWriter* reader, u16* value) { return get_number(reader, value); }
int byte_writer_get_u32(ByteWriter* reader, u32* value) { return get_number(reader, value); }
int byte_writer_get_i32(ByteWriter* reader, i32* value) { return get_number(reader, value); }
int byte_writer_get_u64(ByteWriter* reader, u64* value) { return get_number(reader, value); }
