// Subroutines hold the thread of their caller until they have ended. A thread that waits for that caller must let them go on.
#include "engine/app/clients/HostThreads.h"
#include "core/memory/AutoDeletor.h"
#include "exec/systems/ESystem.h"
#include "server/calls/CallKQ.h"
#include "server/cinterface/Calls.h"
#include "server/cinterface/References.h"
#include "server/refs/KQRef.h"
#include "support/SilentObserver.h"
#include "support/TimeLimit.h"
#include "text/strings/StringUtils.h"
#include "units/KQDisposal.h"
#include "units/testset/TestSetCleanup.h"

namespace {

// Preferred system of the programs that are not to run on the main thread.
constexpr int32_t kOtherSystems = -1;

class Subroutines : public OutsideCode {
protected:
    // Further settings follow on lines of their own.
    explicit Subroutines(const std::string& settings = "") : OutsideCode("RT_FPProtocol.Port=0\n" + settings) {}

    void SetUp() override
    {
        OutsideCode::SetUp();
        // The subroutines of bakes.kq. They must be in place before Baker loads it.
        Place("kneads.kq");
        Place("salts.kq");
    }

    // The terminals of bakes.kq, in their order.
    enum Terminal { kTurns, kWanted, kLoaves, kGrains };
    // `turns` is how long the subroutine kneads, and -1 is without end. The program stops after
    // `wanted` loaves, and with -1 it goes on until it is stopped or removed. A name of its own
    // lets the same file be loaded several times; without one, it is found as bakes.kq.
    Gexon* Baker(int32_t system, int32_t turns, int32_t wanted = -1, const std::string& name = "")
    {
        Gexon* const program = Load("bakes.kq", name);
        program->m_prefExecSystem = system;
        Set(program, kTurns, turns);
        Set(program, kWanted, wanted);
        return program;
    }
    static void Start(Gexon* unit) { ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr); }
    // Calls a unit from outside by reference: the first parameter takes the number, the second
    // gives the result.
    static void Call(const char* path, int32_t system, int32_t number, int32_t expected)
    {
        uint32_t ref = 0;
        KQParam* params = nullptr;
        TypeDesc pane = nullptr;
        char text[256] = "";
        ASSERT_EQ(OpenKQRefTypeDesc(0, path, nullptr, kKQRefPlain, &ref, &params, &pane, text), kNoErr) << text;
        // Possible only now, since opening the reference has loaded the unit if it wasn't there.
        RunningEngine::Find(path)->m_prefExecSystem = system;
        *static_cast<int32_t*>(params[0].value) = number;
        params[0].size = params[1].size = 0;
        EXPECT_EQ(JQCallEx(ref, kCallPlain, nullptr, text), kNoErr) << text;
        // Read before the reference is closed, as the parameters came with it.
        EXPECT_EQ(*static_cast<int32_t*>(params[1].value), expected);
        EXPECT_EQ(CloseKQRef(&ref), kNoErr);
    }

    // Loads a program that calls a subroutine all the time, which returns at once.
    Gexon* Pestering(const std::string& name = "", int32_t wanted = -1)
    {
        // Terminal 0 takes the number of calls after which the program ends. With -1 it must be
        // removed while it runs.
        Gexon* const program = Load("pesters.kq", name);
        program->m_prefExecSystem = kOtherSystems;
        Set(program, 0, wanted);
        return program;
    }

    // A member, so that it covers the whole test, with what comes before and after its body.
    const TimeLimit m_limit;
};

}  // namespace

TEST_F(Subroutines, AreSharedByProgramsOfAllSystems)
{
    Gexon* const bakers[] = {Baker(kUISystem, 20, 50), Baker(kUISystem, 20, 50, "bakes2.kq"), Baker(kOtherSystems, 20, 50, "bakes3.kq"),
                             Baker(kOtherSystems, 20, 50, "bakes4.kq")};
    // All are started before the first wait, so that they compete for the same subroutines from
    // both systems.
    std::ranges::for_each(bakers, Start);
    RunUntil([&] { return std::ranges::none_of(bakers, IsActive); });
    int32_t grains = 0;
    for (Gexon* const baker : bakers) {
        EXPECT_EQ(Get(baker, kLoaves), 50);
        grains = std::max(grains, Get(baker, kGrains));
    }
    // The programs share one sum through their subroutines, and the highest value seen is that of
    // the last loaf. Kneading 20 turns gives 21, so four programs with 50 loaves each make 4200. A
    // lost or doubled call would change it.
    EXPECT_EQ(grains, 4 * 50 * 21);
    std::ranges::for_each(bakers, RemoveUnit);
}

