/*
 * Checks the calls that fill, copy, reset and release a variable whose type is found by an index
 * in a type map. The fixture keeps one record and its map for the tests that need them; others
 * build a map of their own. The calls must allocate what is missing, release what they replace and
 * refuse a type that doesn't fit the memory. The remaining tests cover copies of whole handles,
 * flat arrays with a fixed capacity, and a temporary datum that owns its value.
 */
#include "data/space/DataSpaceOps.h"
#include "core/memory/AutoDeletor.h"
#include "data/SomeMap.h"
#include "data/space/TempDatum.h"
#include "data/waveforms/MeasureClasses.h"
#include "support/DebugLines.h"
#include "support/Texts.h"
#include "text/strings/LString.h"
#include "types/kinds/containers/DeclaredSize.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/texts/TDSubString.h"
#include <algorithm>

namespace {
class DataSpaceOpsTest : public testing::Test {
protected:
    AlignedTypes m_types;
    // The fields follow the cluster in m_map one by one, so both must change together. The record
    // starts with null handles, which lets the destructor release it even if a test never filled
    // it.
    struct Record { int32_t number; LStrHandle text, fixed; } m_record{};
    SomeMap m_map{TDRCluster(TDWCluster(nullptr) << GetiL() << GetStringTD() << TDRString(nullptr, FixedSize(2)))};

    ~DataSpaceOpsTest() { DeflateDataDSTM(&m_map, 0, &m_record, &m_record + 1); }
    std::string Digits(Record* record) { return FlatData(m_map.GetTME(0).GetTD(), record, 1); }
};
// The default record: number 0, a text of count 0, and the fixed text with count 2 and two zero
// bytes.
constexpr char kDefault[] = "000000000000000000000002" "0000";
}

TEST_F(DataSpaceOpsTest, FillsCopiesAndReleasesARecord)
{
    EXPECT_EQ(InflateDefDataDSTM(&m_map, 0, &m_record), kNoErr);
    EXPECT_EQ(Digits(&m_record), kDefault);
    m_record.number = 5;
    ASSERT_EQ(CToLHStr("ab", &m_record.text), kNoErr);

    // Null handles in the target make the copy allocate its own.
    Record copy{};
    ASSERT_EQ(CopyDataDSTM(&m_map, 0, &m_record, &copy, 0), kNoErr);
    EXPECT_EQ(Digits(&copy), "000000050000000261620000" "00020000");
    // The copy is deep. With a shared handle, resetting the copy below would change the original
    // as well.
    EXPECT_NE(copy.text, m_record.text);
    EXPECT_EQ(ResetToDefaultDataDSTM(&m_map, 0, &copy), kNoErr);
    EXPECT_EQ(Digits(&copy), kDefault);
    // The last argument is the end of the record's memory. The handles must be null afterwards, so
    // that a later release finds nothing to free twice.
    EXPECT_GT(DeflateDataDSTM(&m_map, 0, &copy, &copy + 1), 0);
    EXPECT_FALSE(copy.text || copy.fixed);

    const LStrHandle text = m_record.text;
    // This call leaves a handle that exists as it is; the text stays the same block.
    // InflateDefDataDSTM below brings the whole record back to its default.
    EXPECT_EQ(InflateDefDataForCINDSTM(&m_map, 0, &m_record), kNoErr);
    EXPECT_EQ(m_record.text, text);
    EXPECT_EQ(InflateDefDataDSTM(&m_map, 0, &m_record), kNoErr);
    EXPECT_EQ(Digits(&m_record), kDefault);
}

