/*
 * Exercises the per-slot records that hold a control's operate, default and old values, and the
 * list that keeps them by index. Records are reference counted and may be shared with the list,
 * copied for a clone or filled from a data space. The last two tests watch memory instead: one for
 * values that own text handles, one for construction that stops halfway.
 */
#include "core/JQExcept.h"
#include "support/FailingMemory.h"
#include "support/LeakCheck.h"
#include "support/TestKQ.h"
#include "support/Texts.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/core/variants/DataPtr.h"
#include "types/kinds/texts/TDString.h"
#include "units/UnitsFixture.h"

class FPDCODataTest : public UnitsTest {
protected:
    // Makes a record whose operate value is the argument and whose default is 1, so the two can be
    // told apart; the old value is not given and reads as 0.
    static CountedPtr<FPDCOData> Value(int32_t value)
    {
        CountedPtr<FPDCOData> data = new FPDCOData(nullptr);
        const int32_t standard = 1;
        EXPECT_EQ(data->Init(GetiL(), &value, &standard, nullptr), kNoErr);
        return data;
    }
    static int32_t Int(void* datum) { return *static_cast<int32_t*>(datum); }
};

TEST_F(FPDCODataTest, KeepsOneRecordASlot)
{
    const auto a = Value(10), b = Value(20);
    {
        FPDCODataInterface data;
        // Adding at slot 2 of an empty list stretches it to three slots and leaves 0 and 1 null.
        // The list takes its own reference, so the count of a becomes 2.
        data.AddDCO(2, a);
        EXPECT_EQ(data.NumDCOs(), 3);
        EXPECT_EQ(data.GetData(1), nullptr);
        EXPECT_EQ(a->RefCount(), 2);
        // Inserting shifts later slots up, so a moves from 2 to 3; RemoveDCO(0) shifts it back to
        // 2. ClearDCO drops the record but keeps the slot, so the size stays 3.
        data.InsertDCO(0, b);
        EXPECT_EQ(data.GetData(3), a);
        EXPECT_EQ(Int(data.GetOperateDataPtr(3)), 10);
        EXPECT_EQ(Int(data.GetDefaultDataPtr(3)), 1);
        EXPECT_EQ(Int(data.GetOldDataPtr(3)), 0);
        EXPECT_TRUE(*data.GetOpDataTDR(3) == GetiL());
        data.RemoveDCO(0);
        EXPECT_EQ(b->RefCount(), 1);
        data.ClearDCO(2);
        EXPECT_EQ(data.NumDCOs(), 3);
        EXPECT_EQ(a->RefCount(), 1);
        // Put back so that the end of the scope has a reference to release.
        data.AddDCO(0, a);
    }
    EXPECT_EQ(a->RefCount(), 1);
}

TEST_F(FPDCODataTest, ReportsBadIndexes)
{
    FPDCODataInterface data;
    EXPECT_EQ(data.GetOperateDataPtr(-1), nullptr);
    EXPECT_EQ(data.GetOpDataTDR(0), nullptr);
    data.InsertDCO(1, Value(1));
    EXPECT_EQ(data.NumDCOs(), 0);
    EXPECT_EQ(m_lines.Take(), (std::vector<DebugLine>{
        {kDAbort, "FPDCODataInterface::GetOperateDataPtr invalid dcoIdx -1, m_dataArr.size() = 0"},
        {kDAbort, "FPDCODataInterface::GetOpDataTDR invalid dcoIdx 0, m_dataArr.size() = 0"},
        {kDWarn, "FPDCODataInterface::InsertDCO: pos 1 > m_dataArr.size() 0"}}));
}

TEST_F(FPDCODataTest, CopiesValuesForClones)
{
    const auto owner = Unit(kStandardKQ);
    FPDCODataInterface data;
    data.AddDCO(1, Value(10));
    // Copying makes a new record with the same value and the new owner instead of sharing the old
    // one; an empty slot stays empty.
    const FPDCODataInterface copy(data, nullptr, owner.get());
    EXPECT_EQ(copy.GetData(0), nullptr);
    EXPECT_NE(copy.GetData(1), data.GetData(1));
    EXPECT_EQ(copy.GetData(1)->Owner(), owner.get());
    EXPECT_EQ(Int(copy.GetOperateDataPtr(1)), 10);
    EXPECT_EQ(copy.GetData(1)->RefCount(), 1);
}

TEST_F(FPDCODataTest, TakesTheValuesOfADataSpace)
{
    TestKQ unit({{GetiL(), 0}, {GetfD(), 0}});
    unit.MakeReady();
    // Written before Init, which takes 42 as both operate and default value; the old value stays
    // 0.
    unit.ValueOf<int32_t>(0, &FPDCOInfoTableEntry::dataOffset) = 42;
    FPDCODataInterface data;
    ASSERT_EQ(data.Init(unit.dataSpace), kNoErr);
    EXPECT_TRUE(data.GetIsDSInSync());
    ASSERT_EQ(data.NumDCOs(), 2);
    EXPECT_EQ(Int(data.GetOperateDataPtr(0)), 42);
    EXPECT_EQ(Int(data.GetDefaultDataPtr(0)), 42);
    EXPECT_EQ(Int(data.GetOldDataPtr(0)), 0);
    EXPECT_TRUE(*data.GetOpDataTDR(1) == GetfD());
    EXPECT_EQ(data.GetData(1)->Owner(), unit.Unit());
    // Clearing a slot makes the list differ from the data space, so the in-sync mark is lost.
    data.ClearDCO(0);
    EXPECT_FALSE(data.GetIsDSInSync());
}

TEST_F(FPDCODataTest, ReleasesTheTextsOfItsValues)
{
    const LText text("abc");
    // The order of declarations matters: data is destroyed before leaks makes its check, and text,
    // made earlier, outlives both.
    const LeakCheck leaks(0);
    const CountedPtr<FPDCOData> data = new FPDCOData(nullptr);
    EXPECT_EQ(data->Init(GetStringTD(), &text.h, &text.h, nullptr), kNoErr);
}

// Memory may run out between the first and the second field of a cluster.
TEST_F(FPDCODataTest, LeavesNothingOfHalfAValue)
{
    TDWArray pair(1, GetiL());
    EXPECT_EQ(pair.SetDimSize(0, FixedSize(2)), kNoErr);
    const TDR type = TDRCluster(TDWCluster("pairs") << TDR(pair) << TDR(pair));
    const OwnedDatum value(type);
    const LeakCheck leaks(0);
    // Both the constructor and Init run inside the callback, so a failure at either point is
    // covered; the record is gone again when the callback returns.
    ForEachFailingAllocation([&] {
        return CodeOf([&] {
            const CountedPtr<FPDCOData> data = new FPDCOData(nullptr);
            return data->Init(type, value.GetData(), value.GetData(), nullptr);
        }) == kNoErr;
    });
}
