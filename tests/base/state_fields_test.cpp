// A device's field list must write each member in its own width and refuse values that the device can't hold.
#include "base/state_fields.h"

#include <gtest/gtest.h>

#include <cstring>

struct Drive {
    u8 speed;
    i32 track;
    u16 fifo[3];
    u64 deadline;
};
static constexpr StateField drive_fields[] = {
    STATE_FIELD(Drive, deadline),
    STATE_FIELD(Drive, track, -1, 99),
    STATE_FIELD(Drive, fifo, 0, 0x7FFF),
    STATE_FIELD(Drive, speed, 1, 2),
};

TEST(StateFields, RoundTripAndRanges) {
    const Drive drive{2, -1, {1, 2, 0x7FFF}, ~0ull};
    u8 block[19];
    ByteWriter writer{block, block + sizeof block, 0};
    ASSERT_TRUE(state_fields_put(&writer, &drive, drive_fields));
    EXPECT_EQ(writer.size, sizeof block);

    Drive loaded{};
    ByteWriter reader{block, block + sizeof block, 0};
    ASSERT_TRUE(state_fields_get(&reader, &loaded, drive_fields));
    EXPECT_EQ(loaded.deadline, ~0ull);
    EXPECT_EQ(loaded.track, -1);
    EXPECT_EQ(loaded.fifo[2], 0x7FFF);
    EXPECT_EQ(loaded.speed, 2);

    // {byte, new value}: track -2 and 100, the last element of the array, speed 0 and 3.
    const struct {
        int byte;
        u8 value;
    } mutations[] = {{8, 0xFE}, {11, 0x7F}, {17, 0x80}, {18, 0}, {18, 3}};
    for (const auto& [byte, value] : mutations) {
        u8 copy[19];
        memcpy(copy, block, sizeof block);
        copy[byte] = value;
        reader = {copy, copy + sizeof copy, 0};
        EXPECT_FALSE(state_fields_get(&reader, &loaded, drive_fields)) << byte << " = " << (int)value;
    }
    reader = {block, block + 18, 0};
    EXPECT_FALSE(state_fields_get(&reader, &loaded, drive_fields)) << "a short block";
}
