// Clumps wait in the ways that programs have for it: what wakes them, what their waits leave behind, and which values they find afterwards.
#include "core/memory/AutoDeletor.h"
#include "core/signals/Occurrence.h"
#include "engine/support/LateWake.h"
#include "engine/support/RunningEngine.h"
#include "exec/systems/ESystem.h"
#include "net/JQSocket.h"
#include "net/NConn.h"
#include "support/EngineThread.h"
#include "support/LeakCheck.h"
#include "support/SilentObserver.h"
#include "text/strings/StringUtils.h"
#include <atomic>
#include <sys/socket.h>

namespace {

class Waits : public RunningEngine {
protected:
    static void Stop(Gexon* unit)
    {
        (void)ContextResetKQ(unit->m_execution.dataBlock, 0);
        RunUntil([=] { return !IsActive(unit); });
    }

    const TimeLimit m_limit;
};

// Holds up the thread that has just woken a clump, until its scope ends.
class HeldWaker {
public:
    explicit HeldWaker(PrEQ* system) : m_system(system)
    {
        s_state = kAwaited;
        system->wakeHook = HoldUp;
    }
    ~HeldWaker()
    {
        m_system->wakeHook = nullptr;
        s_state = kReleased;
    }
    static bool HasOne() { return s_state == kHeld; }

private:
    enum State { kAwaited, kHeld, kReleased };
    static void HoldUp()
    {
        State awaited = kAwaited;
        EContext* const context = GetCurrentECTX();
        if (!context || context->running || !s_state.compare_exchange_strong(awaited, kHeld))
            return;  // this thread isn't to be held up: it signals an occurrence or starts a clump
        SignalESystemThreads(context->system, true);
        while (s_state == kHeld)
            ThSleep(1);
    }

    static inline std::atomic<State> s_state;
    PrEQ* const m_system;
};

}  // namespace

TEST_F(Waits, WhoWakesAClumpNeedsNothingOfItsUnit)
{
    Gexon* const unit = Load("rests.kq");
    {
        const HeldWaker held(GetESystem(kStandardNormalSystem));
        for (LongWait wait; !held.HasOne() && wait.GoesOn();)
            RunToEnd(unit);
        RemoveUnit(unit);
        RunToEnd(Load("sum.kq"));  // its code lies where the other unit's code was
    }
    RunToEnd(Load("rests.kq"));
}

TEST_F(Waits, AUnitsCodeStaysWhileAnyThreadIsInIt)
{
    struct {
        QElement* clump;
        volatile int32_t isReached, isOpen, isLeft;
    } gate{};
    Gexon* const unit = Load("wakes.kq");
    Set(unit, 0, &gate);
    RunToEnd(unit);
    RunUntil([&] { return gate.isReached; });
    EngineThread opener([&] {
        ThSleep(50);  // by then the unit is being removed; otherwise the test shows nothing
        gate.isOpen = 1;
    });
    RemoveUnit(unit);
    EXPECT_TRUE(gate.isLeft);
    RunUntil([&] { return gate.isLeft; });
}

TEST_F(Waits, OfACalledUnitLeaveNothingBehind)
{
    enum { kRounds, kDone, kWell };
    Load("rests.kq");
    Gexon* const unit = Load("repeats.kq");
    const auto call = [=](int32_t rounds) {
        Set(unit, kRounds, rounds);
        RunUntil([=] { return Get(unit, kDone) == rounds; });
    };
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    call(20);
    {
        const LeakCheck check;
        call(520);
    }
    EXPECT_EQ(Get(unit, kWell), 520);
    Stop(unit);
}

// This also holds when the unit has waited for the occurrence in an earlier run.
TEST_F(Waits, ForWhatHasHappenedAreOverAtOnce)
{
    enum { kSignal, kHeard };
    Gexon* const unit = Load("recalls.kq");
    const uint32_t signal = AllocOccur();
    Set(unit, kSignal, signal);
    RunToEnd(unit);
    EXPECT_FALSE(Get<bool>(unit, kHeard));
    EXPECT_EQ(Occur(signal), kNoErr);
    for (int32_t run = 0; run < 3; run++) {
        RunToEnd(unit);
        EXPECT_TRUE(Get<bool>(unit, kHeard)) << run;
    }
    EXPECT_EQ(DeallocOccur(signal), kNoErr);
}

TEST_F(Waits, AClumpThatIsStartedAgainBeginsAnew)
{
    enum { kBegun, kEnded, kStale };
    constexpr int32_t kStarts = 50;
    Gexon* const unit = Load("restarts.kq");
    for (int32_t run = 0; run < 2; run++) {
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kBegun), kStarts);
        EXPECT_EQ(Get(unit, kEnded), kStarts);
        EXPECT_EQ(Get(unit, kStale), 0) << "the clump found results of calls from before";
    }
}

TEST_F(Waits, AClumpThatTwoOthersStartAtOnceIsQueuedOnce)
{
    // Holds up each start for a moment, so that the other clump looks meanwhile.
    struct SlowStarts : SilentObserver {
        explicit SlowStarts(const QElement* clump) : started(clump) {}
        void EnqueuedElement(QElement* clump) override
        {
            if (clump != started)
                return;
            starts++;
            twice += ++current > 1;
            for (int32_t tries = 0; tries < 50 && current < 2; tries++)
                ThSleep(1);
            --current;
        }
        const QElement* const started;
        std::atomic<int32_t> current = 0, starts = 0, twice = 0;
    };
    Gexon* const unit = Load("alerts.kq");
    SlowStarts observer(&unit->m_execution.dataBlock->Header()->clumps[2]);
    ASSERT_EQ(ExecObserverDispatcher::GetInstance()->AttachObserver(&observer), kNoErr);
    RunToEnd(unit);
    EXPECT_EQ(ExecObserverDispatcher::GetInstance()->DetachObserver(&observer), kNoErr);
    EXPECT_GT(observer.starts, 0);
    EXPECT_EQ(observer.twice, 0);
}