TEST_F(Subroutines, AreCalledFromOutside)
{
    Call("/c/kneads.kq", kOtherSystems, 5, 6);
}

// Only when the programs run do they learn that the unit is a subroutine. Each program finds it busy again and again.
TEST_F(Subroutines, AreCalledByReference)
{
    // The terminals of picks.kq, in their order.
    enum { kFile, kRounds, kTotal, kError };
    constexpr int32_t kCalls = 300;
    Place("sumsub.kq");
    const AutoDSHandle<LStrHandle> file(NewLStrFromStdString("/c/sumsub.kq"));
    Gexon* const programs[] = {Load("picks.kq"), Load("picks.kq", "picks2.kq"), Load("picks.kq", "picks3.kq")};
    programs[2]->m_prefExecSystem = kUISystem;
    for (Gexon* const program : programs) {
        Set(program, kFile, file.Get());
        Set(program, kRounds, kCalls);
        // Started at once, while the next ones are still being prepared; the third runs on the
        // main thread, the others don't have to.
        Start(program);
    }
    RunUntil([&] { return std::ranges::none_of(programs, IsActive); });
    for (Gexon* const program : programs) {
        EXPECT_EQ(Get(program, kError), 0) << Lines();
        // Each call adds 5, so 300 calls make 1500, and a call that was dropped because the unit
        // was busy would be missing.
        EXPECT_EQ(Get(program, kTotal), 5 * kCalls);
        RemoveUnit(program);
    }
}

// The subroutine is busy with a call of another program, and never ends. The program that waits gets no result.
TEST_F(Subroutines, AreNotAwaitedByStoppedPrograms)
{
    enum { kFile, kRounds, kTotal, kError };
    Place("dawdles.kq");
    const AutoDSHandle<LStrHandle> file(NewLStrFromStdString("/c/dawdles.kq"));
    std::vector<Gexon*> programs{Load("picks.kq"), Load("picks.kq", "picks2.kq")};
    for (Gexon* const program : programs) {
        Set(program, kFile, file.Get());
        Start(program);
    }
    // The program waits if its first clump is held up by the busy subroutine. The data block is
    // read without a check, so the program must have been started.
    const auto isWaiting = [](Gexon* program) { return program->m_execution.dataBlock->Header()->clumps[0].state == kQESubroutineBusy; };
    RunUntil([&] { return std::ranges::any_of(programs, isWaiting); });
    // Puts the waiting program first, so that it is stopped while the other still holds the
    // subroutine. In the other order the subroutine would become free, and there would be no wait
    // to break off.
    std::ranges::partition(programs, isWaiting);
    for (Gexon* const program : programs) {
        EXPECT_EQ(ContextDoResetKQ(program), kNoErr);
        RunUntil([=] { return !IsActive(program); });
        // Only the program that was stopped while it waited reports the stop.
        EXPECT_EQ(Get(program, kError), program == programs[0] ? kStoppedErr : kNoErr);
        RemoveUnit(program);
    }
}

// No other unit has been loaded, so there may be no threads yet that could run the call.
TEST_F(Subroutines, AreCalledInTheBackgroundFirstOfAll)
{
    // Goes to the callback as its context, so it must live until the call has been cleaned up.
    struct Call {
        uint32_t ref = 0;
        KQRefReservation reservation = kKQRefFree;
        int32_t ends = 0;
    } call;
    const auto end = [](ProxyCallerAsyncRef*, void* ended) {
        auto& [ref, reservation, ends] = *static_cast<Call*>(ended);
        // Counted before the clean-up: the test waits for the reference to go, and must then find
        // the count complete.
        ends++;
        EXPECT_EQ(CleanupAfterCallInstrumentAsyncCore(ref, reservation), kNoErr);
    };
    const PathRef path("/c/kneads.kq", PathRef::kStringUnix);
    ASSERT_EQ(CallInstrumentAsync(&path, end, &call, &call.ref, &call.reservation, {}), kNoErr);
    // The callback closes the only reference, so an empty jar means that the call has ended and
    // been cleaned up.
    RunUntil([] { return gKQRefJar.Size() == 0; });
    EXPECT_EQ(call.ends, 1);
}

