/*
 * Checks what a context tells its observers, when it closes by itself, and how it passes commands
 * for its units to its behaviour. CntxtNotifyObservers walks the observer list, and depending on
 * the context's flags and units it also posts a close to the main loop. The tests therefore notify
 * first, look at the state flags and then let m_main run what was posted. Units are TestUnit
 * objects tied to a context, and TestBehavior logs the commands that reach it.
 */
#include "ContextTesting.h"
#include "TestUnits.h"
#include "context/ContextNotify.h"
#include "core/JQExcept.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

class ContextNotify : public ContextTest {
protected:
    // Members of this class go before the base destructor runs, so the fakes are uninstalled while
    // the node and the system still exist.
    Provided<IGexon, TestUnits> m_units;
    Provided<IKQStuff, TestCleanUp> m_cleanUp;
};

class Listener : public CntxtObserver {
public:
    explicit Listener(std::vector<int32_t>* heard, std::function<void()> then = nullptr) : m_heard(heard), m_then(std::move(then)) {}
    void Notify(std::unique_ptr<CntxtNotification> notification) override
    {
        // Recorded before m_then runs, so a listener that throws still counts as having heard the
        // notification.
        m_heard->push_back(notification->what);
        if (m_then)
            m_then();
    }
    // Refuses one kind, which lets a test see that observers are asked before they are notified.
    bool WantsNotification(CntxtNotificationKind kind) override { return kind != kContextKQDeleted; }

private:
    std::vector<int32_t>* m_heard;
    std::function<void()> m_then;
};

TEST_F(ContextNotify, TellsEveryObserverThatStillListens)
{
    JQContext* context = Open("Cell");
    auto& observers = context->Observers();
    std::vector<int32_t> heard;
    Listener leaver(&heard), ghost(&heard);
    // Removes another observer in the middle of the walk and then throws. Neither may keep the
    // later observers from being notified.
    Listener thrower(&heard, [&] {
        std::erase(observers, &leaver);
        throw JQExcept(kFailureErr, nullptr, nullptr, 0);
    });
    Listener last(&heard);
    // An observer marked as ghost stays in the list but is passed over.
    ghost.m_ghost = 1;
    observers = {&ghost, &thrower, &leaver, &last};
    m_lines.Take();

    CntxtNotifyObservers(context, kContextKQFree);
    // The two entries come from thrower and last. The ghost is skipped and leaver was removed
    // before its turn, which the second debug line reports.
    EXPECT_THAT(heard, ElementsAre(21, 21));
    EXPECT_THAT(m_lines.Take(), ElementsAre(DebugLine{kDPrintf, "Observer seem to mis behave"},
                                            DebugLine{kDPrintf, "observer is no longer in the m_observerList"}));
    heard.clear();
    observers = {&last};
    CntxtNotifyObservers(context, kContextKQDeleted);
    for (int32_t state : {0, 5, 6})
        CntxtNotifyStateChange(context, state);
    CntxtNotifyObservers(context, kContextEnding);
    // The refused kind is missing. The states 0, 5 and 6 arrive as the kinds 5, 10 and 11, that
    // is, state plus 5, and the 3 is kContextEnding.
    EXPECT_THAT(heard, ElementsAre(5, 10, 11, 3));
    // The end of the context empties the list, so the state change that follows reaches nobody and
    // the count stays at 4.
    EXPECT_THAT(observers, IsEmpty());
    CntxtNotifyStateChange(context, 1);
    EXPECT_EQ(heard.size(), 4u);
    CloseJQContextObj(&context);
}

// An observer may remove others during the notification. These must not be called any more.
TEST_F(ContextNotify, ItsEndReachesOnlyThoseWhoAreLeft)
{
    JQContext* context = Open("Cell");
    auto& observers = context->Observers();
    std::vector<int32_t> heard;
    Listener leaver(&heard);
    Listener first(&heard, [&] { std::erase(observers, &leaver); });
    observers = {&first, &leaver};
    CntxtNotifyObservers(context, kContextEnding);
    EXPECT_THAT(heard, ElementsAre(kContextEnding));
    CloseJQContextObj(&context);
}

