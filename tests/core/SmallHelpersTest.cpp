/*
 * Checks small helpers with fixed inputs and the exact results they must give: pinning, rounding,
 * name lookup, resizing part of a block, and the text of GUIDs and versions. The random generator
 * is tested in two forms: one advances a state that the caller passes in, the other uses shared
 * state and runs between RandomGenInit and RandomGenUninit.
 */
#include "core/JQGuid.h"
#include "core/memory/MemoryManager.h"
#include "core/RandomGen.h"
#include "core/Rounding.h"
#include "core/SmallHelpers.h"
#include "core/VersionText.h"
#include <cstring>
#include <gtest/gtest.h>

namespace {

TEST(Pin, KeepsTheRange)
{
    // The limits are crossed here, a lower one of 10 and an upper one of 3, and the lower one
    // wins.
    EXPECT_EQ(Pin(5, 10, 3), 10);
    EXPECT_EQ(Pin(7, 0, 5), 5);
    EXPECT_EQ(Pin(-7, 0, 5), 0);
    EXPECT_EQ(Pin(3, 0, 5), 3);
}

TEST(RndToNearest, TiesGoToTheEvenNeighbourAndTheRestIsPinned)
{
    EXPECT_EQ(RndToNearest(2.5), 2);
    EXPECT_EQ(RndToNearest(3.5), 4);
    EXPECT_EQ(RndToNearest(1e10), INT32_MAX);
    EXPECT_EQ(RndToNearest(-1e10), INT32_MIN);
    EXPECT_EQ(RndToNearest(gDNaN), INT32_MAX);
    EXPECT_EQ(RndToNearestU32(-0.2), 0u);
    EXPECT_EQ(RndToNearestU32(gDNaN), UINT32_MAX);
    // 2^63 is one more than INT64_MAX, so the signed form pins it, while the unsigned form below
    // returns it exactly.
    EXPECT_EQ(RndToNearestI64(0x1p63), INT64_MAX);
    EXPECT_EQ(RndToNearestU64(0x1p63), 0x8000000000000000u);
    EXPECT_EQ(RndToNearestU64(0x1p64), UINT64_MAX);
}

TEST(LookupValueName, GivesTheFirstName)
{
    const int32_t keys[] = {1, 2, 2};
    const ValueName table[] = {{&keys[0], "one"}, {&keys[1], "two"}, {&keys[2], "again"}};
    int32_t two = 2, three = 3;
    EXPECT_STREQ(LookupValueName(&two, table, 3), "two");
    EXPECT_STREQ(LookupValueName(&three, table, 3), "<unknown value>");
    EXPECT_STREQ(LookupValueName(&two, table, 0), "<unknown value>");
}

TEST(ResizeHandleRegion, MovesWhatFollows)
{
    struct { uint32_t offset, oldLength, newLength; const char* expected; } cases[] = {
        {2, 3, 1, "ab?fgh"}, {2, 1, 4, "ab????defgh"}, {0, 8, 0, nullptr}, {8, 0, 2, "abcdefgh??"}, {3, 2, 2, "abc??fgh"}};
    for (const auto& c : cases) {
        UHandle handle = DSNewHandle(8);
        memcpy(*handle, "abcdefgh", 8);
        // The resize may move the block, so position is passed by address and must point at the
        // same offset in the new block afterwards. In the first case the three bytes "cde" shrink
        // to one and "fgh" moves down behind it.
        uint8_t* position = *handle + c.offset;
        ASSERT_EQ(ResizeHandleRegion(&handle, &position, c.oldLength, c.newLength), kNoErr);
        if (!c.expected) {
            EXPECT_EQ(handle, nullptr);
            continue;
        }
        ASSERT_EQ(position, *handle + c.offset);
        memset(position, '?', c.newLength);
        EXPECT_EQ(std::string((char*)*handle, DSGetHandleSize(handle)), c.expected);
        DSDisposeHandle(handle);
    }
}

TEST(JQGuid, ReadsAndWritesText)
{
    const JQGuidType guid{0x01234567, 0x89AB, 0xCDEF, {0xFE, 0xDC, 0xBA, 0x98, 0x76, 0x54, 0x32, 0x10}};
    const char* text = "01234567-89ab-cdef-fedc-ba9876543210";
    char written[37];
    EXPECT_EQ(GUIDToText(&guid, written), kNoErr);
    EXPECT_STREQ(written, text);

    JQGuidType read{};
    EXPECT_EQ(ParseGUIDText("01234567-89AB-CDEF-FEDC-BA9876543210", &read), kNoErr);
    EXPECT_TRUE(GuidEquals(&read, &guid));
    EXPECT_EQ(ParseGUIDText(text, nullptr), kNoErr);
    EXPECT_EQ(ParseGUIDText(nullptr, &read), kArgErr);
    // In turn: an empty text, a brace for the first digit, one digit short, one too many, and a
    // digit where the first dash belongs.
    for (const char* bad : {"", "{1234567-89ab-cdef-fedc-ba9876543210", "01234567-89ab-cdef-fedc-ba987654321",
                            "01234567-89ab-cdef-fedc-ba98765432101", "01234567089ab-cdef-fedc-ba9876543210"})
        EXPECT_EQ(ParseGUIDText(bad, &read), 121) << bad;
    // The failed calls must leave the earlier result alone.
    EXPECT_TRUE(GuidEquals(&read, &guid));
}

TEST(JQGuid, RandomOnesDiffer)
{
    JQGuidType a, b;
    MakeRandomGUID(&a);
    MakeRandomGUID(&b);
    EXPECT_FALSE(GuidEquals(&a, &b));
    EXPECT_FALSE(GuidEquals(&a, &gNullJQGuid));
}

TEST(RandomGen, RepeatsTheSeriesOfAState)
{
    // Computed by hand: 171/30269 + 344/30307 + 510/30323.
    RandomGenState state{1, 2, 3};
    double value;
    RandomGenWithState(&value, &state);
    EXPECT_NEAR(value, 0.0338185, 1e-6);
    EXPECT_EQ(state.s3, 510u);

    RandomGenInitState(&state);
    double least = 1, most = 0;
    for (int i = 0; i < 1000; i++) {
        RandomGenWithState(&value, &state);
        least = std::min(least, value);
        most = std::max(most, value);
    }
    EXPECT_GE(least, 0);
    EXPECT_LT(least, 0.05);
    EXPECT_LT(most, 1);
    EXPECT_GT(most, 0.95);
}

// Programs that start with the machine would otherwise draw the same numbers after each start.
TEST(RandomGen, StartsElsewhereEachTime)
{
    double numbers[2];
    for (double& number : numbers) {
        ASSERT_EQ(RandomGenInit(), kNoErr);
        RandomGen(&number);
        RandomGenUninit();
    }
    EXPECT_NE(numbers[0], numbers[1]);
}

TEST(RandomGen, NoPartStartsAtZero)
{
    constexpr int32_t kManySeeds = 400000;  // of 30,000 possible seeds
    for (int32_t i = 0; i < kManySeeds; i++) {
        RandomGenState state;
        RandomGenInitState(&state);
        // A part is only multiplied and reduced, so one that starts at zero stays zero. With about
        // 13 draws for each possible seed, a zero among the seeds would almost surely turn up.
        ASSERT_TRUE(state.s1 && state.s2 && state.s3) << state.s1;
    }
}

TEST(VersionText, WritesEachMode)
{
    // Read as hex digits, 0x08214002 is major 08, minor 2, fix 1, stage 4 (a) and build 002. Text
    // mode drops a zero fix and the suffix of a release (stage 8), while complete mode writes
    // both. The digits count as decimal, so 0x10 is major 10, and the unknown stage 3 becomes a
    // question mark.
    struct { uint32_t version; int32_t mode; const char* text; } cases[] = {
        {0x08208001, kVersionText, "8.2"}, {0x08214002, kVersionText, "8.2.1a2"}, {0x08208001, kVersionComplete, "8.2.0r1"},
        {0x08208001, kVersionMajorMinor, "8.2"}, {0x08208001, kVersionWithFix, "8.2.0"}, {0x10008000, kVersionText, "10.0"},
        {0x12346105, kVersionText, "12.3.4b105"}, {0x08202010, kVersionText, "8.2d10"}, {0x08203000, kVersionComplete, "8.2.0?0"}};
    for (const auto& c : cases) {
        uint8_t text[16];
        VersionToPStrEx(c.version, text, VersionTextMode(c.mode));
        EXPECT_EQ(std::string((char*)text + 1, text[0]), c.text);
    }
    char buffer[4] = "xxx";
    // Three bytes can't hold "8.2" and its terminator, so the buffer is zeroed and not cut short.
    // The result is still the full length, without the terminator.
    EXPECT_EQ(BuildVersionString(0x08208001, kVersionText, buffer, 3), 3);
    EXPECT_EQ(std::string(buffer, 3), std::string(3, '\0'));
    EXPECT_EQ(BuildVersionString(0x08208001, kVersionText, buffer, 4), 3);
    EXPECT_STREQ(buffer, "8.2");
    EXPECT_EQ(BuildVersionString(0x08208001, kVersionText, nullptr, 0), 3);
}

}  // namespace
