/*
 * Checks FindMisfit, which compares the tables in a unit's start block with the type map and
 * returns the name of the first part that doesn't fit, or an empty text. Each case builds a fresh
 * unit that fits, changes a little of it and looks at the answer. One table lists unusual layouts
 * that have to be accepted, and another lists damage with the part that has to be named. Many rows
 * are counterparts, so a stricter or looser rule shows up in one of the two. Wires are an
 * exception: a misfit there is hidden in the table and not reported.
 */
#include "exec/dataspace/TableCheck.h"
#include "exec/charts/StripChart.h"
#include "support/DebugLines.h"
#include "support/TestKQ.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/CallTypeMap.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDPtr.h"
#include "types/kinds/containers/TDSubArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/refnums/TDTag.h"
#include "types/kinds/texts/TDPict.h"
#include "types/kinds/texts/TDString.h"

namespace {

// A unit with a number, a text and another number, as loaded from a file.
class CheckedKQ : public TestKQ {
public:
    // Element 0 is a 4-byte number, 1 a text and 2 an 8-byte number. The second value of each is
    // its copy routine, and the cases below exchange these to make a type and its routine
    // disagree.
    CheckedKQ() : TestKQ({{GetiL(), 3}, {GetStringTD(), 7, false}, {GetfD(), 4, true, true}}) {}

    DSInit& Init() { return *DSInitBlock(Header()); }
    // Looks the element up anew at each call, because Add can move the data space. Since C++17 the
    // right side of an assignment is evaluated first, so in "Panel(1).valueTmi = Add(...)" the
    // element is found after the move.
    FPDCOInfoTableEntry& Panel(int32_t i) { return static_cast<FPDCOInfoTableEntry*>(DSEntryData(dataSpace, kElements))[i]; }
    int32_t Place(int32_t entry) { return Map().GetDSOffset(entry); }
    // Returns the index of the entry in the map, which the Place fields hold. Offsets such as
    // valueSlot need Place() on top of it.
    int32_t Add(const TDR& type, uint32_t flags = 0)
    {
        uint32_t index = 0;
        EXPECT_EQ(DataSpaceAddEntry(dataSpace, type, &index, flags), kNoErr);
        return int32_t(index);
    }
};

}  // namespace

TEST(TableCheck, TakesTablesThatFit)
{
    CheckedKQ unit;
    unit.MakeDataSpace();
    // The unit fits before anything is changed, so the result of a case below comes from its
    // change alone.
    EXPECT_EQ(FindMisfit(unit.dataSpace), "");
}

