// Every run must end when it is stopped, whatever the thread that stops it is doing at that moment. Each of these cases once waited for ever.
#include "engine/support/OtherEngine.h"
#include "components/IJQMain.h"
#include "core/memory/AutoDeletor.h"
#include "core/times/Clock.h"
#include "engine/app/clients/HostThreads.h"
#include "exec/calls/ResetList.h"
#include "exec/outside/NestedCall.h"
#include "exec/systems/ESystemTable.h"
#include "remotecall/ServerConnection.h"
#include "remotecall/TestClient.h"
#include "remotecall/TSServer.h"
#include "server/calls/CallKQ.h"
#include "server/cinterface/Calls.h"
#include "server/cinterface/References.h"
#include "server/refs/KQRef.h"
#include "server/ThisApp.h"
#include "server/refs/KQRef.h"
#include "support/Sequences.h"
#include "support/TimeLimit.h"
#include "text/strings/StringUtils.h"
#include "units/testset/TestSet.h"
#include "units/testset/TestSetCleanup.h"
#include <algorithm>
#include <random>

namespace {

// Starts units in a running engine and ends their runs by a stop, by the release of a reference,
// by removing the unit or with the engine itself. The fixtures build on each other: the first
// runs, calls and stops units, the next opens a server so that two engines can call each other,
// and the last adds clients and programs for random rounds. The test's own thread is the main
// loop, so what a run posts to it stays unhandled until the test calls RunUntil or RunIdleStep, or
// a stop waits. Many cases use this delay to bring about the awkward moment that they are named
// after.
constexpr int32_t kAndWait = 1;

class RunEnds : public OutsideCode {
protected:
    using OutsideCode::OutsideCode;
    void TearDown() override
    {
        OutsideCode::TearDown();
        // The loop object is shared by the tests of this program, so a stop that a test asked for
        // would outlast it. It is withdrawn only after the engine has been taken down, and before
        // the next test starts one.
        MainLoop_Default::Inst()->CancelStop();
    }

    // Installs a unit that is called by its path. Its file may be there already when the test is repeated.
    static void Place(const char* name)
    {
        if (!std::filesystem::exists(RootFolder() + "/c/" + name))
            OutsideCode::Place(name);
    }
    // Returns once the run has been accepted. The unit may then be anywhere in its run, or even
    // through with it, so callers that need it under way have to wait for that.
    Gexon* Run(const char* name)
    {
        Gexon* const unit = Load(name);
        EXPECT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        return unit;
    }
    static DataSpace* SpaceOf(const Gexon* unit) { return unit->m_execution.dataBlock; }
    // With kAndWait the run has ended when this returns, which the tests check right afterwards.
    // With 0 it only asks for the stop, and the end must be awaited with RunUntil.
    static void Stop(const Gexon* unit, int32_t wait) { (void)ContextResetKQ(SpaceOf(unit), wait); }  // fails if it has ended
    // Gives a run time to end and to post its end, which the main thread doesn't handle yet.
    static void LetEndUnseen() { ThSleep(100); }

    // Starts a call that nobody waits for. The caller gets the reference and must release it, and
    // these tests do so while the call is in an awkward state.
    uint32_t Call(const char* path)
    {
        const PathRef place(path, PathRef::kStringUnix);
        uint32_t ref = 0;
        KQRefReservation reservation = kKQRefFree;
        EXPECT_EQ(CallInstrumentAsync(&place, nullptr, nullptr, &ref, &reservation, {}), kNoErr);
        return ref;
    }

    // As a member it covers SetUp and TearDown too, where a run that doesn't end would hang just
    // as well.
    const TimeLimit m_limit;
};

}  // namespace

