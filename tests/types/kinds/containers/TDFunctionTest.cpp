/*
 * Checks function types, whose elements are the terminals of a function, each with flags and
 * possibly with thralls, the terminals it follows. SomeFunction builds the sample that the tests
 * save in several versions, query and change in one respect at a time. Older versions of the
 * format keep less, so the tests state exactly what survives. A function type has no data of its
 * own, and the data calls on it are refused.
 */
#include "types/kinds/containers/TDFunction.h"
#include "support/DebugLines.h"
#include "types/core/StartedTypes.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/saved/TMTypeList.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/VisitedKind.h"

// A function type with two inputs and an output, which follows the first input.
static TDWFunction SomeFunction()
{
    TDWFunction td(nullptr);
    const std::pair<TDR, uint32_t> terminals[] = {{GetiL(), kTerminalRequired}, {GetStringTD(), 0x12340000}, {GetiL(), kTerminalOutput}};
    for (const auto& [type, flags] : terminals) {
        // The type goes first and its flags directly after it, so that the two lists stay in step.
        td << type;
        EXPECT_EQ(td.AppendTerminalFlags(TerminalFlags(flags)), kNoErr);
    }
    td.SetConPanePattern(17);
    td.SetFunctionFlags(kFunctionFlag0200);
    EXPECT_EQ(td.AddThrall(2, 0), kNoErr);
    return td;
}

TEST(TDFunction, RecordsReadBackEqual)
{
    const StartedTypes types;
    TDWFunction timed = SomeFunction();
    timed.SetFunctionFlag(kFunctionExtraWords, true);
    timed.SetExtraFlagWords(0x11223344, 55);
    // One type has no terminals, one is the plain sample and one also carries the extra flag
    // words.
    for (const TDRFunction& td : {TDRFunction(nullptr), TDRFunction(SomeFunction()), TDRFunction(timed)}) {
        TMTypeList list;
        ASSERT_EQ(list.AddTD(td.GetTDImpPtr()), kNoErr);
        for (uint32_t version : {0x10008000u, 0x10004016u, 0x08208000u}) {
            JQDataOptions options(version);
            FlatHandle flat;
            ASSERT_EQ(FlattenListOfTypes(&options, &list, nullptr, &flat.h, false, nullptr), kNoErr);
            TMTypeList read;
            ASSERT_EQ(UnFlattenTypeListHandle(options, flat.h, &read, nullptr, false, nullptr), kNoErr) << std::hex << version;
            // Checks both directions: the newest version must give back an equal type, and the
            // older ones must really lose something of the types that have terminals. The thralls
            // survive in all three versions.
            EXPECT_EQ(TDR(read.GetTD(0)) == td, version == 0x10008000u || td.NumTerminals() == 0) << std::hex << version;
            EXPECT_EQ(TDRFunction(TDR(read.GetTD(0))).GetThralls(), td.GetThralls());
        }
    }
}

// The writer and the reader of each version agree. Information that a version can't keep is left out.
TEST(TDFunction, ThrallsKeepToTheVersion)
{
    const StartedTypes types;
    TDWFunction writable = SomeFunction();
    // Terminal 2 now follows both inputs, 0 and 1, which not every version can express.
    ASSERT_EQ(writable.AddThrall(2, 1), kNoErr);
    const TDRFunction td(writable);
    const struct {
        uint32_t version;
        std::vector<uint16_t> thralls;
    } cases[] = {{0x08006014, {}}, {0x08006015, {}}, {0x08008005, {}}, {0x08008006, {1}}, {0x0820600F, {1}}, {0x08206010, {0, 1}}};
    // The versions stand in neighbouring pairs around the points where the format changes. Up to
    // 0x08008005 no thrall is kept, from 0x08008006 on one of the two, here 1, and from 0x08206010
    // on both.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.version);
        // A function without terminals has to be readable in each of these versions too.
        const TDRFunction read(ReadRecord(FlatRecord(TDRFunction(TDWFunction(nullptr)), c.version), c.version));
        EXPECT_TRUE(read);
        TMTypeList list;
        ASSERT_EQ(list.AddTD(td.GetTDImpPtr()), kNoErr);
        JQDataOptions options(c.version);
        FlatHandle flat;
        ASSERT_EQ(FlattenListOfTypes(&options, &list, nullptr, &flat.h, false, nullptr), kNoErr);
        // Hides the StartedTypes object of the same name, which stays alive until the end of the
        // test.
        TMTypeList types;
        ASSERT_EQ(UnFlattenTypeListHandle(options, flat.h, &types, nullptr, false, nullptr), kNoErr);
        const auto thralls = TDRFunction(TDR(types.GetTD(0))).GetThralledTerminals(2);
        EXPECT_EQ(std::vector<uint16_t>(thralls.begin(), thralls.end()), c.thralls);
    }
}