// Layouts that compilers may produce, or that former versions produced.
TEST(TableCheck, TakesUnusualLayouts)
{
    // The lambdas capture nothing and so convert to plain function pointers. Each gets a unit of
    // its own, and the order of the rows doesn't matter.
    const struct { const char* name; void (*change)(CheckedKQ&); } cases[] = {
        {"a table with room to spare, behind all else", [](CheckedKQ& unit) { unit.Init().clumpsPlace = unit.Add(TDRAlignedBlock(5 * sizeof(QElement), 4)); }},
        {"a row of words", [](CheckedKQ& unit) {
             // Two calls take four words, a pair for each. The row of numbers has the same size as
             // a plain block, and only its type differs.
             unit.Init().callOffsetCount = 2;
             unit.Init().callOffsetsPlace = unit.Add(TDWRepeatedBlock(4, GetiL(), nullptr).CheckIn());
         }},
        {"a record of numbers", [](CheckedKQ& unit) {
             TDWCluster record(nullptr);
             // Adds 4-byte numbers until they cover a QElement, so the record has the right size
             // but describes none of the clump's own fields.
             for (size_t i = 0; i < sizeof(QElement); i += sizeof(int32_t))
                 record << GetiL();
             unit.Init().clumpsPlace = unit.Add(TDRCluster(record));
         }},
        {"lists in blocks of their own", [](CheckedKQ& unit) {
             // listsPlace names only the first of the two blocks. The second list is found in the
             // entry after it, so the two calls of Add have to stay next to each other.
             unit.Init().countC = unit.Init().countD = 1;
             unit.Init().listsPlace = unit.Add(TDRAlignedBlock(4, 4));
             unit.Add(TDRAlignedBlock(4, 4));
         }},
        {"a value in an entry of its own, without one for the panel", [](CheckedKQ& unit) {
             // The value has a type and an entry of its own, and -1 says that there is none for
             // the panel.
             unit.Panel(1).valueTmi = unit.Add(GetStringTD());
             unit.Panel(1).opTmi = -1;
         }},
        {"both values in entries of their own", [](CheckedKQ& unit) {
             unit.Panel(0).valueTmi = unit.Add(GetiL());
             unit.Panel(0).opTmi = unit.Add(GetiL());
         }},
        {"values without a size", [](CheckedKQ& unit) {
             // Empty records take no bytes, so there is nothing to copy and no terminal to
             // connect. The number added last puts other data behind them, so their place isn't
             // simply the end of the data space.
             unit.Panel(0).connNum = -1;
             unit.Panel(0).copyProcIdx = 0;
             unit.Panel(0).valueTmi = unit.Add(TDRCluster(TDWCluster(nullptr)));
             unit.Panel(0).opTmi = unit.Add(TDRCluster(TDWCluster(nullptr)));
             unit.Add(GetfD());
         }},
        {"an element that isn't connected, without a pointer", [](CheckedKQ& unit) { unit.Panel(2).connNum = -1, unit.Panel(2).valueSlot = 0; }},
        {"a run that never begins by itself, for which an element has no pointer", [](CheckedKQ& unit) {
             // countE makes a run begin with the value of element 0, which has no pointer. In an
             // ordinary unit this is a misfit, as the other table shows, but a subroutine's run
             // doesn't begin by itself.
             unit.isSubroutine = true;
             unit.Init().countE = 1;
             unit.Panel(0).valueSlot = 0;
         }},
        {"a subroutine without clumps, and a place for one", [](CheckedKQ& unit) { unit.isSubroutine = true, unit.Init().clumpCount = 0; }},
        {"the same of a global", [](CheckedKQ& unit) {
             unit.Header()->unitType = kGlobalKQ;
             unit.Init().countE = 1;
             unit.Panel(0).valueSlot = 0;
         }},
        {"an output in the place of an input", [](CheckedKQ& unit) {
             // Two elements may share a pointer slot if one is an output. Without the changed
             // flags, the same sharing is refused in the other table.
             unit.Panel(2).flags = kFPDCOBound | 0;
             unit.Panel(2).valueSlot = unit.Panel(0).valueSlot;
         }},
        {"a call record with its fields", [](CheckedKQ& unit) { unit.Init().paramTablePlace = unit.Add(MakeParamTableClusterTD(3)); }},
        {"the longer record of older versions, with the fields of its status", [](CheckedKQ& unit) {
             TDWCluster record(nullptr);
             record << GetDCOOpDataFlagsDiagTD();
             for (int32_t value = 0; value < 5; value++)
                 record << GetiL();
             const int32_t added = unit.Add(TDRCluster(record));  // moves all data of the unit
             // The element is looked up only after the entry is added, as a reference from before
             // would lead to the old place.
             FPDCOInfoTableEntry& element = unit.Panel(0);
             element.tmi = added;
             element.statusOffset = unit.Place(element.tmi);
             // In this record one more word lies between the status and the transfer value, and
             // the operate value follows 4 bytes later.
             element.transferOffset = element.statusOffset + int32_t(sizeof(FPDCOStatus)) + 4;
             element.opDataOffset = element.transferOffset + 4;
         }},
        {"pointers that are called so", [](CheckedKQ& unit) { unit.Panel(0).valueSlot = unit.Place(unit.Add(TDRPtr(""))); }},
        {"a pane that has changed since", [](CheckedKQ& unit) { unit.terminalsOfPane = 2, unit.Panel(0).connNum = 1, unit.Panel(2).connNum = 3; }},
        {"nodes that share entries", [](CheckedKQ& unit) {
             // Four nodes share a table with two entries of 8 bytes. The index has a word for each
             // node: node 3 uses entry 1, and the others use entry 0.
             unit.Init().debugNodeCount = 4;
             unit.Init().debugTablePlace = unit.Add(TDRAlignedBlock(2 * 8, 4));
             unit.Init().debugIndexPlace = unit.Add(TDRAlignedBlock(4 * 4, 4));
             static_cast<int32_t*>(DSEntryData(unit.dataSpace, unit.Init().debugIndexPlace))[3] = 1;
         }},
        {"a wire among others", [](CheckedKQ& unit) {
             // The wire's data begin 8 bytes inside a block of 64, not at the start of an entry.
             // Its type comes from another entry, which serves only as a description.
             const int32_t type = unit.Add(GetiL()), signals = unit.Add(TDRAlignedBlock(sizeof(DSSignal), 4));
             unit.Init().afterProbeCount = unit.Init().afterProbes = 1;
             unit.Init().afterProbesPlace = signals;
             *DSDatum<DSSignal>(unit.Header(), unit.Place(signals)) = {uint32_t(unit.Place(unit.Add(TDRAlignedBlock(64, 4))) + 8), uint32_t(type)};
         }},
        {"places for other panels", [](CheckedKQ& unit) {
             // An entry of this list takes 8 bytes, so four need 32. The counterpart below
             // provides only 16 and is refused.
             unit.Init().countH = 4;
             unit.Init().listHPlace = unit.Add(TDRAlignedBlock(4 * 8, 4));
         }},
        {"no panel", [](CheckedKQ& unit) { unit.Init().fpElementTablePlace = -1, unit.Init().fpElementCount = 0; }},
        {"another connector pane", [](CheckedKQ& unit) { unit.terminalsOfPane = 5; }},
    };
    for (const auto& c : cases) {
        DebugLines reports;
        CheckedKQ unit;
        unit.MakeDataSpace();
        c.change(unit);
        EXPECT_EQ(FindMisfit(unit.dataSpace), "") << c.name;
    }
}

