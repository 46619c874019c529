// Moves the listed fields of a device's record to and from the bytes of a save state.
#include "base/state_fields.h"

#include <bit>
#include <cstring>

static_assert(std::endian::native == std::endian::little, "members are copied as they lie in memory");

static bool in_range(const u8* element, const StateField& field) {
    u64 value = 0;
    memcpy(&value, element, field.bytes);
    if (value > (u64)INT64_MAX && !field.is_signed) return field.highest == INT64_MAX;
    const u32 spare_bits = field.is_signed ? 64 - 8 * field.bytes : 0;
    const i64 number = (i64)(value << spare_bits) >> spare_bits;
    return number >= field.lowest && number <= field.highest;
}

int state_fields_put(ByteWriter* writer, const void* record, StateFields fields) {
    for (const StateField& field : fields) {
        const u8* member = (const u8*)record + field.offset;
        if (!byte_writer_put_bytes(writer, member, (u64)field.bytes * field.count)) return 0;
    }
    return 1;
}

int state_fields_get(ByteWriter* reader, void* record, StateFields fields) {
    for (const StateField& field : fields) {
        u8* member = (u8*)record + field.offset;
        if (!byte_writer_get_bytes(reader, member, (u64)field.bytes * field.count)) return 0;
        for (u32 i = 0; i < field.count; i++)
            if (!in_range(member + i * field.bytes, field)) return 0;
    }
    return 1;
}