TEST_F(RunEnds, OfACallWhoseReferenceIsGivenBackMeanwhile)
{
    Place("sum.kq");
    for (int32_t round = 0; round < 5; round++) {
        const uint32_t ref = Call("/c/sum.kq");
        LetEndUnseen();
        // Marks the contexts outside the UI system as still being in code. The release below then
        // meets a call whose run has ended, while the threads seem busy and the main thread hasn't
        // handled the end.
        ForEachEContext([](EContext* runner) {
            if (!runner->OnUISystem())
                runner->inCode = kInCode;
        });
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
        // The reference may outlive its release until the posted end has been handled, so the loop
        // has to run before the jar can be empty.
        RunUntil([] { return gKQRefJar.Size() == 0; });
        EXPECT_FALSE(IsResetInProgress());
    }
}

TEST_F(RunEnds, BehindAStopOfTheEngine)
{
    Gexon* const unit = Run("counts.kq");
    // Waits until the data space says that it runs, so that the stop below meets a run that is
    // under way.
    RunUntil([=] { return SpaceOf(unit)->Header()->running; });
    // The loop is told to stop first. The stop of the unit must still get the unit's end, although
    // it waits on a loop that is about to finish.
    MainLoop_Default::Inst()->Stop(0);
    Stop(unit, kAndWait);
    EXPECT_FALSE(IsActive(unit));
}

TEST_F(RunEnds, WithTheEngineThatRunsACall)
{
    Place("endless.kq");
    const uint32_t ref = Call("/c/endless.kq");
    (void)m_lines.Take();
    // The order matters: the loop is asked to stop, then the endless call loses its reference, and
    // then the engine goes down while that call may still be ending.
    MainLoop_Default::Inst()->Stop(0);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    OutsideCode::TearDown();
    // The lines from before the stop were dropped above, so a warning found here comes from the
    // way the engine ended.
    for (const DebugLine& line : m_lines.Take())
        EXPECT_LT(line.severity, kDWarn) << line.text;
    // The fixture's own TearDown follows and needs an engine that is up.
    OutsideCode::SetUp();
}

TEST_F(RunEnds, InsideANestedCall)
{
    Gexon* const unit = Run("sum.kq");
    LetEndUnseen();
    // It lasts until the test returns. The end of the run was posted before it began, so the stop
    // has to deal with that end from inside the nested call.
    const NestedCall call;
    Stop(unit, kAndWait);
    EXPECT_FALSE(IsActive(unit));
}

// The unit calls a library that waits for the main loop, while the main loop waits for the unit's end.
TEST_F(RunEnds, ThoughItWaitsForTheLoopThatWaitsForIt)
{
    enum { kLibrary, kFunction, kNumber, kRefused, kError };
    std::filesystem::copy_file(TEST_MODULES "/outsider.out", RootFolder() + "/c/outsider.out", std::filesystem::copy_options::overwrite_existing);
    Gexon* const unit = Load("outside.kq");
    const AutoDSHandle<LStrHandle> library(NewLStrFromStdString("/c/outsider.out")), function(NewLStrFromStdString("AskRootLoop"));
    Set(unit, kLibrary, library.Get());
    Set(unit, kFunction, function.Get());
    Set(unit, kNumber, 100000);
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    // Also goes on if the unit ends early, for instance because its call was refused. The
    // assertion below then tells why, where waiting for the run alone would hang.
    RunUntil([=] { return SpaceOf(unit)->Header()->running || !IsActive(unit); });
    ASSERT_TRUE(IsActive(unit)) << "the unit ended before it was stopped; calls refused: " << Get(unit, kRefused) << ", error " << Get(unit, kError);
    // The posted procedure is a lambda without captures, so it gets the unit through a static. The
    // exchange clears that before the stop begins, but the stop waits inside RunUntil, which
    // therefore goes on only after the stop has returned.
    static Gexon* stopped;
    stopped = unit;
    PostedCall stop{.proc = [](void*, void*, void*, void*) { Stop(std::exchange(stopped, nullptr), kAndWait); }};
    ASSERT_EQ(Component<IJQMain>::Get().WPostUserProc(stop), kNoErr);
    RunUntil([] { return !stopped; });
    EXPECT_FALSE(IsActive(unit));
    EXPECT_EQ(RunFuncInUIThread(1, [](void*, void*, void*, void*) {}, nullptr, nullptr, nullptr, nullptr), kNoErr) << "the main thread refuses calls after the stop";
    RemoveUnit(unit);
}

