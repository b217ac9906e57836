#include "types/core/saved/KnownRecords.h"
#include "types/core/descriptors/Dictionary.h"
#include "types/core/saved/CountedRecords.h"

using KnownRecords = CountedRecords;

static constexpr char kRowOfByte[] = "00000002 0007 4001 00 01 78 0008 0050 0001 0000 0001 0001";

TEST_F(KnownRecords, BuildEqualTypesOnce)
{
    const TDImpPtr row = Read(kRowOfByte);
    EXPECT_EQ(made, 2);
    EXPECT_EQ(Read(kRowOfByte), row);
    EXPECT_EQ(made, 0);
    // The record has the same bytes, but its element is another type.
    const TDImpPtr other = Read("00000002 0005 0003 00 0008 0050 0001 0000 0001 0001");
    EXPECT_NE(other, row);
    EXPECT_EQ(made, 2);
    EXPECT_EQ(Read(kRowOfByte), row);
    EXPECT_EQ(made, 0);
}

TEST_F(KnownRecords, AreOnlyThoseThatCanBeToldApart)
{
    ExpectBuiltEachTime({});
    Read("00000001 0005 0003 00 0001 0000");
    Read("00000001 0005 0003 00 0001 0000", 0x09008000);
    EXPECT_EQ(made, 1) << "a record of another version must not be taken from the cache";
}

// Remembering a record doesn't keep its type alive, and a released type isn't found.
TEST_F(KnownRecords, GoWithTheirTypes)
{
    const uint32_t types = GTDDictionary().GetHashTableEntries();
    (void)Read(kRowOfByte);
    EXPECT_EQ(GTDDictionary().GetHashTableEntries(), types + 2);
    GarbageCollectDictionaries();
    EXPECT_LE(GTDDictionary().GetHashTableEntries(), types);
    const TDImpPtr row = Read(kRowOfByte);
    EXPECT_EQ(made, 2);
    EXPECT_TRUE(row->IsClust());
}

// A type that is nested too deeply is refused, whether its records are remembered or not.
TEST_F(KnownRecords, ReachAsFarAsTheyDo)
{
    std::string nested = "00000000 0005 0003 00";
    uint32_t count = 1;
    for (; count < 2000; count++) {
        char record[32];
        snprintf(record, sizeof record, " 0008 0050 0001 %04X", count - 1);
        nested += record;
    }
    nested += " 0001 0000";
    char head[9];
    snprintf(head, sizeof head, "%08X", count);
    nested.replace(0, 8, head);
    const std::string bytes = BytesOf(nested.c_str());
    for (int32_t round = 0; round < 2; round++) {
        MemInputBuf buffer(bytes.data(), bytes.size());
        JQDataReader reader(&buffer, 0x10008000, nullptr, GetNonSwappingEndianizer(), 0);
        EXPECT_FALSE(reader.ReadTD().IsValid()) << round;
        EXPECT_EQ(reader.GetError(), kCorruptErr) << round;
    }
}
