/*
 * Tests the stages that a unit passes through outside of its own code: notices of its panel,
 * start, error stop, end, and the preparation of another free run. RunStageOf enters one stage of
 * KQNormalCRoutine, whose returned address serves as a status number for the code of a caller.
 * Events and ErrorLog take the place of the components that receive events and errors, so a test
 * can read what was sent, or make the sending fail. FreeUnit does the same for the components that
 * KQDoneProc turns to, and can stop or reset the unit in the middle of that call.
 */
#include "exec/running/KQNormalCRoutine.h"
#include "exec/running/KQDoneProc.h"
#include "exec/running/UnitRun.h"
#include "components/IEditor.h"
#include "components/IJQMain.h"
#include "exec/calls/ResetList.h"
#include "components/IFrontPanelExec.h"
#include "exec/interfaces/IDebuggee.h"
#include "exec/interfaces/IKQReservation.h"
#include "exec/systems/EContext.h"
#include "support/DebugLines.h"
#include "support/RunningExec.h"
#include "support/SilentObserver.h"
#include "support/TestKQ.h"
#include "types/kinds/numbers/TDBasicNumeric.h"

namespace {

// Provides itself as the component for as long as it lives and leaves none behind, so two of these
// must not overlap. An event is noted in `codes` only if it was accepted, while errors are noted
// even when `err` refuses the event.
struct Events : IJQMain {
    Events() { Component<IJQMain>::Provide(this); }
    ~Events() { Component<IJQMain>::Provide(nullptr); }
    MgErr PostUserEvent(CodeEvent code, const uint32_t (&args)[8], int32_t) override
    {
        // The position of the error among the words of an error stop event.
        constexpr int32_t kError = 3;
        if (!err)
            codes.push_back(code);
        if (code == kErrorStopEvent)
            errors.push_back(MgErr(args[kError]));
        return err;
    }
    std::vector<int32_t> codes;
    std::vector<MgErr> errors;
    MgErr err = kNoErr;
};

struct ErrorLog : IEditor {
    ErrorLog() { Component<IEditor>::Provide(this); }
    ~ErrorLog() { Component<IEditor>::Provide(nullptr); }
    void KQErrorNotify(Gexon*, DataSpace*, Gexon*, int32_t, MgErr err, IKQErrorNotifyModifyString*) override { errors.push_back(err); }
    std::vector<MgErr> errors;
};

// The stage travels in the element and not as an argument, so it has to be written before each
// call.
uintptr_t RunStageOf(DSHeader* header, QElement& clump, uint32_t stage)
{
    clump.stage = stage;
    return reinterpret_cast<uintptr_t>(KQNormalCRoutine(header, &clump));
}

}  // namespace

TEST(KQNormalCRoutine, AnswersTheCodeOfACalledUnit)
{
    const struct {
        const char* name;
        uint32_t stage;
        // A byte of the header that the case sets to 1, or null if it needs none. With
        // resetWithoutElement, a pending reset is not answered with kRunIsReset: the run goes on.
        uint8_t DSHeader::*flag;
        // `notices` becomes the panel flags of the call, and `isReset` marks the callee as being
        // stopped before the stage begins.
        uint8_t notices, isReset;
        uintptr_t status;
        // The events that the stage must post. The list is empty in the three cases with a pending
        // reset, so no notice is left over that could resume the unit a second time.
        std::vector<int32_t> events;
    } cases[] = {
        {"no program wants a notice", kStagePanelNotice, nullptr, 0, 0, kRunGoesOn, {}},
        {"the panel opens", kStagePanelNotice, nullptr, 2, 0, kRunWaits, {1}},
        {"reset before the notice", kStagePanelNotice, nullptr, 2, 1, kRunIsReset, {}},
        {"reset as a whole", kStagePanelNotice, &DSHeader::resetWithoutElement, 0, 1, kRunGoesOn, {}},
        {"inputs without a panel", kStageTakeInputs, &DSHeader::callerRecord, 0, 0, kRunGoesOn, {}},
        {"inputs only", kStageTakeInputsOnly, &DSHeader::callerRecord, 2, 0, kRunGoesOn, {}},
        {"after the panel", kStageAfterPanel, nullptr, 0, 0, kRunGoesOn, {}},
        {"no notice of the stop", kStageStopNotice, nullptr, 0, 0, kRunAfterStop, {}},
        {"a notice of the stop", kStageStopNotice, &DSHeader::stopNotice, 0, 0, kRunWaits, {2}},
        {"reset at the stop", kStageStopNotice, &DSHeader::stopNotice, 0, 1, kRunIsReset, {}},
        {"outputs", kStageShowOutputs, nullptr, 0, 0, kRunIsOver, {}},
        {"the end", kStageEndOfCallee, nullptr, 0, 0, kRunIsOver, {}},
        {"failed inputs", kStageFailed, nullptr, 0, 0, kRunIsReset, {}},
    };
    for (const auto& c : cases) {
        const DebugLines lines;
        const Events events;
        TestKQ unit({{GetiL(), 3}});
        DSHeader* const header = unit.MakeReady();
        header->callPanelFlags = c.notices;
        header->entry.callee.isBeingStopped = c.isReset;
        if (c.flag)
            header->*c.flag = 1;
        EXPECT_EQ(RunStageOf(header, header->entry.callee, c.stage), c.status) << c.name;
        EXPECT_EQ(events.codes, c.events) << c.name;
        header->entry.callee.isBeingStopped = 0;
    }
}

