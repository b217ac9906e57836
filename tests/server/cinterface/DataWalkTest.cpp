// Outside code walks through data with the help of type descriptors or flattened types.
#include "server/cinterface/DataWalk.h"
#include "core/memory/AutoDeletor.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/flat/FlatWriter.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"
#include <cstring>
#include <gtest/gtest.h>

namespace {

// Has to match ReadingType field by field. It is packed because the type descriptor's layout has
// no gaps: with padding at the end, sizeof(Reading) would differ from the size that
// JQAllocateClusterTypeDesc reports.
struct __attribute__((packed)) Reading {
    double level;
    LStrHandle unit;
    int16_t place;
    uint8_t isValid;
};

TDR ReadingType()
{
    // The order of the elements gives their places in the data, so it follows the fields of
    // Reading.
    TDWCluster type("reading");
    type << GetfD() << GetStringTD() << GetiW() << GetBoolTD();
    return type.CheckIn();
}

TDR MeasureData(int16_t flavor) { return TDW(NewMeasureDataTD(MeasureDataFlavor(flavor))).CheckIn(); }
using Record = AutoDSPtr<int16_t*>;

TEST(DataWalk, FindsTheElementsOfClusters)
{
    const TDR type = ReadingType();
    Reading reading{2.5, nullptr, 7, 1};
    TypeDesc element = nullptr;
    EXPECT_EQ(JQClustGetNthElt(DescOf(type), &reading, 0, &element), &reading.level);
    EXPECT_EQ(GetScalarTypeFromTypeDesc(element), 9);
    EXPECT_EQ(JQClustGetNthElt(DescOf(type), &reading, 1, &element), &reading.unit);
    EXPECT_EQ(GetScalarTypeFromTypeDesc(element), kNoScalar);
    // Elements count from 0, so 4 is just past the last of the four. That gives null, as does a
    // type that isn't a cluster.
    EXPECT_EQ(JQClustGetNthElt(DescOf(type), &reading, 4, &element), nullptr);
    EXPECT_EQ(JQClustGetNthElt(DescOf(GetfD()), &reading, 0, nullptr), nullptr);

    // The flattened walk has no index. Each step moves the type position on and computes the next
    // address from the previous one, so both have to be carried from step to step.
    const Record record(TDIterReadWrite::FlattenTD(type));
    TDP at = JQClustGetFirstEltTDP(record);
    void* place = &reading;
    for (void* const expected : {static_cast<void*>(&reading.unit), static_cast<void*>(&reading.place), static_cast<void*>(&reading.isValid)})
        EXPECT_EQ(place = JQClustNextEltTDP(&at, place), expected);
}

TEST(DataWalk, FindsTheElementsOfArrays)
{
    // An array's data starts with one int32_t size per dimension, followed by the elements: here 2
    // times 3, so six doubles after 8 bytes of sizes.
    struct {
        int32_t sizes[2];
        double elements[6];
    } data = {{2, 3}, {}};
    const TDR array = TDWArray(2, GetfD()).CheckIn();
    TypeDesc element = nullptr;
    // The index counts through all dimensions with the last one running fastest: 4 is row 1,
    // column 1, as 1 * 3 + 1 = 4.
    EXPECT_EQ(JQArrayGetNthElt(DescOf(array), &data, 4, &element), &data.elements[4]);
    EXPECT_EQ(element, DescOf(GetfD()));
    EXPECT_EQ(JQArrayGetNthElt(DescOf(array), &data, -1, nullptr), nullptr);
    EXPECT_EQ(JQArrayGetNthElt(nullptr, &data, 0, nullptr), nullptr);

    const Record record(TDIterReadWrite::FlattenTD(array));
    TDP at = record;
    int32_t size = 0;
    // Moves the type position from the array to its element type and reports the element's size,
    // which JQArrayNextEltTDP then needs as its step.
    void* const first = JQArrayFirstEltTDP(&at, &data, &size);
    EXPECT_EQ(first, &data.elements[0]);
    EXPECT_EQ(size, int32_t(sizeof(double)));
    EXPECT_EQ(TypeOf(at), GetfD());
    EXPECT_EQ(JQArrayNextEltTDP(at, first, size), &data.elements[1]);
    EXPECT_EQ(JQArrayNextEltTDP(at, nullptr, size), nullptr);
}

TEST(DataWalk, MakesCopiesAndReleasesData)
{
    const TDR type = ReadingType();
    int32_t size = 0;
    auto* const reading = static_cast<Reading*>(JQAllocateClusterTypeDesc(DescOf(type), &size));
    ASSERT_TRUE(reading);
    EXPECT_EQ(size, int32_t(sizeof(Reading)));
    LStrHandle unit = nullptr;
    ASSERT_EQ(LStrFromPtr(&unit, 3, "bar"), kNoErr);
    // The cluster now holds the string, and there is no other owner that would dispose of it.
    reading->unit = unit;
    Reading copy{};
    EXPECT_EQ(CopyDataTypeDesc(DescOf(type), reading, &copy), kNoErr);
    EXPECT_EQ(StdStringFromLStr(copy.unit), "bar");
    // A copy has a string of its own. If both shared one handle, deflating both below would
    // release it twice.
    EXPECT_NE(copy.unit, reading->unit);
    EXPECT_EQ(CopyDataTypeDesc(DescOf(type), nullptr, &copy), kArgErr);
    EXPECT_EQ(CopyDataTypeDesc(nullptr, reading, &copy), kFailureErr);
    // Deflating releases what the data refers to, not the cluster itself. It comes before
    // JQDisposeCluster, after which the string could no longer be reached. The copy is on the
    // stack, so it is only deflated.
    EXPECT_EQ(DeflateDataWrapperTypeDesc(DescOf(type), reading), kNoErr);
    EXPECT_EQ(DeflateDataWrapperTypeDesc(DescOf(type), &copy), kNoErr);
    JQDisposeCluster(reading);

    UHandle numbers = JQAllocateArrayTypeDesc(DescOf(GetInt1DTD()), 3);
    ASSERT_TRUE(numbers);
    // The length stands in front of the elements.
    reinterpret_cast<int32_t*>(*numbers)[0] = 3;
    EXPECT_EQ(JQResizeArrayTypeDesc(DescOf(GetInt1DTD()), 5, &numbers), kNoErr);
    // The length takes 4 bytes and five elements take 2 bytes each, so 14 in all. The handle may
    // be larger than that.
    EXPECT_GE(DSGetHandleSize(numbers), 4u + 5 * 2);
    // A type that isn't an array is refused, and the handle still has to be disposed of by the
    // caller.
    EXPECT_EQ(JQResizeArrayTypeDesc(DescOf(GetfD()), 5, &numbers), kArgErr);
    DSDisposeHandle(numbers);
}

TEST(DataWalk, KnowsMeasurementData)
{
    EXPECT_TRUE(GetClusterTypeDescFromMeasData(DescOf(MeasureData(kFloat64Waveform))));
    // Being measurement data isn't enough: a digital table yields no cluster type here, while a
    // waveform does.
    EXPECT_FALSE(GetClusterTypeDescFromMeasData(DescOf(MeasureData(kDigitalTable))));
    EXPECT_FALSE(GetClusterTypeDescFromMeasData(DescOf(GetfD())));
    EXPECT_TRUE(IsDigitalTable(DescOf(MeasureData(kDigitalTable))));
    EXPECT_FALSE(IsDigitalTable(DescOf(MeasureData(kFloat64Waveform))));
    EXPECT_FALSE(IsDigitalTable(nullptr));
}

}  // namespace