// The second wire leads to numbers, but has the type of a text. A probe would read the numbers as a text, so this wire is hidden.
TEST(TableCheck, HidesWiresWithOtherDataAtTheirPlace)
{
    CheckedKQ unit;
    unit.MakeDataSpace();
    const int32_t text = unit.Add(GetStringTD()), numbers = unit.Add(TDRArray(1, GetfD()));
    const int32_t signals = unit.Add(TDRAlignedBlock(2 * sizeof(DSSignal), 4));
    unit.Init().afterProbeCount = 2;
    unit.Init().afterProbes = 1;
    unit.Init().afterProbesPlace = signals;
    DSSignal* const wires = DSDatum<DSSignal>(unit.Header(), unit.Place(signals));
    // This wire's place and type come from the same entry, so it has to stay. It shows that only
    // the other wire is hidden, and not the whole table.
    wires[0] = {uint32_t(unit.Place(text)), uint32_t(text)};
    wires[1] = {uint32_t(unit.Place(numbers)), uint32_t(text)};
    // FindMisfit reports nothing here but changes the table: it sets the storage of the second
    // wire to 0, so that no probe reads it. The unit itself can still run.
    EXPECT_EQ(FindMisfit(unit.dataSpace), "");
    EXPECT_EQ(wires[0].storage, uint32_t(unit.Place(text)));
    EXPECT_EQ(wires[1].storage, 0u);
}

TEST(TableCheck, TakesViewsOfArrays)
{
    TestKQ unit({{TDRArray(2, GetfD()), 9, false}});
    unit.MakeDataSpace();
    uint32_t view = 0;
    ASSERT_EQ(DataSpaceAddEntry(unit.dataSpace, TDRSubArray(2, GetfD()), &view, 0), kNoErr);
    // arrayView is an offset in the data space, not an index in the map, so the index has to be
    // converted first.
    static_cast<FPDCOInfoTableEntry*>(DSEntryData(unit.dataSpace, TestKQ::kElements))->arrayView = unit.Map().GetDSOffset(view);
    EXPECT_EQ(FindMisfit(unit.dataSpace), "");
}

TEST(TableCheck, TakesWhatIsKeptAsTexts)
{
    // A picture and a tag aren't of the text type, but both are kept as texts and so may use copy
    // routine 7.
    TestKQ unit({{GetPictTD(), 7, false}, {TDRTag(kAnyTag), 7, false}});
    unit.MakeDataSpace();
    EXPECT_EQ(FindMisfit(unit.dataSpace), "");
}

