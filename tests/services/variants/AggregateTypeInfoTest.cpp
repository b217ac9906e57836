/*
 * Checks the calls that take arrays, clusters and measurement data apart into variants and plain
 * arrays, and those that put a changed type back into a slot. The fixture's element and sizes
 * serve as outputs, so a later call in a test meets what an earlier one left there and has to
 * replace or clear it. The tests look at the slot as well as the status, because some refusals
 * empty it while others leave it alone.
 */
#include "services/variants/HeldTypes.h"
#include "support/FailingMemory.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/measurement/MeasureServices.h"

namespace {
// Members go away in reverse order, so types outlives the array and variant declared after it.
struct AggregateTypeInfo : testing::Test {
    AlignedTypes types;
    HeldArray<int32_t> sizes;
    HeldType element;
};
}  // namespace

TEST_F(AggregateTypeInfo, TakesArraysApart)
{
    HeldType table(TDRArray(2, GetiL())), cluster(GetClust0TD());
    ASSERT_EQ(GVariantTDR_GetArrayInfo(&table, &element, &sizes), kNoErr);
    EXPECT_EQ(element.Type(), GetiL());
    ASSERT_EQ(sizes.Count(), 2);
    // TDRArray was given no sizes, and such a dimension is reported as -1.
    EXPECT_EQ(sizes.At(1), -1);
    // A refusal must also clear what the table left in the outputs. Count() is 0 for an array
    // without elements and -1 for a null handle, so the array itself has to remain.
    EXPECT_EQ(GVariantTDR_GetArrayInfo(&cluster, &element, &sizes), kArgErr);
    EXPECT_TRUE(element.IsVoid());
    EXPECT_EQ(sizes.Count(), 0);
    EXPECT_EQ(GVariantTDR_GetArrayInfo(&table, nullptr, &sizes), kArgErr);
    EXPECT_EQ(GVariantTDR_GetArrayInfo(&table, &element, nullptr), kArgErr);
}

TEST_F(AggregateTypeInfo, ChangesArrays)
{
    HeldType array(TDRArray(1, GetiL(), "a")), number(GetfD());
    // Null sizes keep the dimensions; the label "a" stays too, and only the element type changes.
    ASSERT_EQ(GVariantTDR_ModifyArray(&array, &number, nullptr), kNoErr);
    EXPECT_EQ(array.Type(), TDRArray(1, GetfD(), "a"));
    HeldArray<int32_t> three{-1, 4, 5};
    // Sizes that are given replace the dimensions as well: three entries turn one dimension into
    // three, and entry 2 gives the last its size of 5.
    ASSERT_EQ(GVariantTDR_ModifyArray(&array, &number, &three), kNoErr);
    ASSERT_EQ(TDRArrayBase(array.Type()).GetNumDims(), 3u);
    EXPECT_EQ(TDRArrayBase(array.Type()).GetDimSize(2), 5);

    HeldType arrayToo(TDRArray(1, GetiL())), third(TDRArray(1, GetiL()));
    // An array cannot be the element of an array, and trying it empties the slot.
    EXPECT_EQ(GVariantTDR_ModifyArray(&array, &arrayToo, nullptr), kArgErr);
    EXPECT_TRUE(array.IsVoid());
    // Here element is still a null slot, so no new element type is given. This refusal, unlike the
    // others here, keeps the array.
    EXPECT_EQ(GVariantTDR_ModifyArray(&arrayToo, &element, nullptr), kArgErr);
    EXPECT_FALSE(arrayToo.IsVoid());
    // Passing the address of a null handle is not the same as passing nullptr: it is refused and
    // the slot is emptied.
    EXPECT_EQ(GVariantTDR_ModifyArray(&third, &number, &sizes), kArgErr);
    EXPECT_TRUE(third.IsVoid());
}

