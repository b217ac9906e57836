/*
 * Tests turning a record with nested texts and arrays into one that holds plain addresses instead
 * of handles, and turning it back. The handles are counted first, because the list that both calls
 * share is sized from that count. Two more tests cover a type that these calls refuse, and copies
 * between an array of fixed size and one of any size. The types are picked by their index in one
 * map.
 */
#include "data/space/LockFlat.h"
#include "core/memory/AutoDeletor.h"
#include "data/SomeMap.h"
#include "support/DebugLines.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDString.h"

namespace {
class LockFlatTest : public testing::Test {
protected:
    // Members are built in this order, so this exists before the descriptors in m_map are made and
    // outlives them.
    AlignedTypes m_types;
    struct Record { int32_t number; uint8_t *text, *empty; uint8_t** texts; double* numbers; };
    SomeMap m_map{TDRCluster(TDWCluster(nullptr) << GetiL() << GetStringTD() << GetStringTD() << TDRArray(1, GetStringTD()) << TDRArray(1, GetfD())),
                  GetPathTD(), GetiL(), TDRArray(1, GetiL()), Fixed()};

    static TDR Fixed()
    {
        TDWArray array(1, GetiL());
        EXPECT_EQ(array.SetDimSize(0, FixedSize(3)), kNoErr);
        return array.CheckIn();
    }
};
}

TEST_F(LockFlatTest, ExchangesHandlesForAddressesAndBack)
{
    const char digits[] = "00000005" "0000000141" "00000000" "00000002" "0000000142" "00000000" "00000001" "3FF0000000000000";
    TestDatum datum(m_map.GetTME(0).GetTD(), digits);
    // Two texts, the outer array with its two texts, and the array of numbers make 1 + 1 + 1 + 2 +
    // 1 = 6; empty texts count too. Without data, only the four handles in the record itself can
    // be counted.
    int32_t handles = 0, least = 0;
    EXPECT_EQ(CountDSHandlesDSTM(&m_map, 0, datum.Data(), &handles), 1);
    EXPECT_EQ(handles, 6);
    EXPECT_EQ(CountDSHandlesDSTM(&m_map, 0, nullptr, &least), 1);
    EXPECT_EQ(least, 4);

    // One leading count and a four-byte entry for each handle, 28 bytes here.
    AutoDSHandle<UHandle> list(DSNewHClr(4 * (1 + handles)));
    Record copy{};
    LockFlat(datum.Data(), &copy, &m_map, 0, list);
    const auto* const locked = static_cast<Record*>(datum.Data());
    EXPECT_EQ(BlockCmp(locked, &copy, sizeof copy), 0);
    EXPECT_EQ(copy.number, 5);
    EXPECT_EQ(*copy.text, 'A');
    EXPECT_EQ(copy.empty, nullptr);
    EXPECT_EQ(*copy.texts[0], 'B');
    EXPECT_EQ(copy.texts[1], nullptr);
    EXPECT_EQ(*copy.numbers, 1.0);
    auto* const used = reinterpret_cast<int32_t*>(*list);
    // The count goes back to zero before unlocking, while the entries behind it stay as LockFlat
    // left them.
    EXPECT_EQ(*used, handles);
    *used = 0;
    UnlockUnflat(datum.Data(), &copy, &m_map, 0, list);
    EXPECT_EQ(datum.Digits(), Compact(digits));
    EXPECT_EQ(BlockCmp(locked, &copy, sizeof copy), 0);
}

TEST_F(LockFlatTest, ReportsWhatCannotBeLocked)
{
    DebugLines reports;
    AutoDSHandle<UHandle> list(DSNewHClr(8));
    Path path = nullptr;
    LockFlat(&path, nullptr, &m_map, 1, list);
    UnlockUnflat(&path, nullptr, &m_map, 1, list);
    EXPECT_EQ(reports.Take(), (std::vector<DebugLine>{{3, "LockFlat: bad type=0x0032"}, {3, "UnlockUnflat: bad type=0x0032"}}));
    int32_t handles;
    EXPECT_EQ(CountDSHandlesDSTM(&m_map, 1, &path, &handles), 0);
    EXPECT_EQ(handles, 1);
}

TEST_F(LockFlatTest, CopiesBetweenArraysOfFixedAndOfAnySize)
{
    DebugLines reports;
    TestDatum any(m_map.GetTME(3).GetTD(), "00000002" "00000001" "00000002"), fixed(m_map.GetTME(4).GetTD());
    // Two items go into three places: the third becomes zero and the count is 3.
    EXPECT_EQ(CopyArrayFixedSizeDSTM(&m_map, 4, fixed.Data(), 3, any.Data()), kNoErr);
    EXPECT_EQ(fixed.Digits(), Compact("00000003" "00000001" "00000002" "00000000"));
    EXPECT_EQ(CopyArrayFixedSizeDSTM(&m_map, 2, fixed.Data(), 3, any.Data()), kArgErr);
    EXPECT_EQ(CopyArrayFixedSizeDSTM(&m_map, 4, fixed.Data(), 2, any.Data()), kArgErr);
    EXPECT_EQ(reports.Take(), (std::vector<DebugLine>{{2, "CopyArrayFixedSizeDSTM: Destination must be array. Got = 0x0003"},
                                                      {2, "CopyArrayFixedSizeDSTM: Source must be array. Got = 0x0003"}}));
}
