/*
 * Exercises typed pointers to data: a descriptor paired with an address gives element counts,
 * converted numbers, times, and ways into arrays, clusters and waveforms. Most tests lay out a
 * datum from digits, read or change it through the pointer and compare the digits or the variables
 * behind it. The pointers work directly on that storage, so a write through one is seen by the
 * next read. The owning variants also release what they hold.
 */
#include "types/core/variants/DataPtr.h"
#include "support/DebugLines.h"
#include "text/times/TimeManager.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"
#include <gtest/gtest.h>

namespace {
// GoogleTest makes a new fixture for each test, so m_types lasts exactly as long as one test.
class DataPtrs : public testing::Test {
    AlignedTypes m_types;
};

// Holds a time stamp like the real kind for them.
class Time : public TDImp {
public:
    TDTypeCode GetTypeCode() const override { return kTCMeasureData; }
    TDImpPtr NewInstance() const override { return new Time; }
    int32_t DataSizeCore(ITargetPlatformAlignment*) const override { return sizeof(ATime128); }
    bool IsTimestamp() const override { return true; }
};
}  // namespace

TEST_F(DataPtrs, ArraysTradeNumbersOfAnyType)
{
    TestDatum datum(TDRArray(1, GetiW()), "00000004 0001 FFFE 0003 0004");
    DataPtr array(&datum.Handle(), TDRArray(1, GetiW()));
    int32_t count = 0;
    array.GetElements(kTCFloat64, nullptr, 0, &count);
    EXPECT_EQ(count, 4);
    double numbers[7] = {9, 9, 9, 9, 9, 9, 9};
    array.GetElements(kTCFloat64, numbers, 6, &count);
    // Six numbers are asked for but the array has four, so the other two become 0. The seventh
    // keeps its 9 because it lies beyond the requested range.
    EXPECT_EQ(std::vector<double>(numbers, numbers + 7), (std::vector<double>{1, -2, 3, 4, 0, 0, 9}));
    // There is room for one number only, yet count still reports the four elements of the array.
    array.GetElements(kTCFloat64, numbers, 1, &count);
    EXPECT_EQ(numbers[1], -2);
    EXPECT_EQ(count, 4);

    const double others[] = {7, -8};
    ASSERT_EQ(array.SetElements(kTCFloat64, others, 2), kNoErr);
    // The array shrinks from four elements to two: the count 2, then 7 and -8 as 16-bit numbers,
    // 0007 and FFF8.
    EXPECT_EQ(datum.Digits(), "000000020007FFF8");
    // An array without elements is a null handle. The next lines show that such a handle can still
    // be counted and iterated.
    ASSERT_EQ(array.SetElements(kTCFloat64, others, 0), kNoErr);
    EXPECT_EQ(datum.Handle(), nullptr);
    EXPECT_EQ(array.NumElts(), 0);
    EXPECT_TRUE(array.Begin() == array.End());
    EXPECT_EQ(array.SetNumElts(-1), kMemErr);
}

TEST_F(DataPtrs, ArraysHaveAsManyDimensionsAsTheirType)
{
    DebugLines lines;
    const TDRArray type(2, GetfD());
    // Sizes 2 and 1 give two elements, 1.0 and 2.0, which a single loop visits.
    TestDatum datum(type, "00000002 00000001 3FF0000000000000 4000000000000000");
    DataPtr table(&datum.Handle(), type);
    EXPECT_EQ(table.NumElts(), 2);
    double sum = 0;
    for (DataEltPtr element = table.Begin(); element != table.End(); ++element)
        sum += element.GetDatumAsDouble();
    EXPECT_EQ(sum, 3);
    // One number can't say how two dimensions should change, so the call is refused.
    EXPECT_EQ(table.SetNumElts(5), kArgErr);
    UHandle none = nullptr;
    EXPECT_EQ(DataPtr(&none, GetfD()).ResizeArray(3), kFailureErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDAbort, "SetNumElts needs an array with one dimension"},
                                                    {kDWarn, "Type descriptor needs to be of Array type."}}));
}

