#include "core/ByteOrder.h"
#include "core/HRTime.h"
#include <gtest/gtest.h>
#include <vector>

namespace {

TEST(ByteOrder, ReadsAndWritesAtAnyAddress)
{
    uint8_t bytes[10] = {0, 0xFF, 0xFE, 0x80, 0, 0, 1};
    EXPECT_EQ(ReadBE16(bytes + 1), -2);
    EXPECT_EQ(ReadBE32(bytes + 3), 0x80000001u);
    EXPECT_EQ(WriteBE16(bytes + 1, -3), -3);
    EXPECT_EQ(ReadBE16(bytes + 1), -3);
    EXPECT_EQ(WriteBE32(bytes + 1, 0x01020304), 0x01020304u);
    EXPECT_EQ(bytes[2], 2);
    EXPECT_EQ(WriteBE64(bytes + 1, 0x0102030405060708), 0x0102030405060708u);
    EXPECT_EQ(ReadBE64(bytes + 1), 0x0102030405060708u);
    EXPECT_EQ(bytes[8], 8);
}

TEST(ByteOrder, TurnsFieldsInPlace)
{
    struct { void (*turn)(void*); std::vector<uint8_t> expected; } cases[] = {
        {SwapBW, {2, 1, 3, 4, 5, 6, 7, 8}},
        {SwapWL, {3, 4, 1, 2, 5, 6, 7, 8}},
        {RevBL, {4, 3, 2, 1, 5, 6, 7, 8}},
        {RevBQ, {8, 7, 6, 5, 4, 3, 2, 1}}};
    for (const auto& c : cases) {
        std::vector<uint8_t> field = {1, 2, 3, 4, 5, 6, 7, 8};
        c.turn(field.data());
        EXPECT_EQ(field, c.expected);
    }
}

TEST(HRTime, CarriesBetweenItsFields)
{
    _HRTime a, b, result;
    HRTimeSet(&a, 5, 200'000'000);
    HRTimeSet(&b, 3, 700'000'000);
    HRTimeSubtract(&a, &b, &result);
    EXPECT_EQ(HRTimeToSeconds(&result), 1.5);
    HRTimeAdd(&result, &b, &result);
    EXPECT_EQ(HRTimeCompare(&result, &a), 0);
    EXPECT_EQ(HRTimeCompare(&b, &a), -1);
    HRTimeSet(&b, 5, 199'999'999);
    EXPECT_EQ(HRTimeCompare(&a, &b), 1);
    HRTimeClear(&b);
    EXPECT_EQ(HRTimeToSeconds(&b), 0);
    EXPECT_EQ(HRTimeNow(&b), 0);
    EXPECT_EQ(HRTimeGetNow(&a), 0);
    EXPECT_GE(HRTimeCompare(&a, &b), 0);
}

}  // namespace
