/*
 * Checks that a cache of flattened records returns the type built earlier instead of building it
 * again. Read, from the base class, sets `made` to the number of types built by that one call, so
 * the tests read the same digits repeatedly and look at the count. The cache is global: the
 * fixture starts and enables it for each test and takes it down afterwards.
 */
#include "types/core/saved/FlatTypeCache.h"
#include "types/core/saved/CountedRecords.h"

class FlatTypeCache : public CountedRecords {
protected:
    FlatTypeCache()
    {
        EXPECT_EQ(FlattenedTypeCache::Init(), kNoErr);
        gEnableFlatTypeCache = true;
    }
    ~FlatTypeCache()
    {
        // The cache is switched off before it is taken down, while the types of the base class
        // still exist.
        gEnableFlatTypeCache = false;
        FlattenedTypeCache::Uninit();
    }
};

TEST_F(FlatTypeCache, BuildsEqualRecordsOnce)
{
    const TDImpPtr row = Read("00000002 0007 4001 00 01 78 0008 0050 0001 0000 0001 0001");
    EXPECT_EQ(made, 2);
    EXPECT_EQ(Read("00000002 0007 4001 00 01 78 0008 0050 0001 0000 0001 0001"), row);
    EXPECT_EQ(made, 0);
    // The same elements, at another place in the list.
    EXPECT_EQ(Read("00000003 0005 0003 00 0007 4001 00 01 78 0008 0050 0001 0001 0001 0002"), row);
    EXPECT_EQ(made, 1);
    // The record has the same bytes, but its element is another type.
    EXPECT_NE(Read("00000002 0005 0003 00 0008 0050 0001 0000 0001 0001"), row);
    EXPECT_EQ(made, 1);

    const char* const withTypedef = "00000001 0011 00F1 00000000 00000000 0009 0001 00 0001 0000";
    const TDImpPtr named = Read(withTypedef);
    EXPECT_EQ(Read(withTypedef), named);
    EXPECT_EQ(made, 0);
}

TEST_F(FlatTypeCache, IsOnlyForWhatItCanTellApart)
{
    ExpectBuiltEachTime({{"kind that cannot pass over its records", "00000001 0004 0080 0001 0000"},
                         {"another version", "00000001 0005 0003 00 0001 0000", 0x09008000}});
}

TEST_F(FlatTypeCache, KeepsNothingAliveDuringACollection)
{
    const char* const number = "00000001 0005 0003 00 0001 0000";
    const TDImpPtr td = Read(number);
    const int32_t references = td->RefCount();
    SetGarbageCollectingTDs(true);
    // The missing reference is the one that the cache held.
    EXPECT_EQ(td->RefCount(), references - 1);
    Read(number);
    Read(number);
    EXPECT_EQ(made, 1);
    SetGarbageCollectingTDs(false);
    // The first read after the collection fills the cache again. Only the second one, whose count
    // is checked, finds the type there.
    Read(number);
    Read(number);
    EXPECT_EQ(made, 0);
}