TEST_F(DataPtrs, NumbersAndTimesStandForEachOther)
{
    const TDR timeType(new Time);
    ATime128 time(1.5), copy;
    int32_t number = 0;
    double real = 2.25;
    const JQDataPtr stamp(timeType, &time), integer(GetiL(), &number), floating(GetfD(), &real);
    EXPECT_EQ(stamp.GetDatumAsDouble(), 1.5);
    EXPECT_EQ(floating.GetDatumAsDouble(), 2.25);
    floating.GetDatumAsTimestamp(&copy);
    EXPECT_EQ(copy, ATime128(2.25));
    // The order matters: stamp points at time, so this stores -7 in time, and the next line passes
    // that value on to number.
    stamp.SetDatumFromDouble(-7);
    integer.SetDatumFromTimestamp(time);
    EXPECT_EQ(number, -7);
    stamp.SetDatumFromTimestamp(copy);
    // Source and destination are the same variable here, as stamp points at time.
    stamp.GetDatumAsTimestamp(&time);
    EXPECT_EQ(time, copy);

    DebugLines lines;
    stamp.GetDatumAsTimestamp(nullptr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "Bad Arg"}}));
}

TEST_F(DataPtrs, PlacesLeadThroughArraysAndClusters)
{
    const TDRCluster type(TDWCluster("") << GetiB() << GetfD() << TDRArray(1, GetiL()));
    // The fields hold 5, 2.5 and an array of the two numbers 10 and 11.
    TestDatum datum(type, "05 4004000000000000 00000002 0000000A 0000000B");
    const JQDataPtr cluster(type, datum.Data());
    EXPECT_EQ(cluster.NumElts(), 3);
    const DataNodeIter first = GetClusterFieldsBegin(cluster);
    EXPECT_EQ(first.GetDatumAsDouble(), 5);
    EXPECT_EQ(first.Advance(1).GetDatumAsDouble(), 2.5);
    // Two steps from the first field lead to the third, the array.
    const JQDataPtr array = first.Advance(1).Advance(1);
    EXPECT_EQ(array.NumElts(), 2);
    EXPECT_EQ(GetElementDatum(array, 1).GetDatumAsDouble(), 11);
    // A plain number counts as one element, itself at index 0. Any other index is an error, as the
    // end of this test shows.
    EXPECT_EQ(GetElementDatum(first, 0).GetDatumAsDouble(), 5);
    EXPECT_EQ(first.NumElts(), 1);
    // A number has no fields, so the iterator comes back with a null type.
    EXPECT_FALSE(GetClusterFieldsBegin(first).GetTD());

    DebugLines lines;
    (void)GetElementDatum(first, 1);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDAbort, "A single datum has no others beside it"}}));
}

TEST_F(DataPtrs, OwnersReleaseTheirData)
{
    OwnedDatum text(TDRString("", 0x80000003));  // has room for exactly 3 bytes
    EXPECT_NE(*static_cast<UHandle*>(text.GetData()), nullptr);
    OwnedArrayDataPtr numbers(kTCInt32);
    const int8_t values[] = {1, -1};
    ASSERT_EQ(numbers.SetElements(kTCInt8, values, 2), kNoErr);
    EXPECT_EQ(GetElementDatum(numbers, 1).GetDatumAsDouble(), -1);
    // The handle is copied first, since after Deflate the datum can no longer tell which block it
    // had.
    const UHandle block = *static_cast<UHandle*>(numbers.GetData());
    numbers.Deflate();
    EXPECT_FALSE(DSIsValidHandle(block));
    // Deflate above released the block inside the datum. Dispose gives up the datum too, so its
    // address becomes null.
    text.Dispose();
    EXPECT_EQ(text.GetData(), nullptr);
}

TEST_F(DataPtrs, PlacesLeadThroughMeasurementData)
{
    const TDRFloat64Waveform type("wave");
    // Whole 64-bit words give zeroed storage aligned to 8 bytes. The extra word covers the
    // remainder of the division: 20 bytes would need 20 / 8 + 1 = 3 words.
    std::vector<uint64_t> wave(type.DataSize() / 8 + 1);
    const DataNodeIter first(JQDataPtr(type, wave.data()));
    // The fields are reached in order: the time stamp, a double, then the array.
    EXPECT_TRUE(first.GetTD().IsTimestamp());
    EXPECT_EQ(first.Advance(1).GetTD().GetTypeCode(), kTCFloat64);
    EXPECT_TRUE(first.Advance(2).GetTD().IsArray());
}
