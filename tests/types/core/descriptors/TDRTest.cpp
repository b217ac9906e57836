/*
 * Checks the handles through which descriptors are used. TDR views a descriptor that may be
 * shared, TDW allows changes and refuses checked-in ones, and the cluster versions accept only
 * clusters. Calls on an empty handle must give fixed answers instead of failing, and the first
 * test lists them.
 */
#include "types/core/descriptors/StaticTD.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/core/descriptors/TestKinds.h"
#include "types/kinds/containers/TDCluster.h"
#include <gtest/gtest.h>

TEST(TDR, NullAnswers)
{
    const TDR null;
    uint8_t datum[4] = {};
    EXPECT_EQ(null.GetTypeCode(), 255);
    EXPECT_FALSE(null.IsArray());
    EXPECT_FALSE(null.IsErrorCluster(1));
    EXPECT_EQ(null.DataSize(), 0);
    EXPECT_EQ(null.AlignDatum(13), 13);
    EXPECT_EQ(null.VerifyData(datum, nullptr), 0x100000);
    EXPECT_EQ(null.InflateDefData(datum, kForNewDatum, kIsClear), 1);
    EXPECT_EQ(null.CopyData(datum, datum, nullptr, 0), 42);
    // The data pointer is checked before the descriptor: a null pointer gives 1, and only with
    // valid data does the missing descriptor give 42.
    EXPECT_EQ(null.CopyData(nullptr, datum, nullptr, 0), 1);
    EXPECT_EQ(null.ResetToDefaultData(datum), 42);
    EXPECT_EQ(null.ResetToDefaultData(nullptr), 1);
    EXPECT_EQ(*null.GetName(), 0);
    EXPECT_FALSE(null.CloneOrCheckOut());
    EXPECT_EQ(null.Traverse(nullptr, nullptr, nullptr), 0);

    TDW writable;
    EXPECT_EQ(writable.SetName("a"), 42);
    EXPECT_EQ(writable.SetMarkBit(true), 42);
    EXPECT_EQ(writable.Ephemeralize(), 0);
    EXPECT_TRUE(writable.CheckIn() == GNullTD());
}

TEST(TDR, ReachesTheDescriptor)
{
    const TDR td(new TestLeaf(3));
    uint8_t source[] = {1, 2, 3, 4}, copy[4] = {};
    EXPECT_EQ(td.GetTypeCode(), 3);
    EXPECT_EQ(td.CopyData(source, copy, nullptr, 0), kNoErr);
    EXPECT_EQ(copy[3], 4);
    EXPECT_EQ(td.ResetToDefaultData(copy), kNoErr);
    // The reset overwrote the copied 4 with the leaf's default, zero.
    EXPECT_EQ(copy[3], 0);
    TDR result;
    // A leaf has nothing to decide about classes, so it hands back the given 5 and itself.
    EXPECT_EQ(td.CompareClassData(5, source, TDR(), &result), 5);
    EXPECT_TRUE(result == td);
}

// A writable handle must not turn into a shared one unnoticed. Callers have to choose between View
// and CheckIn.
static_assert(!std::is_convertible_v<TDW, TDR> && !std::is_convertible_v<const TDWCluster&, const TDR&>);

TEST(TDW, NeverReachesCheckedInDescriptors)
{
    TDW writable(new TestLeaf(3));
    ASSERT_EQ(writable.SetName("gain"), kNoErr);
    // View leads to the same object, still writable. CheckIn below gives a different one.
    const TDR view = writable.View();
    EXPECT_FALSE(view.GetTDImpPtr()->IsCheckedIn());
    const TDW sameObject = writable;
    EXPECT_TRUE(sameObject == writable);

    const TDR shared = writable.CheckIn();
    EXPECT_TRUE(shared.GetTDImpPtr()->IsCheckedIn());
    EXPECT_FALSE(shared == view);

    // Wrapping a checked-in descriptor leaves the handle empty, so SetName fails with 42. To
    // change it, a caller needs the clone below.
    TDW refused(shared.GetTDImpPtr());
    EXPECT_FALSE(refused);
    EXPECT_EQ(refused.SetName("offset"), 42);
    const TDW clone = shared.CloneOrCheckOut();
    ASSERT_TRUE(clone);
    EXPECT_TRUE(clone.GetTDImpPtr()->IsSameAs(*shared.GetTDImpPtr()));
}

TEST(TDROfKind, HoldsOnlyItsKind)
{
    const TDR row(new TDClusterImp), leaf(new TestLeaf(3));
    EXPECT_TRUE(TDRCluster(row) == row);
    EXPECT_FALSE(TDRCluster(row, false));
    EXPECT_FALSE(TDRCluster(leaf));
    EXPECT_FALSE(TDRCluster(TDR()));

    const TDW writableRow(row.GetTDImpPtr());
    EXPECT_TRUE(TDWCluster(writableRow).View() == row);
    EXPECT_FALSE(TDWCluster(TDW(leaf.GetTDImpPtr())));
    // Building the shared handle from a writable one checks the descriptor in, which is why
    // TDWCluster then refuses it.
    const TDRCluster shared(writableRow);
    ASSERT_TRUE(shared);
    EXPECT_TRUE(shared.GetTDImpPtr()->IsCheckedIn());
    EXPECT_FALSE(TDWCluster(shared.GetTDImpPtr()));
}

TEST(TDROfKind, BuildersLabelAndCheckIn)
{
    // A text builds a labelled cluster, and a null pointer builds one without a label.
    const TDWCluster writable("channels"), unlabelled(nullptr);
    std::string text;
    EXPECT_EQ(writable.GetName(text), kNoErr);
    EXPECT_EQ(text, "channels");
    EXPECT_FALSE(unlabelled.HasName());
    const TDRCluster shared("channels");
    ASSERT_TRUE(shared);
    EXPECT_TRUE(shared.GetTDImpPtr()->IsCheckedIn());
    EXPECT_TRUE(shared.GetTDImpPtr()->IsSameAs(*writable.GetTDImpPtr()));
}