TEST_F(Waits, ARunningProgramSeesWhatIsSetOnItsPanel)
{
    enum { kLevel, kWord, kStop, kShown, kSaid };
    Gexon* const unit = Load("obeys.kq");
    const auto said = [=] {
        const AutoDSHandle<LStrHandle> text(Get<LStrHandle>(unit, kSaid));
        return std::string(reinterpret_cast<const char*>(LHStrBuf(text.Get())), size_t(LHStrLen(text.Get())));
    };
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    RunUntil([=] { return Get<double>(unit, kShown) == 1; });
    for (const char* const word : {"slowly", "", "faster than before"}) {
        const AutoDSHandle<LStrHandle> text(NewLStrFromStdString(word));
        Set(unit, kWord, text.Get());
        RunUntil([=] { return said() == word; });
    }
    for (const double level : {2.5, -1e300}) {
        Set(unit, kLevel, level);
        RunUntil([=] { return Get<double>(unit, kShown) == level; });
    }
    Set(unit, kStop, true);
    RunUntil([=] { return !IsActive(unit); });

    Set(unit, kStop, false);
    Gexon* const caller = Load("commands.kq");
    RunToEnd(caller);
    EXPECT_EQ(Get<double>(caller, 0), 7) << "the call must use the value that its caller passed";
}

// When the program's connections are closed, the callback of the clump's wait is called, too.
TEST_F(Waits, AClumpThatIsStoppedIsWokenOnce)
{
    enum { kPort, kCalls, kEnds };
    Gexon *const unit = Load("greets.kq"), *const other = Load("sum.kq");
    for (int32_t run = 1; run <= 3; run++) {
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        RunUntil([=] { return Get(unit, kPort); });
        Stop(unit);
        RunToEnd(other);
        EXPECT_EQ(Get(unit, kEnds), run);
        EXPECT_FALSE(IsActive(unit));
    }
}

// Stopping one of the programs ends only what that program waits for.
TEST_F(Waits, OfProgramsThatShareAConnectionAreTheirOwn)
{
    enum { kConn, kTakes, kReady, kErr };
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    JQSocket peer(ends[1]);
    uint32_t conn = 0;
    ASSERT_EQ(NCAdoptSocket(std::make_unique<JQSocket>(ends[0]), &conn), kNoErr);
    Gexon *const speaker = Load("chats.kq"), *const listener = Load("chats.kq", "listens.kq");
    Set(listener, kTakes, true);
    for (Gexon* const unit : {speaker, listener}) {
        Set(unit, kConn, conn);
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        RunUntil([=] { return Get<bool>(unit, kReady); });
    }
    Stop(speaker);
    for (int32_t turns = 0; turns < 5; turns++) {
        ThSleep(5);
        RunIdleStep(true);
    }
    EXPECT_TRUE(IsActive(listener)) << Get(listener, kErr);
    EXPECT_EQ(peer.Send("y", 1), 1);
    RunUntil([=] { return !IsActive(listener); });
    EXPECT_EQ(Get(listener, kErr), kNoErr);
    EXPECT_EQ(NCClose(conn), kNoErr);
}

// The clump's wake-up is on its way when the one that ends the run looks whether others still run. On a busy machine the clump may
// not have begun to wait by then, and the program runs again.
TEST_F(Waits, AClumpHasItsLastStepsThoughAnotherHasEndedTheProgramWithAnError)
{
    enum { kLeaves, kAlone, kBegun, kSaved };
    Gexon* const unit = Load("forsakes.kq");
    const LateWake wake(unit, 1);
    for (LongWait tries; !wake.hasCome && tries.GoesOn();)
        RunToEnd(unit);
    EXPECT_TRUE(wake.hasCome);
    EXPECT_EQ(Get(unit, kSaved), 1);
}

TEST_F(Waits, AClumpThatWasLeftBehindIsNotWokenInTheNextRun)
{
    enum { kLeaves, kAlone, kBegun, kSaved };
    Gexon* const unit = Load("forsakes.kq");
    LateWake wake(unit, 1);
    Set(unit, kLeaves, true);
    for (LongWait tries; !wake.hasCome && tries.GoesOn();)
        RunToEnd(unit);
    EXPECT_EQ(Get(unit, kBegun), 1);
    EXPECT_TRUE(wake.hasCome);
    Set(unit, kAlone, true);
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    RunUntil([=] { return !Get(unit, kBegun); });
    wake.isLateEnough = true;
    RunUntil([=] { return !IsActive(unit); });
    EXPECT_EQ(Get(unit, kBegun), 0) << "the clump ran though it wasn't started";
}

// The main thread stops the program only when another clump has already wanted to end the run.
TEST_F(Waits, AClumpThatEndsTheProgramWithAnErrorIsNotLeftBehind)
{
    enum { kLeaves, kAlone, kBegun, kSaved, kFails };
    Gexon* const unit = Load("forsakes.kq");
    Set(unit, kLeaves, true);
    Set(unit, kFails, true);
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    ThSleep(200);
    RunUntil([=] { return !IsActive(unit); });
    EXPECT_EQ(unit->m_execution.dataBlock->Header()->clumps[1].state, kQEIdle) << "the next stop would let it go on";
}
