/*
 * Checks descriptors that are built on first use and kept in static holders until ReleaseStaticTDs
 * empties them. The builder numbers its results through gBuilt, so a type code tells which build
 * is seen.
 */
#include "types/core/descriptors/StaticTD.h"
#include "types/core/descriptors/TestKinds.h"
#include <gtest/gtest.h>

extern int32_t gGlobalEntriesUsed;

static int32_t gBuilt;
static const TDR& GetTestTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDR(new TestLeaf(++gBuilt)); });
}

TEST(StaticTD, IsBuiltOnceAndAgainAfterRelease)
{
    ASSERT_EQ(InitStaticTDRegistry(), kNoErr);
    EXPECT_EQ(GetTestTD().GetTypeCode(), 1);
    EXPECT_EQ(GetTestTD().GetTypeCode(), 1);
    EXPECT_EQ(&GetTestTD(), &GetTestTD());
    EXPECT_EQ(gGlobalEntriesUsed, 1);

    const TDR kept = GetTestTD();
    // The release drops only the holder's reference, so the count of 1 is the copy in kept. The
    // next call builds number 2.
    ReleaseStaticTDs();
    EXPECT_EQ(kept.GetTDImpPtr()->RefCount(), 1);
    EXPECT_EQ(gGlobalEntriesUsed, 1);
    EXPECT_EQ(GetTestTD().GetTypeCode(), 2);
    UninitStaticTDRegistry();
}

TEST(StaticTD, FirstRegistrationWins)
{
    StaticTDHolder holder, other;
    RegisterStaticTD(&holder, new TestLeaf(1));
    RegisterStaticTD(&other, new TestLeaf(2));
    RegisterStaticTD(&holder, new TestLeaf(3));
    EXPECT_EQ(holder.Get().GetTypeCode(), 1);
    // New holders go to the front of a linked list. These two are local, so they must be released
    // before the test returns.
    EXPECT_EQ(other.next, &holder);
    ReleaseStaticTDs();
    EXPECT_FALSE(holder.filled);
    EXPECT_FALSE(other.filled);
    EXPECT_EQ(other.next, nullptr);
}

TEST(StaticTD, WithoutMemoryTheNextCallTriesAgain)
{
    static constinit StaticTDHolder typeContainer;
    // An empty result is not remembered.
    EXPECT_FALSE(StaticTD(typeContainer, [] { return TDR(); }));
    EXPECT_EQ(StaticTD(typeContainer, [] { return TDR(new TestLeaf(4)); }).GetTypeCode(), 4);
    ReleaseStaticTDs();
}
