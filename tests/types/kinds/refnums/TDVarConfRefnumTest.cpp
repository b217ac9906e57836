#include "types/kinds/refnums/TDVarConfRefnum.h"
#include "core/memory/MemoryManager.h"
#include "support/DebugLines.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/VisitedKind.h"
#include <cstring>

namespace {

class TDVarConfRefnum : public testing::Test {
    AlignedTypes m_types;
};

TDR ConfigurationOf(const char* kind) { return TDR(TDImpPtr(new TDVarConfRefnumImp(MakeVarConfDAZu(kind)))->CheckIn()); }

void Fill(UHandle* block, const std::vector<int32_t>& words) { ASSERT_EQ(DSCopyBlockToHandle(block, words.data(), uint32_t(words.size() * 4)), kNoErr); }

}  // namespace

TEST_F(TDVarConfRefnum, IsSavedSharedAndVisited)
{
    const struct {
        const char* kind;
        const char* record;
    } cases[] = {{"Any", "000E0070" "000C" "00000000" "03416E79"}, {"Four", "00100070" "000C" "00000000" "04466F757200"}};
    for (const auto& c : cases) {
        const TDR td = ConfigurationOf(c.kind);
        EXPECT_EQ(FlatRecord(td), c.record);
        EXPECT_EQ(ReadRecord(c.record), td);
        EXPECT_EQ(VisitedKind::Of(td), "VarConfRefnum");
        EXPECT_EQ(td.CloneOrCheckOut().CheckIn(), td);
    }
    DebugLines lines;
    EXPECT_FALSE(ReadRecord("000E0070" "000C" "00000011" "03416E79"));
    EXPECT_EQ(lines.Take().at(0), (DebugLine{kDWarnInternal, "Unexpected variable configuration dazu version: 1"}));
    EXPECT_EQ(ConfigurationOf("Any").CmpTD(ConfigurationOf("Four"), 0), kDiffClass);
}

TEST_F(TDVarConfRefnum, HasAttributesWhileItIsBuilt)
{
    const TDWVarConfRefnum td(TDImpPtr(new TDVarConfRefnumImp(MakeVarConfDAZu("Network"))));
    bool enabled = false;
    EXPECT_TRUE(td.Imp()->getAttribute("Network:Enabled", enabled) && enabled);
    EXPECT_FALSE(td.Imp()->hasAttribute("Global:Enabled"));
    td.Imp()->setAttribute("Network:BuffSize", 5);
    int32_t size = 0;
    EXPECT_TRUE(td.Imp()->getAttribute("Network:BuffSize", size));
    EXPECT_EQ(size, 5);

    DebugLines lines;
    const TDRVarConfRefnum shared(td.CheckIn());
    const_cast<TDVarConfRefnumImp*>(shared.Imp())->setAttribute("Network:BuffSize", 6);
    EXPECT_FALSE(shared.Imp()->hasAttribute("Network:BuffSize"));
}

TEST_F(TDVarConfRefnum, DataAreCopiedAndSavedAsTheirNumberOfRecords)
{
    const TDR any = ConfigurationOf("Any"), network = ConfigurationOf("Network");
    DebugLines lines;
    const struct {
        std::vector<int32_t> words;
        const char* digits;
    } cases[] = {
        {{1, -1}, "00000000"},
        {{1, 12, 1, 7, 8, 1, 8, 0}, "00000002"},
        {{1, 0, 1, 0, 1}, "00000001"},
        {{1, 0x7FFFFFFF, 1, 7}, "00000001"},  // the distance leads out of the block
        {{1}, "00000000"},
    };
    for (const auto& c : cases) {
        TestDatum datum(network), copy(network), converted(any);
        Fill(&datum.Handle(), c.words);
        EXPECT_EQ(datum.Digits(), c.digits);
        ASSERT_EQ(network.CopyData(datum.Data(), copy.Data(), nullptr, 0), kNoErr);
        ASSERT_EQ(network.CopyDataConvert(any, datum.Data(), converted.Data(), 0), kNoErr);
        EXPECT_NE(copy.Handle(), datum.Handle());
        EXPECT_EQ(converted.Digits(), c.digits);
        EXPECT_EQ(any.CopyDataConvert(network, converted.Data(), copy.Data(), 0), kArgErr);
        ASSERT_EQ(network.ResetToDefaultData(copy.Data()), kNoErr);
        EXPECT_EQ(DSGetHandleSize(copy.Handle()), 8u);
    }
    TestDatum none(any, "DEADBEEF");
    EXPECT_EQ(none.Handle(), nullptr);
    EXPECT_EQ(none.Digits(), "00000000");
}