// Data prepared for outside code get all their handles. A value that they have already, such as the interval, stays.
TEST_F(DataSpaceOpsTest, WaveformsKeepTheirInterval)
{
    // Set before the waveform type is made and withdrawn after the inner scope, so that the datum
    // is released while the manager is still there.
    SetMDTManagerForTDCore(GetMDTManager());
    const TDR waveformTD = TDRFloat64Waveform(nullptr);
    SomeMap map{waveformTD};
    {
        TestDatum waveform(waveformTD);
        // Two doubles, thus 16 bytes, lie before the interval.
        double* const interval = static_cast<double*>(waveform.Data()) + 2;
        *interval = 0.001;
        EXPECT_EQ(InflateDefDataForCINDSTM(&map, 0, waveform.Data()), kNoErr);
        EXPECT_EQ(*interval, 0.001);
        // Releases the handles, so the next call has to prepare the datum anew.
        waveformTD.DeflateDatum(waveform.Data(), true);
        *interval = 0;
        EXPECT_EQ(InflateDefDataForCINDSTM(&map, 0, waveform.Data()), kNoErr);  // an interval of 0 becomes 1, as in a new element of an array
        EXPECT_EQ(*interval, 1.0);
    }
    SetMDTManagerForTDCore(nullptr);
}

// Code may name a wrong type for a variable of its functions. Memory behind the variable must stay unchanged.
TEST_F(DataSpaceOpsTest, LeavesAloneWhatLiesBehindAFunctionsVariables)
{
    // The type asks for 60,000 bytes, but the variables below have four. Going by the type alone
    // would overwrite the stack.
    const TDR large = TDRBlock(TDWBlock(60'000, nullptr)), text = GetStringTD();
    SomeMap map{large, text};
    int32_t from = 5, to = 7;
    EXPECT_EQ(CopyDataDSTM(&map, 0, &from, &to, 0), kArgErr);
    EXPECT_EQ(InflateDefDataDSTM(&map, 0, &to), kArgErr);
    // The reset refuses as well, but with a different error than the copy and the fill.
    EXPECT_EQ(ResetToDefaultDataDSTM(&map, 0, &to), kFailureErr);
    EXPECT_EQ(CopyDataDSTM(&map, 1, &from, &to, 0), kArgErr);  // the number isn't a valid text handle
    EXPECT_EQ(to, 7);
    // Room for two blocks outside the stack. Copying the second half over the first succeeds, so
    // it is the place of the variable and not the size of the type that leads to the refusal.
    std::vector<uint8_t> elsewhere(120'000, 1);
    EXPECT_EQ(CopyDataDSTM(&map, 0, &elsewhere[60'000], elsewhere.data(), 0), kNoErr);
}

// A view owns no memory, so a function needn't prepare the variable that gets it.
TEST_F(DataSpaceOpsTest, CopiesViewsOverAnything)
{
    SomeMap map{GetSubStringTD()};
    const uint8_t text[] = "abc";
    // Starts at the last letter and steps back by one, so it reads c, b, a.
    const SString backwards{text + 2, 3, -1};
    // A null text, a negative length and an odd stride: the old content of the target must not be
    // checked.
    SString copy{nullptr, -5, 7};
    EXPECT_EQ(CopyDataDSTM(&map, 0, &backwards, &copy, 0), kNoErr);
    // Only the pointer is taken over, no letters are copied. The view is therefore valid only as
    // long as the array it points into.
    EXPECT_EQ(copy.text, text + 2);
}

TEST_F(DataSpaceOpsTest, AnswersWithoutAType)
{
    DebugLines reports;
    int32_t value = 1;
    // The map holds one type, so index 9 finds none. Each call has its own answer to that: an
    // argument error, a count of 0 or a failure. The value stays untouched in all cases.
    EXPECT_EQ(InflateDefDataDSTM(&m_map, 9, &value), kArgErr);
    EXPECT_EQ(DeflateDataDSTM(&m_map, 9, &value, &value + 1), 0);
    EXPECT_EQ(ResetToDefaultDataDSTM(&m_map, 9, &value), kFailureErr);
    EXPECT_EQ(CopyDataDSTM(&m_map, 9, &value, &value, 0), kFailureErr);
    EXPECT_EQ(value, 1);
}

TEST(CopyString, MakesAndEmptiesTexts)
{
    LText from("abc"), to;
    EXPECT_EQ(CopyString(from.h, nullptr), kArgErr);
    ASSERT_EQ(CopyString(from.h, &to.h), kNoErr);
    EXPECT_EQ(to.Str(), "abc");
    // A null source still yields a handle, which holds an empty text. The target is not set to
    // null.
    ASSERT_EQ(CopyString(nullptr, &to.h), kNoErr);
    EXPECT_TRUE(to.h && to.IsTight());
    EXPECT_EQ(to.Str(), "");

    LText block;
    // The block is copied with its count word, which is why the result can be read as a text
    // again.
    ASSERT_EQ(CopyHandle(reinterpret_cast<UHandle>(from.h), reinterpret_cast<UHandle*>(&block.h)), kNoErr);
    EXPECT_EQ(block.Str(), "abc");
    // Unlike CopyString, this leaves a block of 0 bytes, without room even for a count. It is no
    // text any more, so the test disposes of it directly.
    ASSERT_EQ(CopyHandle(nullptr, reinterpret_cast<UHandle*>(&block.h)), kNoErr);
    EXPECT_EQ(DSGetHandleSize(block.h), 0u);
    DSDisposeHandleAndClear(&block.h);
}

TEST(CopyFlatPreallocArray, StaysWithinItsCapacity)
{
    // 84 bytes are a count of 4 bytes and ten elements of 8 bytes. Byte 3 is the low byte of the
    // big-endian count, and byte 83 is the last byte of the last element.
    AutoDSHandle<UHandle> from(DSNewHClr(84)), to;
    (*from)[3] = 10;
    (*from)[83] = 7;
    EXPECT_EQ(CopyFlatPreallocArray(84, 4, from, nullptr, 1, 8, 1), kArgErr);
    // Ten elements need 4 + 10 * 8 = 84 bytes, so a capacity of 80 is refused.
    EXPECT_EQ(CopyFlatPreallocArray(80, 4, from, to.Slot(), 1, 8, 1), kArgErr);
    // The target has no handle yet. With 0 as the last argument none is made for it; with 1, as
    // further below, one is.
    EXPECT_EQ(CopyFlatPreallocArray(84, 4, from, to.Slot(), 1, 8, 0), kArgErr);
    EXPECT_EQ(CopyFlatPreallocArray(84, 4, nullptr, to.Slot(), 1, 8, 1), kNoErr);
    EXPECT_FALSE(to);
    ASSERT_EQ(CopyFlatPreallocArray(84, 4, from, to.Slot(), 1, 8, 1), kNoErr);
    EXPECT_EQ(BlockCmp(*from, *to, 84), 0);
    // A null source clears the count of a target that exists. Above, a target without a handle
    // stayed without one.
    ASSERT_EQ(CopyFlatPreallocArray(84, 4, nullptr, to.Slot(), 1, 8, 0), kNoErr);
    EXPECT_EQ((*to)[3], 0);
    (*from)[0] = 0x7F;  // claims more elements than any block has
    // The count is now 0x7F00000A. Times 8 it wraps in 32 bits to 0xF8000050, which is negative as
    // a signed number, so a plain comparison with the capacity after that would let it pass.
    EXPECT_EQ(CopyFlatPreallocArray(84, 4, from, to.Slot(), 1, 8, 0), kArgErr);
}

TEST(TempDatum, HoldsTheDefaultValueOfSmallAndLargeTypes)
{
    const AlignedTypes types;
    TempDatum datum;
    // Nothing was put into the datum yet, so there is nothing to release.
    EXPECT_EQ(datum.Release(true), kArgErr);
    for (const int32_t size : {200, 300}) {
        // The datum is initialised again without a release in between, so each call must give up
        // the former value itself.
        datum.Init(TDRBlock(TDWBlock(size, nullptr)));
        const auto* bytes = static_cast<const uint8_t*>(datum.GetData());
        EXPECT_EQ(std::count(bytes, bytes + size, 0), size);
        // A value of 200 bytes lies inside the object itself, one of 300 bytes outside it. A
        // pointer to a small value must therefore not outlive or leave the object.
        EXPECT_EQ(bytes >= reinterpret_cast<uint8_t*>(&datum) && bytes < reinterpret_cast<uint8_t*>(&datum + 1), size == 200);
    }
    datum.Init(TDRString(nullptr, FixedSize(2)));
    // The default of a fixed text isn't a null handle: it has its full count of 2 from the start.
    EXPECT_EQ((**static_cast<LStrHandle*>(datum.GetData()))->cnt, 2);
    EXPECT_GT(datum.Release(true), 0);
    EXPECT_EQ(datum.GetData(), nullptr);
}