TEST(TableCheck, SaysWhatDoesNotFit)
{
    // The first text is the exact answer expected, and the second tells what is wrong in the case.
    // As only one part is named, a change that upsets several depends on the order of the checks.
    const struct { const char* misfit; const char* name; void (*change)(CheckedKQ&); } cases[] = {
        {"the type map", "a number with the fields of a panel element", [](CheckedKQ& unit) { unit.Add(GetiL(), kTMEOperateData); }},
        {"the panel's table", "no such entry", [](CheckedKQ& unit) { unit.Init().fpElementTablePlace = 99; }},
        {"the panel's table", "too many elements", [](CheckedKQ& unit) { unit.Init().fpElementCount = 1000; }},
        {"the clumps", "in the header", [](CheckedKQ& unit) { unit.Init().clumpsPlace = 0; }},
        {"the clumps", "more than memory has", [](CheckedKQ& unit) { unit.Init().clumpCount = 0x10000000; }},
        {"the clumps", "a negative count", [](CheckedKQ& unit) { unit.Init().clumpCount = -1; }},
        {"the clumps", "none, where there is one", [](CheckedKQ& unit) { unit.Init().clumpCount = 0; }},
        {"the clumps", "longer than its block", [](CheckedKQ& unit) { unit.Init().clumpCount = 2; }},
        {"the clumps", "over the elements", [](CheckedKQ& unit) { unit.Init().clumpsPlace = TestKQ::kElements; }},
        {"the clumps", "over the program's own data", [](CheckedKQ& unit) { unit.Init().clumpsPlace = TestKQ::kTerminals; }},
        {"the nodes", "an index that leads behind them", [](CheckedKQ& unit) {
             // Two nodes have the entries 0 and 1, so the 2 in the index leads just behind the
             // table. The sizes of both blocks are right, and only the content is wrong.
             unit.Init().debugNodeCount = 2;
             unit.Init().debugTablePlace = unit.Add(TDRAlignedBlock(2 * 8, 4));
             unit.Init().debugIndexPlace = unit.Add(TDRAlignedBlock(2 * 4, 4));
             static_cast<int32_t*>(DSEntryData(unit.dataSpace, unit.Init().debugIndexPlace))[1] = 2;
         }},
        {"the calls", "a count without a table", [](CheckedKQ& unit) { unit.Init().callOffsetCount = 1; }},
        {"list H", "half as long as its entries", [](CheckedKQ& unit) {
             // Four entries of 8 bytes need 32 bytes, and the block has 4 * 4 = 16.
             unit.Init().countH = 4;
             unit.Init().listHPlace = unit.Add(TDRAlignedBlock(4 * 4, 4));
         }},
        {"the lists", "too long", [](CheckedKQ& unit) { unit.Init().countC = 100000; }},
        {"the lists", "a negative count", [](CheckedKQ& unit) { unit.Init().countB = -2, unit.Init().countC = 3; }},
        {"the lists", "of elements without a table", [](CheckedKQ& unit) { unit.Init().fpElementTablePlace = -1, unit.Init().countE = 1; }},
        {"the lists", "more to copy out than there are", [](CheckedKQ& unit) { unit.Init().copyOutCountD = 5; }},
        {"the pointer of panel element 0", "a run would begin with a value that its code doesn't find", [](CheckedKQ& unit) { unit.Init().countE = 1, unit.Panel(0).valueSlot = 0; }},
        {"the call record", "over the elements", [](CheckedKQ& unit) { unit.Init().paramTablePlace = TestKQ::kElements; }},
        {"the charts", "one on the panel that has no record", [](CheckedKQ& unit) {
             // The counts and the place of the chart group fit. The misfit is that element 0
             // claims to have charts while the group holds no record for it.
             unit.Panel(0).displayFlags = kFPDCOHasCharts;
             unit.Init().charts = unit.Init().chartCount = 1;
             unit.Init().chartsPlace = unit.Add(TDRAlignedBlock(sizeof(ChartGroup), 4));
         }},
        {"the number of panel element 0", "it is another's", [](CheckedKQ& unit) { unit.Panel(0).dcoIdx = 1; }},
        {"the record of panel element 1", "that of another element", [](CheckedKQ& unit) { unit.Panel(1).statusOffset = unit.Panel(0).statusOffset; }},
        {"the record of panel element 0", "at the end of all memory", [](CheckedKQ& unit) { unit.Panel(0).statusOffset = 0x7FFFFFFC; }},
        {"the record of panel element 0", "of another type", [](CheckedKQ& unit) { unit.Panel(0).tmi = TestKQ::kTerminals + 1; }},
        {"the types of panel element 0", "no such type", [](CheckedKQ& unit) { unit.Panel(0).tmi = 99; }},
        {"the values of panel element 1", "a number is no text", [](CheckedKQ& unit) { unit.Panel(1).transferOffset = unit.Panel(0).transferOffset; }},
        {"the values of panel element 0", "a text is no number", [](CheckedKQ& unit) { unit.Panel(0).opDataOffset = unit.Panel(1).opDataOffset; }},
        {"the values of panel element 2", "outside", [](CheckedKQ& unit) { unit.Panel(2).opDataOffset = 0x100000; }},
        {"the pointer of panel element 0", "over the program's own data", [](CheckedKQ& unit) { unit.Panel(0).valueSlot = unit.Panel(1).transferOffset; }},
        {"the pointer of panel element 1", "that of another element", [](CheckedKQ& unit) { unit.Panel(1).valueSlot = unit.Panel(0).valueSlot; }},
        {"the pointer of panel element 1", "over a number that people set", [](CheckedKQ& unit) {
             // Both values of element 0 lie in one new entry. The pointer of element 1 would be
             // written over this number, although the entry isn't one of the program's own
             // terminals.
             unit.Panel(0).valueTmi = unit.Panel(0).opTmi = unit.Add(GetiL());
             unit.Panel(1).valueSlot = unit.Place(unit.Panel(0).valueTmi);
         }},
        {"the array view of panel element 0", "on a number", [](CheckedKQ& unit) { unit.Panel(0).arrayView = unit.Place(unit.Add(TDRAlignedBlock(64, 4))); }},
        {"the copy routine of panel element 0", "a number copied as a text", [](CheckedKQ& unit) { unit.Panel(0).copyProcIdx = 7; }},
        {"the copy routine of panel element 0", "a number copied as an array", [](CheckedKQ& unit) { unit.Panel(0).copyProcIdx = 9; }},
        {"the copy routine of panel element 0", "more bytes than it has", [](CheckedKQ& unit) { unit.Panel(0).copyProcIdx = 4; }},
        {"the copy routine of panel element 0", "a number as texts", [](CheckedKQ& unit) { unit.Panel(0).copyProcIdx = 14; }},
        {"the copy routine of panel element 1", "a text copied as a number", [](CheckedKQ& unit) { unit.Panel(1).copyProcIdx = 3; }},
        {"the terminal of panel element 0", "there are only three", [](CheckedKQ& unit) { unit.Panel(0).connNum = 3; }},
        {"the terminal of panel element 0", "that is a text", [](CheckedKQ& unit) { unit.Panel(0).connNum = 1; }},
    };
    for (const auto& c : cases) {
        DebugLines reports;
        // A new unit for each case, since a change would otherwise remain and could be the misfit
        // that the next case finds.
        CheckedKQ unit;
        unit.MakeDataSpace();
        c.change(unit);
        EXPECT_EQ(FindMisfit(unit.dataSpace), c.misfit) << c.name;
    }
}

