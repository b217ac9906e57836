/*
 * Checks through positions and reference counts how a type list holds its descriptors while it
 * grows, has a place cleared and is copied. A second test repeats adding and copying under failing
 * allocations, where a list must stay usable and leak no reference.
 */
#include "types/core/saved/TMTypeList.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "types/core/descriptors/TestKinds.h"
#include <gtest/gtest.h>

TEST(TMTypeList, KeepsPlacesAndReferences)
{
    const TDImpPtr td = new TestLeaf(1);
    {
        TMTypeList list;
        EXPECT_EQ(list.GetNumTypes(), 0);
        int32_t position = 0;
        ASSERT_EQ(list.AddTD(td, &position), kNoErr);
        EXPECT_EQ(position, 1);
        for (int32_t n = 2; n <= 250; n++) {
            EXPECT_TRUE(list.AppendTD(list.GetTD(0), &position) == td);  // the type comes from the list that has to grow
            EXPECT_EQ(position, n);
        }
        // One reference belongs to td and 250 to the places of the list.
        EXPECT_EQ(td->RefCount(), 251);

        EXPECT_EQ(list.SetTD(0, nullptr), kArgErr);
        EXPECT_EQ(list.SetTD(251, nullptr), kArgErr);
        // SetTD counts places from 1 and GetTD from 0, so this clears what GetTD(249) reads.
        EXPECT_EQ(list.SetTD(250, nullptr), kNoErr);
        EXPECT_EQ(td->RefCount(), 250);
        const TMTypeList copy(list);
        EXPECT_EQ(copy.GetNumTypes(), 250);
        // The copy adds a reference for each of its 249 filled places: 250 + 249 = 499.
        EXPECT_EQ(td->RefCount(), 499);
        EXPECT_FALSE(copy.GetTD(249));
        EXPECT_FALSE(copy.GetTD(250));
        EXPECT_FALSE(copy.GetTD(-1));
    }
    EXPECT_EQ(td->RefCount(), 1);
}

TEST(TMTypeList, SurvivesWithoutMemory)
{
    DebugLines lines;
    const TDImpPtr td = new TestLeaf(1);
    ForEachFailingAllocation([&] {
        TMTypeList list;
        const bool started = lines.Take().empty();
        const MgErr err = list.AddTD(td);
        EXPECT_EQ(err, started ? kNoErr : kFailureErr);
        lines.Take();
        TMTypeList copy(list);
        const bool copied = lines.Take().empty();
        // The bool counts as 1 or 0: a failed copy is empty.
        EXPECT_EQ(copy.GetNumTypes(), copied);
        lines.Take();
        return started && copied;
    });
    EXPECT_EQ(td->RefCount(), 1);
}