TEST_F(AggregateTypeInfo, ColumnVectors)
{
    HeldType vector(TDRArray(1, GetiL())), table(TDRArray(2, GetiL()));
    // Neither answer is 9, so a getter that writes nothing would be noticed.
    uint8_t isColumn = 9;
    ASSERT_EQ(GVariantTDR_ModifyColumnVector(&vector, 1), kNoErr);
    EXPECT_EQ(GVariantTDR_GetColumnVectorInfo(&vector, &isColumn), kNoErr);
    EXPECT_EQ(isColumn, 1);
    EXPECT_EQ(GVariantTDR_GetColumnVectorInfo(&table, &isColumn), kNoErr);
    EXPECT_EQ(isColumn, 0);
    // Two dimensions cannot be a column vector. The refusal empties the slot, which is why the
    // getter then fails on the same variable.
    EXPECT_EQ(GVariantTDR_ModifyColumnVector(&table, 1), kArgErr);
    EXPECT_TRUE(table.IsVoid());
    EXPECT_EQ(GVariantTDR_GetColumnVectorInfo(&table, &isColumn), kArgErr);
}

TEST_F(AggregateTypeInfo, RebuildsClusters)
{
    HeldType cluster(TDRCluster(TDWCluster("c") << GetfD())), none(GetClust0TD()), number(GetiL());
    // Rebuilding the cluster must drop this attribute.
    cluster.AddAttribute();
    // The null entry becomes a void field, and a void field comes back as a null entry.
    HeldArray<JqVariant*> fields{NewVariant(GetiL()), nullptr, NewVariant(GetStringTD())};
    // One entry more than the cluster has fields, so the getter must shorten the array from four
    // to three.
    HeldArray<JqVariant*> found{NewVariant(GetiL()), nullptr, NewVariant(GetiL()), NewVariant(GetiL())};
    ASSERT_EQ(GVariantTDR_ModifyCluster(&cluster, &fields), kNoErr);
    EXPECT_EQ(cluster.Type(), TDRCluster(TDWCluster("c") << GetiL() << GetVoidTD() << GetStringTD()));
    EXPECT_FALSE(cluster.v->HasAttributeNamed("a"));
    ASSERT_EQ(GVariantTDR_GetClusterInfo(&cluster, &found), kNoErr);
    ASSERT_EQ(found.Count(), 3);
    EXPECT_EQ(found.At(1), nullptr);
    EXPECT_EQ(found.At(2)->GetType(), GetStringTD());
    // A cluster without fields is a valid answer with no entries, whereas a number is an error.
    EXPECT_EQ(GVariantTDR_GetClusterInfo(&none, &found), kNoErr);
    EXPECT_EQ(found.Count(), 0);
    EXPECT_EQ(GVariantTDR_GetClusterInfo(&number, &found), kArgErr);
    EXPECT_EQ(GVariantTDR_ModifyCluster(&number, &fields), kArgErr);
    EXPECT_TRUE(number.IsVoid());
}

TEST_F(AggregateTypeInfo, RunsOutOfMemoryCleanly)
{
    const TDR type = TDRCluster(TDWCluster("c") << GetiL() << GetStringTD());
    HeldType cluster(type);
    ForEachFailingAllocation([&] {
        HeldArray<JqVariant*> found;
        const MgErr err = GVariantTDR_GetClusterInfo(&cluster, &found);
        // After a failure the array may be null (-1) or empty (0), but not partly filled. The
        // lambda returns true once the call has succeeded.
        EXPECT_TRUE(err ? found.Count() <= 0 : found.Count() == 2);
        return !err;
    });
}

TEST_F(AggregateTypeInfo, MeasurementData)
{
    const MeasureServices services;
    HeldType waveform(TDR(NewMeasureDataTD(kFloat64Waveform))), number(GetiL());
    int16_t flavor = -1;
    ASSERT_EQ(GVariantTDR_GetMDTInfo(&waveform, &flavor, &element), kNoErr);
    EXPECT_EQ(flavor, kFloat64Waveform);
    EXPECT_TRUE(element.Type().IsClust());
    // The refusal resets both outputs, which still hold the waveform's answers.
    EXPECT_EQ(GVariantTDR_GetMDTInfo(&number, &flavor, &element), kArgErr);
    EXPECT_EQ(flavor, 0);
    EXPECT_TRUE(element.IsVoid());
}