// One row of the table below: the flags of the context, what is notified, the state of its unit if
// it has one, and whether a close must follow.
struct CloseCase {
    uint32_t flags;
    CntxtNotificationKind kind;
    uint32_t unitState;  // 0: the context has no unit
    bool closes;
};

TEST_F(ContextNotify, SomeContextsCloseByThemselves)
{
    // kCloseWhenLastUnitLeaves needs a context without units, while kCloseWhenNothingRuns is
    // content with idle ones. kMarkWhenClosing doesn't cause a close; it just adds the mark when
    // another flag does.
    const CloseCase cases[] = {
        {kCloseWhenLastUnitLeaves, kContextKQRemoved, 0, true},
        {kCloseWhenLastUnitLeaves, kContextKQRemoved, kKQIdle, false},
        {kCloseWhenLastUnitLeaves, kContextKQDeleted, 0, false},
        {kCloseWhenNothingRuns, kContextServerStarted, 0, true},
        {kCloseWhenNothingRuns, kContextKQDoneComplete, kKQIdle, true},
        {kCloseWhenNothingRuns, kContextKQDoneComplete, kKQActive, false},
        {kMarkWhenClosing, kContextKQRemoved, 0, false},
        {kMarkWhenClosing | kCloseWhenNothingRuns, kContextKQRemoved, 0, true},
        {0, kContextKQRemoved, 0, false},
    };
    for (const CloseCase& c : cases) {
        JQContext* context = Open("Cell", c.flags);
        std::unique_ptr<TestUnit> unit;
        if (c.unitState)
            unit = std::make_unique<TestUnit>(context, c.unitState);
        CntxtNotifyObservers(context, c.kind);
        CntxtNotifyObservers(context, c.kind);  // a second notification changes nothing
        EXPECT_EQ(context->StateFlags(), c.closes && (c.flags & kMarkWhenClosing) ? kContextMarked : 0u);
        // Counts the posted procedures. Two notifications must give one close, not two.
        EXPECT_EQ(m_main.RunPosted(), c.closes ? 1 : 0) << std::hex << c.flags << " kind " << c.kind;
        EXPECT_EQ(Exists("Cell"), !c.closes);
        // A context that closed by itself has used up the test's reference, so the pointer may no
        // longer be closed here.
        if (!c.closes)
            CloseJQContextObj(&context);
    }
}

TEST_F(ContextNotify, TriesAgainWhenTheCloseCouldNotBePosted)
{
    JQContext* context = Open("Cell", kCloseWhenNothingRuns | kMarkWhenClosing);
    m_main.m_refuses = true;
    CntxtNotifyObservers(context, kContextKQRemoved);
    // As the post failed, no mark may remain. Otherwise the context would seem to be closing
    // already and the next notification would not try again.
    EXPECT_EQ(context->StateFlags(), 0u);
    m_main.m_refuses = false;
    CntxtNotifyObservers(context, kContextKQRemoved);
    EXPECT_EQ(m_main.RunPosted(), 1);
    EXPECT_FALSE(Exists("Cell"));
}

// -- Running units, which the context hands to its behaviour

TEST_F(ContextNotify, CommandsGoToTheBehavior)
{
    JQContext* context = Open("Cell");
    TestUnit unit(context, kKQIdle);
    Gexon* const kq = unit.AsKQ();
    DataSpace* const ds = unit.DataBlock();
    auto command = [&] {
        ContextResetDataSpace(ds, 0);
        // The elements of a braced list are evaluated from left to right, so the order of the log
        // checked below is fixed.
        return std::vector<MgErr>{ContextRunKQ(kq, 0, true, 0), ContextDoResetKQ(kq), context->DoPauseCommand(kq), ContextResetKQ(ds, 1)};
    };
    // Without a behaviour running gives 1000 and the other commands 1422. The context then also
    // counts as remote execution.
    EXPECT_THAT(command(), ElementsAre(1000, 1422, 1422, 1422));
    EXPECT_TRUE(context->IsRemoteExecution());

    std::vector<std::string> log;
    // The context takes ownership: "deleted" appears in the log when the context closes.
    EXPECT_EQ(context->SetTargetExecBehavior(new TestBehavior(&log), 0), kNoErr);
    EXPECT_THAT(command(), testing::Each(kNoErr));
    EXPECT_FALSE(context->IsRemoteExecution());
    unit.Leave();
    CloseJQContextObj(&context);
    EXPECT_THAT(log, ElementsAre("init", "reset data space", "run", "reset", "pause", "reset unit", "uninit", "deleted"));
}