TEST(TableCheck, NeedsAStartBlockOutOfTheFile)
{
    // With no flags, or with kTMENotSaved, the start block wouldn't come out of the file, so its
    // counts and places would mean nothing. kTMEWhole alone doesn't suffice.
    for (const uint32_t flags : {0u, kTMEWhole | kTMENotSaved}) {
        TestKQ unit({{GetiL(), 3}});
        unit.MakeDataSpace();
        DSTM map;
        // Copies the unit's map entry by entry and changes only the flags of entry 1, the start
        // block. Types and order stay the same, so the offsets still fit.
        for (uint32_t i = 0; i < unit.Map().GetSize(); i++)
            EXPECT_EQ(map.AddEntry(TypeMapEntry(unit.Map().GetTME(i).GetTD(), i == 1 ? flags : unit.Map().GetTME(i).GetFlags())), kNoErr);
        DSTM* const own = std::exchange(unit.Header()->typeMap, &map);
        EXPECT_EQ(FindMisfit(unit.dataSpace), "the start block");
        // The local map is destroyed before the unit, which was declared earlier. The unit has to
        // get its own map back first, or its header would point to one that is gone.
        unit.Header()->typeMap = own;
    }
}

TEST(TableCheck, KnowsWhereTheCodeEnds)
{
    // A pointer to a member chooses the offset under test, so all three fields are held to the
    // same limit.
    for (int32_t FPDCOInfoTableEntry::*offset :
         {&FPDCOInfoTableEntry::toOperateHook, &FPDCOInfoTableEntry::fromOperateHook, &FPDCOInfoTableEntry::customCopyOffset}) {
        TestKQ unit({{GetiL(), kCustomCopyProc}});
        unit.code = NewCodeBlock(64);
        unit.MakeDataSpace();
        DSInitBlock(unit.Header())->resumeCode = DSInitBlock(unit.Header())->retryCode = -1;  // nothing suspends the unit
        auto* const element = static_cast<FPDCOInfoTableEntry*>(DSEntryData(unit.dataSpace, TestKQ::kElements));
        EXPECT_EQ(FindMisfit(unit.dataSpace), "the routines of panel element 0") << "a block doesn't begin with code";
        // The first place that a routine may have is right behind the CodeEntry at the start of
        // the block. The two hooks are still 0 here, which is accepted as having none.
        element->customCopyOffset = sizeof(CodeEntry);
        EXPECT_EQ(FindMisfit(unit.dataSpace), "");
        // The block has 64 bytes, so 64 is the first offset behind it. In the third round this
        // replaces the valid copy offset that was just set.
        element->*offset = 64;
        EXPECT_EQ(FindMisfit(unit.dataSpace), "the routines of panel element 0");
    }
}