TEST_F(RunEnds, BesideOneThatDoesNotEnd)
{
    Gexon *const deaf = Run("deaf.kq"), *const unit = Run("counts.kq");
    RunUntil([=] { return Get(deaf, 0) > 0 && SpaceOf(unit)->Header()->running; });
    // This stop stays unfinished, as the unit doesn't react to it. The stop of the other unit has
    // to return nevertheless, so it may wait for its own unit only and not for the whole list of
    // resets.
    Stop(deaf, 0);
    EXPECT_TRUE(IsResetInProgress());
    Stop(unit, kAndWait);
    EXPECT_FALSE(IsActive(unit));
    EXPECT_TRUE(IsActive(deaf));
    // The unit ends once this word is 1. Its thread reads the word meanwhile, so the write is
    // atomic; relaxed order is enough because no other data is handed over with it.
    __atomic_store_n(&SpaceOf(deaf)->Header()->clumps[0].codeWord, 1, __ATOMIC_RELAXED);
    RunUntil([=] { return !IsActive(deaf); });
}

// The unit, or one of its clones, was started by itself and waits for the main thread. Its state may wrongly say that it is idle.
TEST_F(RunEnds, BeforeItsUnitGoes)
{
    using Remove = void (*)(Gexon*);
    // The third way ignores the unit that it is given and clears the whole test set, in which the
    // unit lies.
    constexpr Remove kWays[] = {RemoveUnit, [](Gexon* unit) { (void)unit->Purge(1, 1); },
                                [](Gexon*) { (void)CleanUpTestSet(0, 1, GetMyComputerJQContext(), false); }};
    // The round's bits choose the case: 8 combinations for each way. Round 13, for example, is way
    // 13 / 8 = 1 with a clone (13 % 2 = 1), a true state (13 / 2 % 2 = 0) and a reference (13 / 4
    // % 2 = 1).
    for (uint32_t round = 0; round < 8 * std::size(kWays); round++) {
        const bool isClone = round % 2, seemsIdle = round / 2 % 2, hasRef = round / 4 % 2;
        Load("doubles.kq");
        Gexon* const unit = Load("triples.kq");
        Load("watched.kq");
        ASSERT_TRUE(unit->HasClones());
        InAnEvent([&] {
            Gexon* const started = isClone ? unit->m_clones->At(0) : unit;
            // On the UI system the run needs the main thread, which is busy with this event. So
            // the run can't begin before the unit is removed below.
            started->m_prefExecSystem = kUISystem;
            uint32_t ref = 0;
            if (hasRef) {
                ASSERT_EQ(KQRefGetByPtr(started, &ref, kKQRefTrusted | kKQRefAnyKind, nullptr, nullptr), kNoErr);
            }
            ASSERT_EQ(started->m_execution.Go(), kNoErr);
            // The run has been accepted by now, so this makes the state contradict it. The removal
            // must not rely on the state alone.
            if (seemsIdle)
                started->m_execution.SetKQExecState(kKQIdle, false);
            kWays[round / 8](unit);
        });
        for (int32_t i = 0; i < 5; i++)
            RunIdleStep(true);  // a run that was left over would begin here
        (void)CleanUpTestSet(0, 1, GetMyComputerJQContext(), false);
    }
}