TEST_F(ContextNotify, WhatRunsIsResetWhenTheBehaviorChanges)
{
    JQContext* context = Open("Cell");
    std::vector<std::string> log;
    context->SetTargetExecBehavior(new TestBehavior(&log), 0);
    TestUnit idle(context, kKQIdle), running(context, kKQActive);
    m_main.m_atRoot = false;
    // Away from the root level the call reports 55 and doesn't clean up the units, yet the old
    // behaviour is uninitialized and deleted all the same.
    EXPECT_EQ(context->SetTargetExecBehavior(nullptr, 0), 55);
    EXPECT_THAT(log, ElementsAre("init", "uninit", "deleted"));
    EXPECT_EQ(m_cleanUp.m_cleaned, 0);

    m_main.m_atRoot = true;
    context->SetTargetExecBehavior(new TestBehavior(&log), 0);  // a new behaviour resets the units before it replaces the old one, but there was none
    EXPECT_EQ(m_cleanUp.m_cleaned, 1);
    EXPECT_TRUE(context->NoKQsLoaded());
    EXPECT_EQ(m_main.RunPosted(), 1);
    CloseJQContextObj(&context);
}

TEST_F(ContextNotify, UnitsThatEndMayTakeOthersAlong)
{
    // A behaviour whose first reset removes every unit of the context, including those that the
    // caller still means to visit.
    struct EndsAll : TestBehavior {
        using TestBehavior::TestBehavior;
        MgErr ResetKQ(DataSpace* space, int32_t wait) override
        {
            // The cast relies on TestUnit handing out its own address as its data space.
            const JQContext* const context = reinterpret_cast<TestUnit*>(space)->context;
            EXPECT_FALSE(context->NoKQsLoaded()) << "a unit that was already removed was reset again";
            // FirstKQ is asked anew in each round because Leave takes the unit out of the
            // context's list.
            while (wait && context->FirstKQ())
                TestUnit::Of(context->FirstKQ())->Leave();
            return kNoErr;
        }
    };
    JQContext* context = Open("Cell");
    std::vector<std::string> log;
    context->SetTargetExecBehavior(new EndsAll(&log), 0);
    TestUnit first(context, kKQActive), second(context, kKQActive);
    // The first reset removes both units. The caller must see that the other one is gone rather
    // than follow a list it read earlier.
    EXPECT_EQ(context->SetTargetExecBehavior(nullptr, 0), kNoErr);
    CloseJQContextObj(&context);
}

TEST_F(ContextNotify, TheSystemIsIdleWhenNoUnitRuns)
{
    JQContext* context = Open("Cell");
    TestUnit first(context, kKQIdle), second(context, kKQActive);
    // One active unit is enough to keep the system active; the flag falls to 0 when both are idle.
    CheckSetSystemIdle();
    EXPECT_EQ(m_main.m_active, 1);
    second.state = kKQIdle;
    CheckSetSystemIdle();
    EXPECT_EQ(m_main.m_active, 0);

    std::vector<Gexon*> down;
    // Walks from the unit that was added last to the first.
    for (TopDownTestSetIterator unit(context); unit; ++unit)
        down.push_back(*unit);
    EXPECT_THAT(down, ElementsAre(second.AsKQ(), first.AsKQ()));
    CloseJQContextObj(&context);
}

}  // namespace
