/*
 * Checks the map that gives each type entry an offset in a data space. The tests cover alignment,
 * growth, a second platform with offsets of its own, sizes that no longer fit, indices out of
 * range and failing allocations. Most of them append through the fixture's Add, which returns the
 * offset that the new entry got.
 */
#include "types/core/DSTM.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/TestTarget.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/numbers/TDBasicNumeric.h"

namespace {
class DSTMTest : public testing::Test {
protected:
    AlignedTypes m_types;
    DSTM m_map;

    int32_t Add(const TDR& td, uint32_t flags = 0)
    {
        uint32_t index = 0;
        EXPECT_EQ(m_map.AddEntry(TypeMapEntry(td, flags), &index), kNoErr);
        // A new entry has to be the last one, so its index is one less than the size.
        EXPECT_EQ(index + 1, m_map.GetSize());
        return m_map.GetDSOffset(index);
    }
};
}  // namespace

TEST_F(DSTMTest, PlacesDataBehindEachOther)
{
    EXPECT_EQ(m_map.GetDSSize(), 0);
    EXPECT_EQ(Add(GetuB()), 0);
    EXPECT_EQ(Add(GetiL()), 4);
    EXPECT_EQ(Add(GetuB()), 8);
    EXPECT_EQ(Add(GetfD(), kTMENoStorage), 9);  // an entry without storage isn't even aligned
    EXPECT_EQ(m_map.GetDSSize(), 9);
    // The double before took no room, so the word moves from 9 up to 10 and ends at 12. The next
    // double is aligned to 16 and ends at 24.
    EXPECT_EQ(Add(GetiW(), 0x80), 10);
    EXPECT_EQ(Add(GetfD()), 16);
    EXPECT_EQ(m_map.GetDSSize(), 24);
    EXPECT_EQ(m_map.GetTME(4).GetFlags(), 0x80u);
    EXPECT_EQ(m_map.GetTME(5).GetTargetOffset(), 16);
}

TEST_F(DSTMTest, KeepsEntriesWhenItGrows)
{
    // Even entries after the first take their type out of the map itself, which has to work while
    // the map grows.
    for (int32_t i = 0; i < 250; i++)
        Add(i % 2 ? GetiL() : m_map.GetSize() ? m_map.GetTME(0).GetTD() : GetuB(), i);
    for (uint32_t i = 0; i < 250; i++) {
        EXPECT_TRUE(m_map.GetTME(i).GetTD() == (i % 2 ? GetiL() : GetuB()));
        EXPECT_EQ(m_map.GetTME(i).GetFlags(), i);
    }
}

TEST_F(DSTMTest, LaysOutASecondPlatform)
{
    // On the packed target the three entries start at 0, 1 and 5, while the data space aligns them
    // to 0, 4 and 8.
    TestTarget packed(1, 0, 8);
    DSTM map(MakeQuadChar("TEST"));
    for (const TDR& td : {GetuB(), GetiL(), GetfD()})
        ASSERT_EQ(map.AddEntry(TypeMapEntry(td, 0), nullptr, &packed), kNoErr);
    EXPECT_EQ(map.GetTME(2).GetDSOffset(), 8);
    EXPECT_EQ(map.GetTME(2).GetTargetOffset(), 5);
}

TEST_F(DSTMTest, RefusesDataBeyondItsOffsets)
{
    Add(GetiL());
    Add(TDRBlock(TDWBlock(0x40000000, nullptr)));
    // The map already ends at 4 + 0x40000000. Another 0x3FFFFFFC bytes would bring it to
    // 0x80000000, one more than an int32_t can hold.
    const TypeMapEntry more(TDRBlock(TDWBlock(0x3FFFFFFC, nullptr)), 0);
    // Starts at 7 to show that a refused entry sets the index to 0.
    uint32_t index = 7;
    EXPECT_EQ(m_map.AddEntry(more, &index), kArgErr);
    EXPECT_EQ(index, 0u);
    EXPECT_EQ(m_map.GetSize(), 2u);
    EXPECT_EQ(Add(GetiL()), 0x40000004);
}

TEST_F(DSTMTest, AnswersForAnEntryThatIsNotThere)
{
    DebugLines lines;
    Add(GetiL());
    EXPECT_FALSE(m_map.GetTME(1).GetTD());
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Invalid index accessing DSTM! pos = 1 m_size = 1"}}));
    // Asking for the offset gives -1 without a debug line, unlike GetTME.
    EXPECT_EQ(m_map.GetDSOffset(1), -1);
    EXPECT_TRUE(lines.Take().empty());
}

TEST_F(DSTMTest, SurvivesWithoutMemory)
{
    DebugLines lines;
    ForEachFailingAllocation([&] {
        DSTM map;
        // A map that couldn't be created must still answer. Adding fails, reading gives a null
        // type, and the two calls together leave a single debug line.
        if (!map.IsInitialized()) {
            EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Couldn't create the dstm."}}));
            EXPECT_EQ(map.AddEntry(TypeMapEntry(GetiL(), 0)), kFailureErr);
            EXPECT_FALSE(map.GetTME(0).GetTD());
            EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "The DSTM failed to initialize properly!"}}));
            return false;
        }
        // An exception leaves the loop before the increment, so added counts just the entries that
        // went in, and the map must hold exactly these.
        uint32_t added = 0;
        try {
            for (; added < 101; added++)
                EXPECT_EQ(map.AddEntry(TypeMapEntry(GetiL(), 0)), kNoErr);
        } catch (const std::bad_alloc&) {
        }
        EXPECT_EQ(map.GetSize(), added);
        return added == 101;
    });
}
