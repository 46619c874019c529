// Little-endian cursor steps behind every device's save-state block.
#include "base/byte_writer.h"

#include <cstring>

int byte_writer_put_bytes(ByteWriter* writer, const void* bytes, u64 count) {
    if (writer->cur) {
        if (!writer->end || (u64)(writer->end - writer->cur) < count) return 0;
        memcpy(writer->cur, bytes, count);
        writer->cur += count;
    }
    writer->size += count;
    return 1;
}

int byte_writer_get_bytes(ByteWriter* reader, void* bytes, u64 count) {
    if (!reader->cur || (u64)(reader->end - reader->cur) < count) return 0;
    memcpy(bytes, reader->cur, count);
    reader->cur += count;
    return 1;
}
