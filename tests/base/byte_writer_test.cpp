// One serializer run twice: the counting pass must size the writing pass exactly, and a short buffer must
// not be overrun.
#include "base/byte_writer.h"

#include <gtest/gtest.h>

#include <cstring>

// The fields end at offsets 1, 3, 7, 15 and 18. The && chain stops at the first one that fails, so
// the later ones are not tried.
static int serialize(ByteWriter* writer) {
    const u8 byte = 0xAB;
    const u16 half = 0x1234;
    const i32 word = -2;
    const u64 wide = 0x0102030405060708;
    return byte_writer_put_bytes(writer, &byte, 1) && byte_writer_put_bytes(writer, &half, 2) &&
           byte_writer_put_bytes(writer, &word, 4) && byte_writer_put_bytes(writer, &wide, 8) &&
           byte_writer_put_bytes(writer, "xyz", 3);
}

TEST(ByteWriter, CountThenWriteThenRead) {
    // Without a buffer the writer only adds up sizes: 1 + 2 + 4 + 8 + 3 = 18.
    ByteWriter count{};
    ASSERT_TRUE(serialize(&count));
    ASSERT_EQ(count.size, 18u);

    u8 bytes[18];
    ByteWriter writer{bytes, bytes + 18, 0};
    ASSERT_TRUE(serialize(&writer));
    EXPECT_EQ(writer.cur, writer.end);
    EXPECT_EQ(writer.size, 18u);
    // Lowest byte first: 0x1234 becomes 34 12, and -2 becomes FE FF FF FF.
    const u8 expected[] = {0xAB, 0x34, 0x12, 0xFE, 0xFF, 0xFF, 0xFF, 8, 7, 6, 5, 4, 3, 2, 1, 'x', 'y', 'z'};
    EXPECT_EQ(memcmp(bytes, expected, 18), 0);

    ByteWriter reader{bytes, bytes + 18, 0};
    u8 byte;
    u16 half;
    i32 word;
    u64 wide;
    EXPECT_TRUE(byte_writer_get_bytes(&reader, &byte, 1) && byte_writer_get_bytes(&reader, &half, 2) &&
                byte_writer_get_bytes(&reader, &word, 4) && byte_writer_get_bytes(&reader, &wide, 8));
    EXPECT_EQ(word, -2);
    EXPECT_EQ(wide, 0x0102030405060708u);
    u8* before = reader.cur;
    // A failed read must leave the position alone, or the three bytes that are left would be lost
    // to a smaller read.
    EXPECT_FALSE(byte_writer_get_bytes(&reader, &word, 4)) << "three bytes are left";
    EXPECT_EQ(reader.cur, before);
}

TEST(ByteWriter, ShortBufferFailsAtTheFirstFieldThatDoesNotFit) {
    u8 bytes[18] = {};
    // One byte short: the text would need offsets 15 to 17. It is refused as a whole, so the size
    // stays 15 and byte 15 stays 0.
    ByteWriter writer{bytes, bytes + 17, 0};
    EXPECT_FALSE(serialize(&writer));
    EXPECT_EQ(writer.size, 15u);
    EXPECT_EQ(bytes[15], 0);
    // A start without an end isn't the counting mode; it is a buffer without room.
    ByteWriter endless{bytes, nullptr, 0};
    EXPECT_FALSE(byte_writer_put_bytes(&endless, bytes, 1));
}