TEST(TDFunction, HasTerminalsWithFlags)
{
    const TDRFunction td(SomeFunction());
    EXPECT_EQ(td.NumTerminals(), 3u);
    EXPECT_TRUE(td.IsRequiredTerminal(0) && td.IsInputTerminal(0) && td.IsOutputTerminal(2));
    EXPECT_TRUE(td.IsThralledTo(2, 0));
    EXPECT_FALSE(td.IsThralledTo(0, 2));
    // Reading the flags of a terminal that doesn't exist gives 0, and as the output flag is
    // missing it counts as an input. Setting such flags is an error, as shown below.
    EXPECT_EQ(td.GetTerminalFlags(3), 0u);
    EXPECT_TRUE(td.IsInputTerminal(3));
    EXPECT_EQ(VisitedKind::Of(td), "Function");
    EXPECT_EQ(TDRFunction(td.CloneOrCheckOut()), td);
    EXPECT_EQ(SomeFunction().AddThrall(1, 255), kArgErr);
    EXPECT_EQ(SomeFunction().SetTerminalFlags(kTerminalPlain, 3), kArgErr);
    // The wrapped type is no function, so the answer is false even though no output flag is set.
    EXPECT_FALSE(TDRFunction(GetiL()).IsInputTerminal(0));
}

TEST(TDFunction, ComparesWhatCallersNotice)
{
    const TDRFunction td(SomeFunction());
    // Applies a single change to a new sample, so that each result can be traced to that change
    // alone.
    const auto changed = [](auto change) {
        TDWFunction other = SomeFunction();
        change(other);
        return TDRFunction(other);
    };
    // Several changes are compared twice, without flags and with a flag that ignores them. The
    // first result proves that the change took place, since errors of the setters are dropped. The
    // flag 0x20 ignores function flags and the flags of terminal 1, but not the missing required
    // flag of terminal 0 or another pattern. The flag 0x20000000 ignores an added thrall.
    const struct {
        TDRFunction other;
        int32_t flags;
        uint32_t result;
    } cases[] = {
        {td, 0, 0},
        {changed([](TDWFunction& f) { f.SetFunctionFlags(kFunctionPlain); }), 0, 0x2000},
        {changed([](TDWFunction& f) { f.SetFunctionFlags(kFunctionPlain); }), 0x20, 0},
        {changed([](TDWFunction& f) { (void)f.SetTerminalFlags(kTerminalPlain, 1); }), 0, 0x2000},
        {changed([](TDWFunction& f) { (void)f.SetTerminalFlags(kTerminalPlain, 1); }), 0x20, 0},
        {changed([](TDWFunction& f) { (void)f.SetTerminalFlags(kTerminalPlain, 0); }), 0x20, 0x2000},
        {changed([](TDWFunction& f) { f.SetConPanePattern(1); }), 0x20, 0x2000},
        {changed([](TDWFunction& f) { (void)f.AddThrall(2, 1); }), 0, 0x2000},
        {changed([](TDWFunction& f) { (void)f.AddThrall(2, 1); }), 0x20000000, 0},
        {changed([](TDWFunction& f) { f.SetFunctionFlag(kFunctionExtraWords, true); }), 0, 0x100},
        {changed([](TDWFunction& f) { f << GetiL(); }), 0, 0x1000},
        {changed([](TDWFunction& f) { (void)f.ReplaceEltTDAt(GetStringTD(), 0); }), 0, 0x100},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(td.GetTDImpPtr()->CmpTD(c.other.GetTDImpPtr().Get(), c.flags, 0), c.result) << &c - cases;
        // Swapping the two sides must only swap the sign, or sorting would depend on the order of
        // the input. Equal types give 0 both ways.
        EXPECT_EQ(td.CompareForSorting(c.other), -c.other.CompareForSorting(td)) << &c - cases;
    }
}

TEST(TDFunction, HasNoData)
{
    DebugLines lines;
    int32_t datum = 0;
    // The datum is only a placeholder. Both calls refuse the type with an error and one message
    // each.
    EXPECT_EQ(GetFctnTD().InflateDefData(&datum, kForNewDatum, kIsClear), kArgErr);
    EXPECT_EQ(GetFctnTD().CopyData(&datum, &datum, nullptr, 0), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "InflateDefData makes no sense on a function TD!"},
                                                    {kDWarn, "CopyData makes no sense on a function TD!"}}));
}
