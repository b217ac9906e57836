/*
 * Checks how a unit's data space is prepared for a run and how the messages go, stop, resume and
 * retry act on it. TestKQ builds the data space. MakeReady gives one that is initialised, while
 * tests that change saved data first call MakeDataSpace and then NormalKQInitProc themselves.
 * Values pass between an element's transfer data, its operate data and the place that its pointer
 * slot leads to. Errors are observed through an event log that stands in for the application.
 */
#include "exec/dataspace/CProcs.h"
#include "components/IJQMain.h"
#include "core/memory/MemoryManager.h"
#include "exec/ClumpCode.h"
#include "exec/systems/ExecThreadLoop.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/TestKQ.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDSubArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"

namespace {

// Registers itself as the application for as long as it lives, and keeps the code of each posted
// event and the error number in args[3]. Tests create it before their units, so it outlives them.
struct EventLog : IJQMain {
    EventLog() { Component<IJQMain>::Provide(this); }
    ~EventLog() { Component<IJQMain>::Provide(nullptr); }
    MgErr PostUserEvent(CodeEvent code, const uint32_t (&args)[8], int32_t) override
    {
        codes.push_back(code);
        errors.push_back(args[3]);
        return kNoErr;
    }
    std::vector<int32_t> codes;
    std::vector<uint32_t> errors;
};

}  // namespace

TEST(KQInitProc, FindsEverythingThatTheBlockNames)
{
    TestKQ unit({{GetiL(), 3}, {GetfD(), 4}});
    DSHeader* const header = unit.MakeReady();
    EXPECT_EQ(header->fpElementCount, 2);
    EXPECT_EQ(unit.Element(1)->flatSize, 8);
    // Initialisation fills the pointer slot with the address of the element's operate data;
    // compiled code then finds the value through that slot.
    EXPECT_EQ(unit.ValueOf<void*>(1, &FPDCOInfoTableEntry::valueSlot), DSData(header, unit.Element(1)->opDataOffset));

    EXPECT_EQ(QEFromIdx(header, kQEFirstClump), header->clumps);
    EXPECT_EQ(header->clumps[0].index, kQEFirstClump);
    EXPECT_EQ(header->clumps[0].shortCount, 1);
    EXPECT_EQ(header->entry.callee.dataSpace, header);

    KQParamTable* const params = header->paramTable;
    ASSERT_NE(params, nullptr);
    EXPECT_EQ(params->tag, kKQParamTableTag);
    EXPECT_EQ(params->count, 2);
    EXPECT_EQ(params->Params()[1].value, DSData(header, unit.Element(1)->dataOffset));
    EXPECT_EQ(params->Params()[1].size, 8u);
    EXPECT_EQ(header->subKQCallClass, kCallSerial);
}

TEST(KQInitProc, ForgetsWhatWasSavedInTheMiddleOfARun)
{
    TestKQ unit({{GetiL(), 3}});
    DSHeader* const header = unit.MakeDataSpace();
    // The clump and the terminal's status are set before initialisation, as if the data had been
    // saved during a run. The old runner and lock would belong to a run that no longer exists, so
    // both have to be cleared.
    auto& clump = *static_cast<QElement*>(DSEntryData(unit.dataSpace, TestKQ::kClumps));
    clump.state = kQESuspended;
    clump.runner = reinterpret_cast<EContext*>(header);
    auto& status = *static_cast<FPDCOStatus*>(DSEntryData(unit.dataSpace, TestKQ::kTerminals));
    status.lock = 1;
    ASSERT_EQ(NormalKQInitProc(header), kNoErr);
    EXPECT_EQ(clump.state, kQEIdle);
    EXPECT_EQ(clump.runner, nullptr);
    EXPECT_EQ(status.lock, 0);
}

TEST(KQInitProc, MakesNoCallRecordForAnotherConnectorPane)
{
    TestKQ unit({{GetiL(), 3}});
    // The pane now has two terminals, while the unit was built with one element. As the two
    // disagree, no call record is made, but MakeReady still returns a header.
    unit.terminalsOfPane = 2;
    EXPECT_EQ(unit.MakeReady()->paramTable, nullptr);
}

TEST(KQInitProc, StartsOverAfterRunningOutOfMemory)
{
    TestKQ unit({{GetiL(), 3}, {GetiL(), 3}});
    DSHeader* const header = unit.MakeDataSpace();
    // All attempts use the same header, so a failed one has to leave it in a state from which the
    // next can start. The initialized flag must agree with the result each time, and the lambda
    // returns true once an attempt succeeds.
    ForEachFailingAllocation([&] {
        const MgErr err = NormalKQInitProc(header);
        EXPECT_EQ(err, header->initialized ? kNoErr : kMemErr);
        return err == kNoErr;
    });
    NormalKQDisposeProc(header);
}