// Stopping a unit doesn't handle other events until the unit has ended; only removing it does.
TEST_F(RunEnds, WithoutAnEventInsideOfAnother)
{
    static std::vector<Gexon*> units;
    static int32_t depth, deepest, coming;
    depth = deepest = coming = 0;
    units.clear();
    for (const char* const name : {"counts.kq", "endless.kq", "exchange.kq", "announce.kq"})
        units.push_back(Load(name));
    // The depth goes up before the stop and down after it. If a stop handled another posted stop
    // meanwhile, that one would raise the depth to 2, and the highest value would keep this.
    const PostedProc stop = [](void* which, void*, void*, void*) {
        deepest = std::max(deepest, ++depth);
        Stop(units[uintptr_t(which)], 0);
        depth--;
        coming--;
    };
    std::minstd_rand random(RandomSeed());
    for (int32_t step = 0; step < 1000; step++) {
        const uint32_t which = random() % units.size();
        if (random() % 2) {
            (void)ContextRunKQ(units[which], 0, false, 0);  // fails if it runs already
        } else {
            // The procedure can't capture, so the number of the unit travels in the pointer
            // argument. The three loop kinds are mixed at random.
            const PostedCall call{.proc = stop, .args = {reinterpret_cast<void*>(which)}, .loopKind = int32_t(random() % 3)};
            ASSERT_EQ(Component<IJQMain>::Get().WPostUserProc(call), kNoErr);
            coming++;
        }
        // The loop runs after about one step in four, so that several starts and stops pile up
        // before it handles them.
        if (random() % 4 == 0)
            RunIdleStep(true);
    }
    for (Gexon* const unit : units)
        Stop(unit, 0);
    // A stop that is handled later would look for a unit that has been removed.
    RunUntil([] { return !coming && std::ranges::none_of(units, IsActive) && ProcessResetDataSpaces(); });
    EXPECT_EQ(deepest, 1);
}

// -- Between engines

namespace {

class CallsOfBothEngines : public RunEnds {
protected:
    // Port 0 lets the system choose a free port, so tests have to ask PortForCallers for the real
    // one. Callers from this machine are admitted.
    CallsOfBothEngines() : RunEnds("server.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\n") {}
};

}  // namespace

// The main thread waits for a call to the other engine. That engine first needs something that only this one's outermost loop does.
TEST_F(CallsOfBothEngines, MayNeedEachOther)
{
    enum { kMachine, kPort, kFile, kRounds, kTotal, kName, kError };
    OtherEngine other{"elsewhere.kq"};
    // The other engine calls this file here, while the main thread of this engine is inside the
    // call to the other one.
    Place("sum.kq");
    TSAllowIncomingConnections();
    const int32_t port = PortForCallers();
    uint32_t app = 0, unit = 0;
    KQParam* params = nullptr;
    TypeDesc pane = nullptr;
    char text[256] = "";
    ASSERT_EQ(OpenAppRef("127.0.0.1", uint32_t(other.Port()), 10000, &app, text), kNoErr) << text;
    // The parameters point to the memory for the values of the remote unit's terminals. The enum
    // above gives the places in this array.
    ASSERT_EQ(OpenKQRefTypeDesc(app, "/c/elsewhere.kq", nullptr, kKQRefPlain, &unit, &params, &pane, text), kNoErr) << text;
    const AutoDSHandle<LStrHandle> machine(NewLStrFromStdString("127.0.0.1")), file(NewLStrFromStdString("/c/sum.kq"));
    *static_cast<LStrHandle*>(params[kMachine].value) = machine;
    *static_cast<int32_t*>(params[kPort].value) = port;
    *static_cast<LStrHandle*>(params[kFile].value) = file;
    for (const int32_t terminal : {kMachine, kPort, kFile, kTotal, kError})
        params[terminal].size = 0;
    EXPECT_EQ(JQCallEx(unit, kCallPlain, nullptr, text), kNoErr) << text << Lines();
    EXPECT_EQ(*static_cast<int32_t*>(params[kError].value), 0);
    EXPECT_EQ(*static_cast<int32_t*>(params[kTotal].value), 306);
    *static_cast<LStrHandle*>(params[kMachine].value) = *static_cast<LStrHandle*>(params[kFile].value) = nullptr;
    // The two texts belong to their automatic handles. They were taken out of the parameters
    // before this, because otherwise both owners might dispose of them. The unit's reference is
    // closed before that of its application.
    EXPECT_EQ(CloseKQRef(&unit), kNoErr);
    EXPECT_EQ(CloseAppRef(&app), kNoErr);
}