// After the call, a panel that the call opened is closed. One that was open before stays open.
TEST(KQNormalCRoutine, ClosesThePanelThatTheCallOpened)
{
    for (const bool wasOpen : {false, true}) {
        const DebugLines lines;
        const Events events;
        TestKQ unit;
        DSHeader* const header = unit.MakeReady();
        header->callerRecord = 1;
        header->windowOpen = wasOpen;
        header->callPanelFlags = kPanelIsShown | kPanelOpens;
        // The notice is sent and awaited even if the window was open before. The difference only
        // shows at the stop, where the panel that the call opened is closed with event 2.
        EXPECT_EQ(RunStageOf(header, header->entry.callee, kStageTakeInputs), uintptr_t(kRunWaits));
        EXPECT_EQ(RunStageOf(header, header->entry.callee, kStageStopNotice), uintptr_t(wasOpen ? kRunAfterStop : kRunWaits));
        EXPECT_EQ(events.codes, wasOpen ? std::vector<int32_t>{1} : (std::vector<int32_t>{1, 2}));
        // The stage is entered again after the notice. It must not ask for the closing once more,
        // or the unit would wait on each pass.
        EXPECT_EQ(RunStageOf(header, header->entry.callee, kStageStopNotice), uintptr_t(kRunAfterStop));
    }
}

// Code that finds its error only while it runs stores it in its context, and its record contains no error.
TEST(KQNormalCRoutine, StopsWithTheErrorThatTheCodeNames)
{
    const Events events;
    TestKQ unit;
    QElement& clump = unit.MakeReady()->clumps[0];
    EContext runner;
    runner.stopError = 1004;
    clump.runner = &runner;
    // In the first pass the record is empty, so the 1004 from the context is reported. In the
    // second pass the record names 1005 itself, and that one is reported.
    for (const int32_t inRecord : {0, 1005}) {
        SStepArgs record = {};
        record.abortCode = inRecord;
        // The stage finds the record through the saved resume point. The record lives for one pass
        // only, so the stage has to run within it.
        clump.savedResumePoint = &record;
        EXPECT_EQ(RunStageOf(clump.dataSpace, clump, kStageErrorStop), 0u);
    }
    EXPECT_EQ(events.errors, (std::vector<MgErr>{1004, 1005}));
}

// If a unit is reset while it begins to wait for its panel, it must not wait: both the reset and the panel would resume it.
TEST(KQNormalCRoutine, DoesNotWaitForAPanelWhenItIsResetMeanwhile)
{
    struct Resetting : SilentObserver {
        using SilentObserver::SuspendExecution;
        // Called on the way into the wait, when the stage has found no reset yet and has not
        // posted the notice. A reset at this moment is only noticed if the stage looks again after
        // it has suspended the element.
        void SuspendExecution(QElement* clump) override
        {
            QElement* const caller = clump->dataSpace->entry.caller;
            caller->isBeingStopped = 1;  // the unit's own run is being stopped
            CodeResetMsg(clump->dataSpace->owner, caller);
        }
    } resetting;
    const RunningExec exec;
    const DebugLines lines;
    const Events events;
    TestKQ unit;
    DSHeader* const header = unit.MakeReady();
    header->callPanelFlags = 2;
    // The observer reads the caller from the entry, so it has to be set before the stage runs.
    header->entry.caller = &header->clumps[0];
    ASSERT_EQ(ExecObserverDispatcher::GetInstance()->AttachObserver(&resetting), kNoErr);
    EXPECT_EQ(RunStageOf(header, header->entry.callee, kStagePanelNotice), uintptr_t(kRunIsReset));
    EXPECT_EQ(ExecObserverDispatcher::GetInstance()->DetachObserver(&resetting), kNoErr);
    // Without a notice no panel can answer, so the reset alone decides how the unit goes on.
    EXPECT_TRUE(events.codes.empty());
    // Takes the data space off the reset list before the unit is destroyed, since the list would
    // otherwise still name it.
    ResetDSRemove(unit.dataSpace);
}

