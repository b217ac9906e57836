/*
 * Checks three scanning helpers: matching a list of names at an offset, reading a field of a given
 * width, and stepping over characters of one or two bytes. The last test lends its own table to
 * the global gFtab and clears it again.
 */
#include "core/memory/MemoryManager.h"
#include "text/strings/LString.h"
#include "text/strings/TextScan.h"
#include <gtest/gtest.h>

TEST(TextScan, FindsTheNameAtAPosition)
{
    LStrHandle names[2] = {};
    ASSERT_EQ(CToLHStr("JAN", &names[0]), kNoErr);
    ASSERT_EQ(CToLHStr("FEB", &names[1]), kNoErr);
    int32_t offset = 0;
    EXPECT_EQ(MatchNameListAt(names, 2, "feb 2009", 8, &offset), 1);
    EXPECT_EQ(offset, 3);
    // The first match moved the offset to 3, where the space matches no name; a failure leaves it
    // there.
    EXPECT_EQ(MatchNameListAt(names, 2, "feb 2009", 8, &offset), -1);
    EXPECT_EQ(offset, 3);
    EXPECT_EQ(MatchNameListAt(names, 2, "jan", 3, nullptr), 0);
    EXPECT_EQ(MatchNameListAt(names, 2, "fe", 2, nullptr), -1);
    EXPECT_EQ(MatchNameListAt(names, 2, "", 0, nullptr), -1);
    DSDisposeHandle(names[0]);
    names[0] = nullptr;
    EXPECT_EQ(MatchNameListAt(names, 2, "x", 1, nullptr), 0);  // an empty name matches at any place
    DSDisposeHandle(names[1]);
}

TEST(TextScan, ReadsFieldsByTheirWidth)
{
    const uint32_t record[] = {7, 0x00010002};
    // The field lies behind the first word; a width of 2 gives the low half of 0x00010002.
    EXPECT_EQ(ReadSizedField(record, 2), 2);
    EXPECT_EQ(ReadSizedField(record, 8), 0x00010002);
    EXPECT_EQ(ReadSizedField32(record), 0x00010002);
}

TEST(TextScan, StepsOverCharactersOfAFont)
{
    EXPECT_EQ(NextCharIndexInFont(nullptr, 4, 1), 5);
    FontRec fonts[] = {{0, kFontTwoByte}, {0, kFontTwoByte | kFontSystemRules}, {0, 0}};
    FontRec* table = fonts;
    gFtab = &table;
    // A two-byte font steps to the next even index, even from the middle of a pair. With the
    // system rules it steps by one.
    EXPECT_EQ(NextCharIndexInFont(nullptr, 4, 0), 6);
    EXPECT_EQ(NextCharIndexInFont(nullptr, 5, 0), 6);
    EXPECT_EQ(NextCharIndexInFont(nullptr, 4, 1), 5);
    EXPECT_EQ(NextCharIndexInFont(nullptr, 4, 2), 5);
    gFtab = nullptr;
}