// There are two such programs: if one of them gives way, it must not only be to the other.
TEST_F(Subroutines, ThatNeverEndLeaveEventsTheMainThread)
{
    constexpr int32_t kForEver = -1;
    Place("doubles.kq");
    Gexon *const bakers[] = {Baker(kUISystem, kForEver), Baker(kUISystem, kForEver, -1, "bakes2.kq")}, *const endless = Load("endless.kq");
    endless->m_prefExecSystem = kUISystem;
    // The endless program starts between the two bakers, so that each of the three has others to
    // compete with on the main thread.
    for (Gexon* const program : {bakers[0], endless, bakers[1]})
        Start(program);
    // The event comes through only if the programs give way. It then needs the main thread for a
    // whole call, and removes the programs from there, since they would never end.
    InAnEvent([=] {
        Call("/c/doubles.kq", kUISystem, 21, 42);
        for (Gexon* const program : {endless, bakers[0], bakers[1]})
            RemoveUnit(program);
    });
}

TEST_F(Subroutines, GoThoughTheyAreBeingCalled)
{
    using Remove = void (*)();
    // The ways in which the units may go, from nothing at all to closing a subroutine. With two
    // systems and two lengths of kneading this makes 20 cases, each with a program loaded anew.
    constexpr Remove kWays[] = {[] {}, [] { (void)CleanUpTestSet(0, 1, GetMyComputerJQContext(), false); }, [] { (void)RunningEngine::Find("/c/kneads.kq")->Purge(1, 1); },
                                [] { (void)RunningEngine::Find("/c/salts.kq")->Purge(1, 1); }, [] { RunningEngine::Find("/c/salts.kq")->Close(kPurges); }};
    for (const int32_t system : {kUISystem, kOtherSystems})
        for (const Remove remove : kWays)
            for (const int32_t turns : {-1, 2000}) {
                // With -1 the subroutine is surely still kneading when it is to go; with 2000 it
                // can also end or be called again meanwhile.
                Gexon* const program = Baker(system, turns);
                Start(program);
                InAnEvent([&] {
                    remove();
                    // Looked up by path, because the removal may have taken the program with it,
                    // and `program` would then point to nothing.
                    if (Gexon* const left = RunningEngine::Find("/c/bakes.kq"))
                        RemoveUnit(left);
                });
            }
}

TEST_F(Subroutines, ThatReturnAtOnceLeaveOthersTheirTurn)
{
    constexpr int32_t kCalls = 1000;
    Place("nods.kq");
    std::vector<Gexon*> pestering;
    for (int i = 0; i < 20; i++)  // more than the system has threads
        Start(pestering.emplace_back(Pestering("pesters" + std::to_string(i) + ".kq")));
    Gexon* const last = Pestering("last.kq", kCalls);
    // Ends only if the last program gets its 1000 calls in spite of the twenty others, which call
    // without end.
    RunToEnd(last);
    EXPECT_GE(Get(last, 1), kCalls);
    // These are still running and hold the threads, so they are removed in an event; the last one
    // has ended by itself.
    InAnEvent([&] { std::ranges::for_each(pestering, RemoveUnit); });
    RemoveUnit(last);
}

// After the run, panels, clients and callers read the outputs from the subroutine's own terminals.
TEST_F(Subroutines, ShowTheirLastOutputsToWhoLooksLater)
{
    constexpr int32_t kCalls = 1000;
    Place("nods.kq");
    Gexon* const program = Pestering("", kCalls);
    RunToEnd(program);
    // The value must be that of the last call, 1000, and not one that an earlier call left there.
    EXPECT_EQ(Get(RunningEngine::Find("/c/nods.kq"), 0), kCalls);
    RemoveUnit(program);
}

TEST_F(Subroutines, AreFollowedByObserversThatComeLater)
{
    struct Calls : SilentObserver {
        // Atomic, because the observer is told on the thread that runs the program, while the test
        // reads it on its own.
        std::atomic<bool> isFollowing = false;
        void SyncronizeState(SyncronizeExtent extent, EContext*, QElement*) override { isFollowing = isFollowing || extent == kAfterExit; }
    } calls;
    Place("nods.kq");
    Gexon* const program = Pestering();
    Start(program);
    // Lets more than 1000 calls go by first, so that the observer comes to calls that are well
    // under way.
    RunUntil([] { return Get(RunningEngine::Find("/c/nods.kq"), 0) > 1000; });
    ASSERT_EQ(ExecObserverDispatcher::GetInstance()->AttachObserver(&calls), kNoErr);
    RunUntil([&] { return calls.isFollowing.load(); });
    // Must come before `calls` goes out of scope, as the program still runs and would go on
    // telling it.
    EXPECT_EQ(ExecObserverDispatcher::GetInstance()->DetachObserver(&calls), kNoErr);
    RemoveUnit(program);
}