TEST(KQNormalCRoutine, GoesOnWhenNobodyCanBeTold)
{
    Events events;
    // Each event is refused from here on. An answer to a notice that nobody received would never
    // come, so the stage must not wait for it.
    events.err = kMemErr;
    TestKQ unit;
    DSHeader* const header = unit.MakeReady();
    header->callPanelFlags = 2;
    EXPECT_EQ(RunStageOf(header, header->entry.callee, kStagePanelNotice), uintptr_t(kRunGoesOn));
}

TEST(KQNormalCRoutine, EndsAUnitThatWasResetBeforeItBegan)
{
    const Events events;
    TestKQ unit;
    DSHeader* const header = unit.MakeReady();
    header->goElement.isBeingStopped = 1;
    EXPECT_EQ(RunStageOf(header, header->goElement, kStageStart), 0u);
    EXPECT_EQ(events.codes, std::vector<int32_t>{6});
    // The invariant element ends silently: its mark and its state are cleared, but no further
    // event is posted. The count therefore stays at the one event of the go element.
    header->invariantElement.isBeingStopped = header->invariantElement.state = 1;
    EXPECT_EQ(RunStageOf(header, header->invariantElement, kStageStart), 0u);
    EXPECT_TRUE(!header->invariantElement.isBeingStopped && !header->invariantElement.state);
    EXPECT_EQ(events.codes.size(), 1u);
}

TEST(KQNormalCRoutine, TellsOfTheEndOnceThereIsMemory)
{
    const RunningExec exec;
    Events events;
    events.err = kMemErr;
    TestKQ unit;
    DSHeader* const header = unit.MakeReady();
    QElement& go = header->goElement;
    EXPECT_EQ(RunStageOf(header, go, kStageFinish), 0u);
    // The answer 1 shows that the element was queued. Taking it off the queue also lets the test
    // make the second attempt itself.
    EXPECT_EQ(RemESystemRunQ(GetESystem(int32_t(header->systemIndex)), &go), 1) << "the stage failed, so it must be tried again";
    events.err = kNoErr;
    // Uses the stage that the failed attempt left in the element, so the retry enters where the
    // engine would have entered.
    EXPECT_EQ(RunStageOf(header, go, go.stage), 0u);
    EXPECT_EQ(events.codes, std::vector<int32_t>{6});
}

TEST(KQNormalCRoutine, RefusesWhatItDoesNotKnow)
{
    DebugLines lines;
    TestKQ unit, other;
    DSHeader* const header = unit.MakeReady();
    // These five stages and then an element that belongs to another unit make six refusals, each
    // with the answer 0, and six debug lines in all.
    for (const uint32_t stage : {1u, 3u, 4u, 30u, ~0u})
        EXPECT_EQ(RunStageOf(header, header->goElement, stage), 0u);
    EXPECT_EQ(RunStageOf(header, other.MakeReady()->goElement, kStageFinish), 0u);
    EXPECT_EQ(lines.Take().size(), 6u);
}

// A free-running unit. While it prepares its next run, the test can act.
struct FreeUnit : TestKQ, IKQReservation, IFrontPanelExec {
    explicit FreeUnit(std::vector<TestTerminal> terminals = {}) : TestKQ(std::move(terminals))
    {
        MakeReady();
        Component<IKQReservation>::Provide(this);
        Component<IFrontPanelExec>::Provide(this);
    }
    ~FreeUnit() override
    {
        Component<IKQReservation>::Provide(nullptr);
        Component<IFrontPanelExec>::Provide(nullptr);
    }
    bool GetKQFreeRun() const override { return freeRun; }
    void SetKQFreeRun(bool on) override { freeRun = on; }
    // Comes while the next run is being prepared, when free running has already been found on.
    // Switching it off here is a stop that arrives in between.
    void ReserveUnreserveDS(DataSpace*, bool reserve) override
    {
        if (reserve && stopsWhenReserved)
            freeRun = false;
    }
    // Comes while the unit ends, so the reset reaches the go element before KQDoneProc has
    // returned.
    void ProcessUpdateQueue(DataSpace*, Gexon*, int32_t) override
    {
        if (stopsAtPanel)
            CodeResetMsg(dataSpace, &Header()->goElement);
    }
    bool freeRun = true, stopsWhenReserved = false, stopsAtPanel = false;
};