// -- All at once

namespace {

// Clients call units, stop their calls, release running units, and disconnect; programs wait for each other, are stopped and removed.
class RunsOfAllKinds : public CallsOfBothEngines {
protected:
    void Begin()
    {
        // These are only placed as files, because clients open them by path. The programs below
        // are loaded and run by the test itself.
        for (const char* const name : {"sum.kq", "endless.kq", "stalls.kq"})
            Place(name);
        for (const char* const name : {"counts.kq", "exchange.kq", "announce.kq", "shared.kq", "caller.kq"})
            m_programs.push_back(Load(name));
        TSAllowIncomingConnections();
    }
    void Step()
    {
        // Calls are the likeliest step, with 3 of the 12 outcomes; opening a unit has 2, and the
        // others have one each.
        switch (m_random() % 12) {
        case 0: return Connect();
        case 1: return CutOff();
        case 2:
        case 3: return Open();
        case 4:
        case 5:
        case 6: return Say(kTSCallSend);
        case 7: return Say(kTSResetDownSend);
        case 8: return GiveBack();
        case 9: return void(ContextRunKQ(AnyOf(m_programs), 0, false, 0));  // fails if it runs already
        case 10: return Stop(AnyOf(m_programs), int32_t(m_random() % 2));
        case 11: return Replace(AnyOf(m_programs));
        }
    }
    // Every run that is stopped must end, and nothing may be left of clients that have disconnected.
    void ExpectRest()
    {
        while (!m_clients.empty())
            CutOff();
        for (Gexon* const program : m_programs)
            Stop(program, 0);
        // The programs must be idle, the list of resets must be done, and the references of the
        // clients that were cut off must be gone from the jar.
        RunUntil([this] { return std::ranges::none_of(m_programs, IsActive) && ProcessResetDataSpaces() && gKQRefJar.Size() == 0; });
    }
    // This comes after the engine has been taken down. The units are gone by then, so their
    // pointers are just forgotten and not removed.
    void End()
    {
        m_clients.clear();
        m_programs.clear();
    }

    // It goes on from round to round. A failure in round 3 can be repeated only with the same seed
    // and from round 0 on.
    std::minstd_rand m_random{RandomSeed()};

private:
    struct Client {
        std::unique_ptr<TestClient> socket;
        // Weak, so that the test doesn't keep a connection alive that the server has dropped.
        std::weak_ptr<ServerConnection> connection;
        std::vector<uint32_t> refs;
    };
    // The list must not be empty, or the remainder would be a division by zero. The steps for
    // clients check this first.
    template <class T> T& AnyOf(std::vector<T>& all) { return all[m_random() % all.size()]; }