TEST(KQInitProc, ShowsTheCodeAViewOfAnArray)
{
    const TDR array = TDRArray(2, GetiW());
    TestKQ unit({{array, 9, false}});
    DSHeader* const header = unit.MakeDataSpace();
    // The size of the map before the entry is added is the index that the entry gets. Adding it
    // can move the data space, so the code below asks for unit.Header() again instead of using
    // header.
    const uint32_t view = unit.Map().GetSize();
    ASSERT_EQ(DataSpaceAddEntry(unit.dataSpace, TDRAlignedBlock(sizeof(SubArray) + 8, 4), nullptr, 0), kNoErr);
    auto& element = *static_cast<FPDCOInfoTableEntry*>(DSEntryData(unit.dataSpace, TestKQ::kElements));
    element.arrayView = unit.Map().GetDSOffset(view);
    UHandle& operate = *DSDatum<UHandle>(unit.Header(), element.opDataOffset);
    // An array of 2 rows and 3 columns: 8 bytes for the two dimension sizes, then 6 elements of 2
    // bytes, 20 bytes in all.
    operate = DSNewHClr(8 + 6 * 2);
    reinterpret_cast<int32_t*>(*operate)[0] = 2;
    reinterpret_cast<int32_t*>(*operate)[1] = 3;
    ASSERT_EQ(NormalKQInitProc(unit.Header()), kNoErr);
    (void)header;

    const SubArray* const shown = unit.ValueOf<SubArray*>(0, &FPDCOInfoTableEntry::valueSlot);
    // The view skips the 8 bytes of dimension sizes. Strides count bytes: a row is 3 * 2 = 6, and
    // an element is 2.
    EXPECT_EQ(shown->dataPtr, *operate + 8);
    EXPECT_EQ(shown->dimensions[0].size, 2);
    EXPECT_EQ(shown->dimensions[0].stride, 6);
    EXPECT_EQ(shown->dimensions[1].stride, 2);
}

TEST(CProcs, GoesByTheCaller)
{
    TestKQ unit;
    DSHeader* const header = unit.MakeReady();
    CodeGoMsg(unit.dataSpace);
    EXPECT_EQ(header->goElement.stage, 0u);
    EXPECT_EQ(header->goElement.resumePoint, reinterpret_cast<void*>(Skidoodle));
    // The same message begins at stage 0 when callerWord is zero and at stage 2 when it isn't.
    header->callerWord = 1;
    CodeGoMsg(unit.dataSpace);
    EXPECT_EQ(header->goElement.stage, 2u);
}

TEST(CProcs, TellsTheApplicationOfErrorsThatNobodyCalledFor)
{
    EventLog events;
    TestKQ unit;
    DSHeader* const header = unit.MakeReady();
    // The unit's own goElement as its caller means that it was started by itself and not called by
    // another unit. Error 1393 then posts nothing, while 1004 posts one event with code 8.
    header->entry.caller = &header->goElement;
    CodeErrorStopMsg(unit.dataSpace, 4, 1393, unit.Unit());
    EXPECT_TRUE(events.codes.empty());
    CodeErrorStopMsg(unit.dataSpace, 4, 1004, unit.Unit());
    EXPECT_EQ(events.codes, std::vector<int32_t>{8});
    EXPECT_EQ(events.errors, std::vector<uint32_t>{1004});
}

TEST(CProcs, StopsTheCallerOfACalledUnit)
{
    EventLog events;
    TestKQ callee;
    DSHeader* const called = callee.MakeReady();
    TestKQ caller;
    DSHeader* const calling = caller.MakeReady();
    calling->entry.caller = &calling->goElement;
    // The called unit points to a clump of the calling one, which was started by itself. A stop in
    // the callee has to follow this chain upwards, and it ends in a single event, not one for each
    // unit.
    called->entry.caller = &calling->clumps[0];
    CodeErrorStopMsg(callee.dataSpace, 4, 1004, callee.Unit());
    EXPECT_EQ(events.codes, std::vector<int32_t>{8});
}

TEST(CProcs, TakesPanelValuesOverOnResume)
{
    TestKQ unit({{GetiL(), 3}});
    DSHeader* const header = unit.MakeReady();
    unit.Element(0)->isConstant = 1;
    // The new value waits in the transfer data. Resuming copies the 11 to where the pointer slot
    // leads and sets takenOver for this constant.
    DSFPStatus(header, unit.Element(0))->changedOnPanel = 1;
    unit.ValueOf<int32_t>(0, &FPDCOInfoTableEntry::transferOffset) = 11;
    EXPECT_EQ(CodeResumeMsg(unit.dataSpace), &header->entry.callee);
    EXPECT_EQ(*unit.ValueOf<int32_t*>(0, &FPDCOInfoTableEntry::valueSlot), 11);
    EXPECT_EQ(DSFPStatus(header, unit.Element(0))->takenOver, 1);
}

TEST(CProcs, RestoresInputsOnRetry)
{
    TestKQ unit({{GetiL(), 3}});
    DSHeader* const header = unit.MakeReady();
    unit.ValueOf<int32_t>(0, &FPDCOInfoTableEntry::transferOffset) = 11;
    // A retry goes the same way with inputs: the 11 in the transfer data replaces the operate
    // data, and the count of suspensions starts again at 0.
    header->callSuspends = 1;
    EXPECT_EQ(CodeRetryMsg(unit.dataSpace), &header->entry.callee);
    EXPECT_EQ(unit.ValueOf<int32_t>(0, &FPDCOInfoTableEntry::opDataOffset), 11);
    EXPECT_EQ(header->callSuspends, 0);
}