TEST(KQDoneProc, EndsAUnitThatIsStoppedWhileItIsPreparedToRunAgain)
{
    const RunningExec exec;
    FreeUnit unit;
    QElement* const go = &unit.Header()->goElement;
    PrEQ* const system = ESystemOf(go);
    KQDoneProc(unit.dataSpace);
    // The unit ran on, so its go element was queued. Removing it leaves the queue empty, and the 0
    // after the second call then proves that nothing was queued again.
    EXPECT_EQ(RemESystemRunQ(system, go), 1);
    unit.stopsWhenReserved = true;
    KQDoneProc(unit.dataSpace);
    EXPECT_EQ(RemESystemRunQ(system, go), 0);
    EXPECT_EQ(go->state, kQEIdle);
}

TEST(KQDoneProc, LetsOutputsBeginEachFreeRunWithTheirDefaults)
{
    const RunningExec exec;
    FreeUnit unit({{GetiL(), 3}, {GetiL(), 3, true, true}, {GetiL(), 3, true, true}});
    // This flag is the only difference between the terminals 1 and 2. It exempts terminal 2, whose
    // 72 has to survive.
    unit.Element(2)->displayFlags = kFPDCOHasCharts;
    int32_t onPanel[3] = {};
    unit.operateValues = {&onPanel[0], &onPanel[1], &onPanel[2]};
    for (int32_t i = 0; i < 3; i++) {
        // The default is 5 for each terminal, and the current values are 70, 71 and 72. A free run
        // therefore turns only the 71 into 5: terminal 0 is not set up as an output.
        unit.ValueOf<int32_t>(i, &FPDCOInfoTableEntry::dataOffset) = 5;
        unit.ValueOf<int32_t>(i, &FPDCOInfoTableEntry::transferOffset) = 70 + i;
    }
    const auto values = [&] {
        std::vector<int32_t> shown;
        for (int32_t i = 0; i < 3; i++)
            shown.push_back(unit.ValueOf<int32_t>(i, &FPDCOInfoTableEntry::transferOffset));
        return shown;
    };
    KQDoneProc(unit.dataSpace);
    EXPECT_EQ(values(), (std::vector<int32_t>{70, 5, 72}));
    // Puts the old value back, so that a default copied by mistake would show. Without free
    // running the last outputs have to stay visible.
    unit.ValueOf<int32_t>(1, &FPDCOInfoTableEntry::transferOffset) = 71;
    unit.freeRun = false;
    KQDoneProc(unit.dataSpace);
    EXPECT_EQ(values(), (std::vector<int32_t>{70, 71, 72}));
    QElement* const go = &unit.Header()->goElement;
    // The first call queued the element for its next run. It must not stay in the queue when the
    // unit is destroyed.
    RemESystemRunQ(ESystemOf(go), go);
}

TEST(KQDoneProc, EndsAResetThatComesWhileTheUnitEnds)
{
    const RunningExec exec;
    FreeUnit unit;
    unit.freeRun = false;
    unit.stopsAtPanel = true;
    QElement& go = unit.Header()->goElement;
    go.state = kQEBusy;
    KQDoneProc(unit.dataSpace);
    // The mark has to be gone when the unit has ended. If it stayed, the next start would end at
    // once, as it does for a unit that is reset before it begins.
    EXPECT_EQ(go.isBeingStopped, 0);
    EXPECT_EQ(ProcessResetDataSpaces(), 1);
}

TEST(KQErrorStopEventProc, IgnoresStopsOfEarlierRuns)
{
    ErrorLog log;
    TestKQ unit;
    DSHeader* const header = unit.MakeReady();
    for (const uint32_t counter : {3u, 4u}) {
        // Set anew for each event. With the counter at 5, an error from run 4 still counts and one
        // from run 3 is dropped, so only 1000 + 4 is logged.
        header->callCounter = 5;
        KQErrorStopEventProc({unit.dataSpace, unit.Unit(), 1, MgErr(1000 + counter), counter, nullptr});
    }
    EXPECT_EQ(log.errors, std::vector<MgErr>{1004});
}