    void Connect()
    {
        if (m_clients.size() > 5)
            return;
        const auto before = AllConnections();  // may include connections of clients that were cut off
        Client client;
        client.socket = std::make_unique<TestClient>(PortForCallers(), [](const auto& done) { RunUntil(done); });
        EXPECT_EQ(client.socket->Greet().header.err, kNoErr);
        // The greeting has been answered, so the connection that wasn't in the list before belongs
        // to this client.
        for (const auto& connection : AllConnections())
            if (!std::ranges::count(before, connection))
                client.connection = std::static_pointer_cast<ServerConnection>(connection);
        m_clients.push_back(std::move(client));
    }
    void CutOff()
    {
        if (m_clients.empty())
            return;
        // Moves the chosen client to the end, where it is removed without disturbing the others.
        // Its socket closes while its units may still run, and its references are not released by
        // message.
        std::swap(AnyOf(m_clients), m_clients.back());
        m_clients.pop_back();
    }
    void Open()
    {
        if (m_clients.empty())
            return Connect();
        static constexpr const char* kUnits[] = {"/c/sum.kq", "/c/endless.kq", "/c/stalls.kq"};
        const PathRef path(kUnits[m_random() % std::size(kUnits)], PathRef::kStringUnix);
        uint32_t ref = 0;
        ASSERT_EQ(KQRefGetByPath(GetMyComputerJQContext()->GetThisApp()->GetSelfRef(), &path, {.options = kKQRefTrusted}, &ref), kNoErr);
        EXPECT_EQ(KQRefSetRefReservation(ref, kKQRefReserved), kNoErr);
        Client& client = AnyOf(m_clients);
        const auto connection = client.connection.lock();
        ASSERT_TRUE(connection);
        // The reference is made on the engine's side and then given to the connection. From then
        // on it must go when the client disconnects, which the wait for an empty jar checks.
        EXPECT_EQ(connection->AddKQRef(ref), kNoErr);
        client.refs.push_back(ref);
    }
    void Say(uint32_t message)
    {
        if (m_clients.empty())
            return;
        Client& client = AnyOf(m_clients);
        if (client.refs.empty())
            return;
        const uint32_t ref = AnyOf(client.refs);
        // A call carries a random number of its own and has the reference in its data; a reset
        // names the reference directly.
        if (message == kTSCallSend)
            client.socket->Send(message, uint32_t(m_random()), TestClient::Longs({ref, 0}));
        else
            client.socket->Send(message, ref);
    }
    void GiveBack()
    {
        if (m_clients.empty())
            return;
        Client& client = AnyOf(m_clients);
        if (client.refs.empty())
            return;
        std::swap(AnyOf(client.refs), client.refs.back());
        client.socket->Send(kTSReleaseRef, client.refs.back());
        client.refs.pop_back();
    }
    // Takes the pointer by reference, so that the list gets the new unit. The name is copied
    // first, since the old unit, which may be running, is gone after its removal.
    void Replace(Gexon*& program)
    {
        const std::string name = program->m_identity.GetDelimitedName();
        RemoveUnit(program);
        program = Load(name.c_str());
    }

    std::vector<Client> m_clients;
    std::vector<Gexon*> m_programs;
};

}  // namespace

// Each round ends the engine while clients and programs are in the middle of their calls and runs.
TEST_F(RunsOfAllKinds, EndWithTheEngine)
{
    const uint32_t begin = MilliSecs(), limit = uint32_t(TimeToRun(std::chrono::seconds(3)).count());
    uint32_t longest = 0;
    int32_t rounds = 0;
    // At least two rounds, then more until the time is used up. The unsigned difference stays
    // right if the clock wraps: from 4294967290 to 10 it gives 16.
    for (; (rounds < 2 || MilliSecs() - begin < limit) && !HasFailure(); rounds++) {
        const TimeLimit limitOfRound;
        SCOPED_TRACE("seed " + std::to_string(RandomSeed()) + ", round " + std::to_string(rounds));
        Begin();
        for (uint32_t steps = m_random() % 300; steps > 0; steps--) {
            Step();
            if (m_random() % 3 == 0)
                RunIdleStep(true);
        }
        // Half of the rounds come to rest first; the others end the engine with calls and runs
        // still open. Independently of that, the loop is told to stop beforehand in half of them.
        if (m_random() % 2)
            ExpectRest();
        if (m_random() % 2)
            MainLoop_Default::Inst()->Stop(0);
        const uint32_t stopped = MilliSecs();
        // Takes the engine down in the middle of the test, so that its duration can be measured.
        // SetUp below starts another for the next round, or for the fixture's own TearDown.
        RunEnds::TearDown();
        longest = std::max(longest, MilliSecs() - stopped);
        End();
        SetUp();
    }
    if (SoakTime())
        std::printf("%d rounds, the engine ended within %u ms\n", rounds, longest);
}
