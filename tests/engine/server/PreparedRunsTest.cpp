// Programs that take long to prepare their runs, or never finish that: only clients and programs that need them wait.
#include "components/PostWork.h"
#include "core/memory/AllocTracker.h"
#include "core/memory/LettingGo.h"
#include "engine/support/DebuggingHost.h"
#include "engine/support/Peers.h"
#include "engine/support/Preparation.h"
#include "engine/support/ScriptedEngine.h"
#include "engine/support/WebServerFiles.h"
#include "exec/calls/ResetList.h"
#include "exec/systems/ESystem.h"
#include "host/commands/ClosedUnits.h"
#include "host/TalkingHost.h"
#include "linker/graph/LoadState.h"
#include "loading/OpenInstrument.h"
#include "platform/Clock.h"
#include "remotecall/TCPServerPacket.h"
#include "remotecall/TSServer.h"
#include "server/NetworkServers.h"
#include "server/refs/KQRef.h"
#include "server/refs/OnMainThread.h"
#include "types/catalogue/BuiltInTDs.h"
#include "units/clones/ClonePool.h"
#include "units/clones/KQClones.h"
#include "units/KQDisposal.h"
#include "units/KQReservation.h"
#include <set>
#include <thread>

namespace {

class PreparedRuns : public ScriptedEngine {
protected:
    PreparedRuns() : ScriptedEngine("RT_FPProtocol.Port=0\nWebServer.Enabled=True\nserver.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\n") {}

    void SetUp() override
    {
        InstallWebServer();
        ScriptedEngine::SetUp();
        RunUntil([] { return Component<IWebServerModule>::Get().IsOn(); });
        for (const char* const file : {"broods.kq", "broodclones.kq", "callsbroods.kq", "opensbroods.kq", "refersbroods.kq", "sum.kq", "endless.kq"})
            Place(file);
        TSAllowIncomingConnections();
    }

    enum PreparesUntil : uint32_t { kForEver, kMayEnd, kEndsIfStopped };
    static void LetPrepare(const Gexon* broods, PreparesUntil until = kMayEnd)
    {
        __atomic_store_n(&broods->m_execution.dataBlock->Header()->entry.callee.codeWord, until, __ATOMIC_RELAXED);
    }

    static bool IsPreparing(const Gexon* unit) { return unit->m_execution.dataBlock->Header()->invariantElement.state != kQEIdle; }

    // -- For the script's thread, while the main thread waits for such a program
    template <class Step> static void InAnyLoop(Step step)
    {
        EXPECT_EQ(OpenOnMainThread([&] { return step(), OpenedRef(); }).err, kNoErr);
    }
    template <class Condition> static void UntilInAnyLoop(Condition condition)
    {
        LongWait wait;
        for (bool isSo = false; !isSo && wait.GoesOn();) {
            InAnyLoop([&] { isSo = condition(); });
            ThSleep(1);
        }
        EXPECT_TRUE(wait.GoesOn());
    }
    static const Gexon* AwaitPreparation(const char* path = "/c/broods.kq")
    {
        const Gexon* unit = nullptr;
        UntilInAnyLoop([&] { return (unit = Find(path)) && HasBegunToPrepare(unit); });
        return unit;
    }
    // Waits until the main thread has closed everything that it was asked to close before.
    static inline std::atomic<bool> s_areClosed;
    static void SetClosed() { s_areClosed = true; }
    static void AwaitClosings()
    {
        s_areClosed = false;
        EXPECT_EQ(PostWork<SetClosed>({.disturbs = Disturbs::kCalls}), kNoErr);
        UntilInAnyLoop([] { return s_areClosed.load(); });
    }
    // Runs the unit. The thread ends when the run has begun, or was stopped before.
    static std::thread Run(Gexon* unit, MgErr expected = kNoErr)
    {
        return std::thread([=] { InAnyLoop([=] { EXPECT_EQ(ContextRunKQ(unit, 0, false, 0), expected); }); });
    }
    // -- For the main thread, which has queued the unit's code for itself
    static int32_t IsNotQueued(Gexon*, Gexon* broods) { return !broods->m_execution.dataBlock->Header()->invariantRunning; }
    static void StopQueued(Gexon* program, Gexon* broods)
    {
        EXPECT_EQ(ContextDoResetKQ(program), kNoErr);
        LetPrepare(broods, kEndsIfStopped);
    }
    static void RunNow(Gexon* unit) { EXPECT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr); }
    static void LetEndNow(const Gexon* broods) { LetPrepare(broods); }
    static void Reserve(RawCaller& client, uint32_t ref)  // the answer comes when the unit is ready
    {
        constexpr uint32_t kUnits = 2, kCount = 1, kWrites = 0, kReservation = 504;
        const std::string body = BodyOf([=](TCPServerPacket& packet) {
            for (const uint32_t word : {ref, kUnits, kCount, kWrites, kReservation, uint32_t(FlatTypeFor(GetuL(), gJQEditorVersion).size() + sizeof ref)})
                packet.PutLong(word);
            packet.PutTypeDescriptor(GetuL(), gJQEditorVersion);
            packet.PutLong(kKQRefReserved);
            packet.PutLong(0);
        });
        client.Say(BytesOf(TSMessageHeader{kNoErr, kTSKQAttrVectorSend, 6, uint32_t(body.size())}) + body);
    }
    static void ExpectGoesOn(RawCaller& client)
    {
        const uint32_t endless = client.Open("/c/endless.kq");
        EXPECT_TRUE(endless);
        client.Run(endless);
        UntilInAnyLoop([] { return Get(Find("/c/endless.kq"), 0) > 0; });
        client.Abort(endless);
        UntilInAnyLoop([] { return !IsActive(Find("/c/endless.kq")); });
    }
    static void ExpectClientsGoOn()
    {
        RawCaller other(PortForCallers());
        ExpectGoesOn(other);
    }
    static void ExpectOthersGoOn()
    {
        RawCaller other(PortForCallers());
        EXPECT_TRUE(other.Open("/c/endless.kq"));
        ExpectClientsGoOn();
        TalkingHost host(PortForHosts());
        host.Tell(kOpAttach, Counted(Counted("endless.kq")), 7);
        EXPECT_EQ(host.HearUntil(kOpAttachAck).error, kNoErr);
        EXPECT_TRUE(RawViewer(PortForViewers()).Show("sum.kq"));
    }
    // Lets the program run continuously, does the step while its callee gets ready for the next run, and stops the program then.
    template <class Step> void StopBetweenRuns(Gexon* caller, Step step)
    {
        Play([&] {
            std::thread first([&] { InAnyLoop([&] { EXPECT_EQ(GetMyComputerJQContext()->ExecBehavior()->DoFreeRunCommand(&caller->m_execution, 0), kNoErr); }); });
            const Gexon* const broods = AwaitPreparation();
            LetPrepare(broods);
            first.join();
            UntilInAnyLoop([&] { return Get(caller, 0) > 42; });
            LetPrepare(broods, kForEver);
            UntilInAnyLoop([&] { return HasBegunToPrepare(broods) && !caller->m_execution.dataBlock->Header()->goElement.state; });
            step();
            LetPrepare(broods, kEndsIfStopped);
            InAnyLoop([&] { EXPECT_EQ(ContextDoResetKQ(caller), kNoErr); });
            UntilInAnyLoop([&] { return !IsActive(caller); });
        });
        RemoveUnit(caller);
    }
    // Loads the unit with instances that its callers share, and lets these get ready.
    Gexon* LoadPooled()
    {
        Gexon* const broods = Load("broods.kq");
        broods->m_persistFlags1 |= kKQReentrancyRequested | kKQSharedClones;
        ReCloneAfterCompile(broods);
        LetAllPrepare(broods);
        return broods;
    }
    static void LetAllPrepare(const Gexon* pooled)
    {
        LetPrepare(pooled);
        for (const Gexon* const clone : *pooled->m_clones)
            LetPrepare(clone);
    }
    // Adds an instance to the pool, and waits until it gets ready.
    static std::thread GrowTo(const Gexon* pooled, int32_t count)
    {
        std::thread caller([=] { InAnyLoop([=] { EXPECT_EQ(pooled->m_clonePool->Expand(1), kNoErr); }); });
        UntilInAnyLoop([=] { return pooled->m_clones->Count() == count && pooled->m_clones->At(count - 1)->m_execution.dataBlock->Header()->invariantRunning; });
        return caller;
    }
    // Waits until the programs have ended, and removes them.
    void ExpectResults(const std::vector<Gexon*>& programs)
    {
        RunUntil([&] { return std::ranges::none_of(programs, IsActive); });
        for (Gexon* const program : programs) {
            EXPECT_EQ(Get(program, 0), 42);
            RemoveUnit(program);
        }
    }
    void ExpectNothingStays()
    {
        RunUntil([] { return !gKQRefJar.Size() && !IsResetInProgress() && !Find("/c/broods.kq") && !Find("/c/callsbroods.kq"); });
    }

    const TimeLimit m_limit;
};

}  // namespace

TEST_F(PreparedRuns, KeepNobodyElseWaiting)
{
    Play([&] {
        RawCaller patient(PortForCallers());
        patient.Run(patient.Open("/c/broods.kq"));
        const Gexon* const broods = AwaitPreparation();
        ExpectOthersGoOn();
        EXPECT_TRUE(IsActive(broods));
        LetPrepare(broods);
        Until([&] { return !IsActive(broods); });
        OnMainLoop([&] { EXPECT_EQ(Get(const_cast<Gexon*>(broods), 0), 42); });
    });
    ExpectNothingStays();
}

// A client on a busy machine: when the engine lets it in, its greeting and its first request are there already.
TEST_F(PreparedRuns, KeepNobodyOutFromTheFirstRequestOn)
{
    const std::string request = RequestForUnit("/c/broods.kq", Load("broods.kq")->GetCPTM());
    const TSMessageHeader greeting{kNoErr, kTSClientSaysHeaveno, gJQEditorVersion, 0}, asks{kNoErr, kTSGetKQRefSend, 5, uint32_t(request.size())};
    std::optional<RawPeer> hasty(PortForCallers());
    hasty->Say(BytesOf(greeting) + BytesOf(asks) + request);
    Play([&] {
        const Gexon* const broods = AwaitPreparation();
        ExpectClientsGoOn();
        LetPrepare(broods);
        hasty.reset();
    });
    ExpectNothingStays();
}

// A PC program may do several things at once by one connection.
TEST_F(PreparedRuns, LetTheirClientRunAndStopOthers)
{
    Play([&] {
        RawCaller client(PortForCallers());
        client.Run(client.Open("/c/broods.kq"));
        const Gexon* const broods = AwaitPreparation();
        ExpectGoesOn(client);
        LetPrepare(broods);
        UntilInAnyLoop([=] { return Get(const_cast<Gexon*>(broods), 0) == 42; });
        InAnyLoop([] { EXPECT_FALSE(IsActive(Find("/c/endless.kq"))); });
    });
    ExpectNothingStays();
}

TEST_F(PreparedRuns, EndWithAClientThatNeedsSeveral)
{
    (void)Load("broods.kq", "again.kq");
    Play([&] {
        std::optional<RawCaller> client(PortForCallers());
        for (const char* const path : {"/c/broods.kq", "/c/again.kq"}) {
            client->Run(client->Open(path));
            LetPrepare(AwaitPreparation(path), kEndsIfStopped);
        }
        client.reset();
        Until([] { return !Find("/c/broods.kq") && !Find("/c/again.kq"); });
    });
    ExpectNothingStays();
}

// Both programs call the same unit, and the second one finds it reserved.
TEST_F(PreparedRuns, BeginOnlyWhenAllTheyCallIsPrepared)
{
    Gexon* const callers[] = {Load("callsbroods.kq"), Load("callsbroods.kq", "again.kq")};
    Play([&] {
        std::thread first = Run(callers[0]);
        const Gexon* const broods = AwaitPreparation();
        std::thread second = Run(callers[1]);
        UntilInAnyLoop([&] { return IsActive(callers[1]); });
        ExpectOthersGoOn();
        for (Gexon* const caller : callers)
            EXPECT_EQ(Get(caller, 0), 0);
        LetPrepare(broods);
        first.join();
        second.join();
    });
    ExpectResults({callers[0], callers[1]});
}

// The unit's preparation was stopped before the second program needed it. A client who opens the unit then stops nobody.
TEST_F(PreparedRuns, BeginAlsoIfTheCodeWasStoppedForOthers)
{
    Gexon* const callers[] = {Load("callsbroods.kq"), Load("callsbroods.kq", "again.kq")};
    Play([&] {
        std::thread first([&] { InAnyLoop([&] { (void)ContextRunKQ(callers[0], 0, false, 0); }); });  // the run may be stopped
        const Gexon* const broods = AwaitPreparation();
        InAnyLoop([&] { ContextResetDataSpace(broods->m_execution.dataBlock, 0); });
        std::thread second = Run(callers[1]);
        UntilInAnyLoop([&] { return IsActive(callers[1]); });
        EXPECT_TRUE(RawCaller(PortForCallers()).Open("/c/broods.kq"));
        LetPrepare(broods, kEndsIfStopped);
        UntilInAnyLoop([&] { return !broods->m_execution.dataBlock->Header()->invariantElement.isBeingStopped; });
        LetPrepare(broods);
        first.join();
        second.join();
    });
    RunUntil([&] { return !IsActive(callers[0]) && !IsActive(callers[1]); });
    EXPECT_EQ(Get(callers[1], 0), 42);
    for (Gexon* const caller : callers)
        RemoveUnit(caller);
}

// Programs that start with the engine prepare their runs outside of the main loop, so that clients can close units meanwhile.
TEST_F(PreparedRuns, BeginAlsoIfAClientClosesAUnitThatTheyCall)
{
    for (const char* const program : {"callsbroods.kq", "refersbroods.kq"}) {
        Gexon* const caller = Load(program);
        std::thread client([&] {
            const Gexon* const broods = AwaitPreparation();
            {
                RawCaller other(PortForCallers());
                EXPECT_TRUE(other.Open("/c/broods.kq"));
            }
            UntilInAnyLoop([&] { return !KQHasReferences(broods, nullptr); });
            AwaitClosings();
            LetPrepare(broods);
        });
        EXPECT_EQ(ContextRunKQ(caller, 0, false, 0), kNoErr) << program;
        client.join();
        RunUntil([&] { return !IsActive(caller); });
        EXPECT_EQ(Get(caller, 0), 42) << program;
        RemoveUnit(caller);
    }
}

// Another program has loaded the unit, too, but doesn't run.
TEST_F(PreparedRuns, AreStoppedWhenAClientClosesThem)
{
    Gexon* const caller = Load("callsbroods.kq");
    std::thread client([&] {
        LetPrepare(AwaitPreparation(), kEndsIfStopped);
        EXPECT_TRUE(RawCaller(PortForCallers()).Open("/c/broods.kq"));
    });
    EXPECT_EQ(ContextRunKQ(Find("/c/broods.kq"), 0, false, 0), kStoppedErr);
    client.join();
    RemoveUnit(caller);
    ExpectNothingStays();
}

TEST_F(PreparedRuns, AreStoppedWhenAClientClosesThemAndTheirCallees)
{
    Gexon* const caller = Load("callsbroods.kq");
    std::thread client([&] {
        LetPrepare(AwaitPreparation(), kEndsIfStopped);
        RawCaller other(PortForCallers());
        EXPECT_TRUE(other.Open("/c/broods.kq") && other.Open("/c/callsbroods.kq"));
    });
    EXPECT_EQ(ContextRunKQ(caller, 0, false, 0), kStoppedErr);
    client.join();
    ExpectNothingStays();
}

// The main thread notices late that the first unit is ready, as it is waiting for the second one.
TEST_F(PreparedRuns, ArePreparedOnceForAllWhoNeedThem)
{
    Gexon* const callers[] = {Load("callsbroods.kq"), Load("callsbroods.kq", "again.kq")};
    Gexon* const other = Load("broodclones.kq");
    Play([&] {
        std::thread first = Run(callers[0]);
        const Gexon* const broods = AwaitPreparation();
        std::thread second = Run(other);
        UntilInAnyLoop([&] { return HasBegunToPrepare(other); });
        LetPrepare(broods);
        UntilInAnyLoop([&] { return !IsPreparing(broods); });
        Run(callers[1]).join();
        LetPrepare(other);
        first.join();
        second.join();
    });
    ExpectResults({callers[0], callers[1], other});
}

// More callers than a pool has instances: while a new one gets ready, the next caller needs one, too.
TEST_F(PreparedRuns, DontKeepTheirPoolFromGrowing)
{
    Gexon* const broods = LoadPooled();
    const ClonePool* const pool = broods->m_clonePool;
    ASSERT_TRUE(pool);
    ReserveUnreserveDSCounted(broods->m_execution.dataBlock, true);
    Play([&] {
        std::thread first = GrowTo(broods, ClonePool::kFirstClones + 1), second = GrowTo(broods, ClonePool::kFirstClones + 2);
        InAnyLoop([=] { LetAllPrepare(broods); });
        first.join();
        second.join();
    });
    EXPECT_EQ(std::set(pool->Clones().begin(), pool->Clones().end()).size(), size_t(ClonePool::kFirstClones + 2));
    ReserveUnreserveDSCounted(broods->m_execution.dataBlock, false);
    RemoveUnit(broods);
}

// All instances are in use, and a new one gets ready for the program's call.
TEST_F(PreparedRuns, DontKeepAProgramThatWaitsForAnInstanceFromItsEnd)
{
    const Gexon* const broods = LoadPooled();
    Gexon* const caller = Load("callsbroods.kq");
    ClonePool* const pool = broods->m_clonePool;
    Play([&] {
        DataSpace* const inUse[ClonePool::kFirstClones] = {pool->TakeAny(), pool->TakeAny()};
        InAnyLoop([&] { EXPECT_EQ(ContextRunKQ(caller, 0, false, 0), kNoErr); });
        UntilInAnyLoop([=] {
            const Gexon* const latest = broods->m_clones->At(broods->m_clones->Count() - 1);
            return broods->m_clones->Count() > ClonePool::kFirstClones && latest->m_execution.dataBlock->Header()->invariantRunning;
        });
        InAnyLoop([&] { EXPECT_EQ(ContextDoResetKQ(caller), kNoErr); });
        UntilInAnyLoop([&] { return !IsActive(caller); });
        for (DataSpace* const each : inUse)
            EXPECT_TRUE(pool->ReleaseElt(each));
        InAnyLoop([=] { LetAllPrepare(broods); });
    });
    RemoveUnit(caller);
}

// The second program finds the pool reserved, but its instances aren't prepared yet.
TEST_F(PreparedRuns, BeginOnlyWhenThePoolThatTheyUseIsPrepared)
{
    const Gexon* const broods = LoadPooled();
    Gexon* const callers[] = {Load("callsbroods.kq"), Load("callsbroods.kq", "again.kq")};
    for (const Gexon* const clone : *broods->m_clones)
        LetPrepare(clone, kForEver);
    const auto arePreparing = [=] {
        return std::ranges::any_of(*broods->m_clones, [](const Gexon* clone) { return clone->m_execution.dataBlock->Header()->invariantRunning; });
    };
    Play([&] {
        std::thread first = Run(callers[0]);
        UntilInAnyLoop(arePreparing);
        std::thread second = Run(callers[1]);
        UntilInAnyLoop([&] { return IsActive(callers[1]); });
        ExpectClientsGoOn();
        InAnyLoop([=] { LetAllPrepare(broods); });
        first.join();
        second.join();
    });
    ExpectResults({callers[0], callers[1]});
}

// A client lets go of the only program that calls the unit, while one more instance of the unit gets ready.
TEST_F(PreparedRuns, StayUntilTheirNewInstanceIsReady)
{
    const Gexon* const broods = LoadPooled();
    (void)Load("callsbroods.kq");
    Play([&] {
        std::optional<RawCaller> client(PortForCallers());
        Reserve(*client, client->Open("/c/callsbroods.kq"));
        UntilInAnyLoop([] { return KQHasRefsInXReservation(Find("/c/callsbroods.kq"), kKQRefReserved); });
        std::thread grows = GrowTo(broods, ClonePool::kFirstClones + 1);
        client.reset();
        UntilInAnyLoop([] { return !Find("/c/callsbroods.kq"); });
        EXPECT_EQ(Find("/c/broods.kq"), broods);
        InAnyLoop([=] { LetAllPrepare(broods); });
        grows.join();
    });
    ExpectNothingStays();
}

// A host sends another version of a unit while a client reserves it.
TEST_F(PreparedRuns, MayLoseTheirReferenceMeanwhile)
{
    Play([&] {
        RawCaller patient(PortForCallers());
        Reserve(patient, patient.Open("/c/broods.kq"));
        const Gexon* const broods = AwaitPreparation();
        InAnyLoop([] { EXPECT_EQ(CloseInTime({Find("/c/broods.kq")}, GetMyComputerJQContext()), kNoErr); });
        LetPrepare(broods);
    });
    ExpectNothingStays();
}

TEST_F(PreparedRuns, LetNobodySeeWhatIsHalfLoaded)
{
    Play([&] {
        RawCaller patient(PortForCallers());
        patient.Run(patient.Open("/c/broods.kq"));
        const Gexon* const broods = AwaitPreparation();
        ExpectOthersGoOn();
        std::atomic<bool> hasOpened = false;
        std::thread client;
        InAnyLoop([&] {
            const ScopedLoadState load(LinkIdentity(), LoadStateFlags::kNone, true, 1, nullptr);
            client = std::thread([&] { hasOpened = RawCaller(PortForCallers()).Open("/c/sum.kq"); });
            for (int32_t i = 0; i < 200; i++, ThSleep(1))  // lets the loop run, as a library does that waits for an event while it is loaded
                ThMsgPump(0);
            EXPECT_FALSE(hasOpened);
        });
        client.join();
        EXPECT_TRUE(hasOpened);
        LetPrepare(broods);
    });
    ExpectNothingStays();
}

// A host sends another version of the whole program.
TEST_F(PreparedRuns, AreUnloadedOnlyWhenTheMainThreadHasLeftThem)
{
    Play([&] {
        RawCaller patient(PortForCallers());
        patient.Run(patient.Open("/c/callsbroods.kq"));
        const Gexon* const broods = AwaitPreparation();
        InAnyLoop([] {
            EXPECT_EQ(CloseInTime({Find("/c/callsbroods.kq"), Find("/c/broods.kq")}, GetMyComputerJQContext()), kNoErr);
        });
        EXPECT_EQ(Find("/c/broods.kq"), broods);
        LetPrepare(broods);
    });
    ExpectNothingStays();
}

TEST_F(PreparedRuns, DontBeginIfTheyAreStoppedBefore)
{
    Play([&] {
        RawCaller patient(PortForCallers()), other(PortForCallers());
        const uint32_t ref = patient.Open("/c/broods.kq"), same = other.Open("/c/broods.kq");
        patient.Run(ref);
        const Gexon* const broods = AwaitPreparation();
        LetPrepare(broods, kEndsIfStopped);
        other.Abort(same);
        Until([&] { return !IsActive(broods); });
        OnMainLoop([&] { EXPECT_EQ(Get(const_cast<Gexon*>(broods), 0), 0); });
        LetPrepare(broods);
        other.Run(same);
        Until([&] { return Get(const_cast<Gexon*>(broods), 0) == 42; });
    });
    ExpectNothingStays();
}

// A client stops a program while a unit that it calls is still being prepared.
TEST_F(PreparedRuns, DontBeginIfTheirCallersAreStoppedBefore)
{
    Play([&] {
        RawCaller patient(PortForCallers()), other(PortForCallers());
        const uint32_t ref = patient.Open("/c/callsbroods.kq"), same = other.Open("/c/callsbroods.kq");
        patient.Run(ref);
        const Gexon* const broods = AwaitPreparation();
        Gexon* const caller = Find("/c/callsbroods.kq");
        LetPrepare(broods, kEndsIfStopped);
        other.Abort(same);
        Until([&] { return !IsActive(caller); });
        OnMainLoop([&] { EXPECT_EQ(Get(caller, 0), 0); });
        LetPrepare(broods);
        other.Run(same);
        Until([&] { return Get(caller, 0) == 42; });
    });
    ExpectNothingStays();
}

// The main thread has queued the code for itself, and handles the stop before it runs the code.
TEST_F(PreparedRuns, DontBeginIfTheyAreStoppedWhileTheirCodeIsQueued)
{
    Gexon* const caller = Load("callsbroods.kq");
    Gexon* const broods = Find("/c/broods.kq");
    broods->m_prefExecSystem = kUISystem;
    for (Gexon* const program : {broods, caller}) {
        LetPrepare(broods, kForEver);
        ASSERT_EQ((PostWork<StopQueued, IsNotQueued>({}, program, broods)), kNoErr);
        EXPECT_EQ(ContextRunKQ(program, 0, false, 0), kStoppedErr);
        EXPECT_FALSE(IsActive(program));
    }
    RemoveUnit(caller);
}

TEST_F(PreparedRuns, EndOnlyForThoseWhoAreStopped)
{
    Gexon* const callers[] = {Load("callsbroods.kq"), Load("callsbroods.kq", "again.kq")};
    Gexon* const idle = Load("sum.kq");
    Play([&] {
        std::thread first = Run(callers[0]);
        const Gexon* const broods = AwaitPreparation();
        std::thread second = Run(callers[1], kStoppedErr);
        UntilInAnyLoop([&] { return IsActive(callers[1]); });
        for (Gexon* const unit : {callers[1], idle})
            InAnyLoop([=] { EXPECT_EQ(ContextDoResetKQ(unit), kNoErr); });
        EXPECT_FALSE(broods->m_execution.dataBlock->Header()->invariantElement.isBeingStopped);
        LetPrepare(broods);
        first.join();
        second.join();
    });
    RunUntil([&] { return !IsActive(callers[0]) && !IsActive(callers[1]); });
    EXPECT_EQ(Get(callers[0], 0), 42);
    EXPECT_EQ(Get(callers[1], 0), 0);
    for (Gexon* const unit : {callers[0], callers[1], idle})
        RemoveUnit(unit);
}

TEST_F(PreparedRuns, EndIfTheirCallerIsStoppedBetweenItsRuns)
{
    StopBetweenRuns(Load("callsbroods.kq"), [] {});
}

namespace {

struct Impatience {
    const char* name;
    bool reserves;                                   // true: it reserves the unit for calls; false: it runs it, and waits for the end
    void (*givesUp)(RawCaller& client, uint32_t ref);  // null: it disconnects
};
class PreparedRunsEnd : public PreparedRuns, public testing::WithParamInterface<Impatience> {};

}  // namespace

// The client gets no answer while the code goes on.
TEST_P(PreparedRunsEnd, WithTheRequestThatNeedsThem)
{
    const Impatience& client = GetParam();
    for (const char* const path : {"/c/broods.kq", "/c/callsbroods.kq"})
        Play([&] {
            auto impatient = std::make_unique<RawCaller>(PortForCallers());
            const uint32_t ref = impatient->Open(path);
            client.reserves ? Reserve(*impatient, ref) : impatient->Run(ref);
            LetPrepare(AwaitPreparation(), kEndsIfStopped);
            if (client.givesUp)
                client.givesUp(*impatient, ref);
            else
                impatient.reset();
            UntilInAnyLoop([] { return !Find("/c/broods.kq") || !IsPreparing(Find("/c/broods.kq")); });
            impatient.reset();
            Until([] { return !Find("/c/broods.kq"); });
        });
    ExpectNothingStays();
}

static void Stop(RawCaller& client, uint32_t ref) { client.Abort(ref); }
static void GiveBack(RawCaller& client, uint32_t ref) { client.GiveBack(ref); }

INSTANTIATE_TEST_SUITE_P(Clients, PreparedRunsEnd, testing::Values(
    Impatience{"StopsTheRun", false, Stop}, Impatience{"GivesTheRunBack", false, GiveBack}, Impatience{"LeavesTheRun", false, nullptr},
    Impatience{"GivesTheReservationBack", true, GiveBack}, Impatience{"LeavesTheReservation", true, nullptr}),
    [](const auto& info) { return info.param.name; });

// The unit waits for an instrument that never answers, and clients give up and try again, day and night. Each wait would be inside the former.
TEST_F(PreparedRuns, RefuseWhoNeedsThemWhileTheyHangAfterAStop)
{
    Gexon* const caller = Load("callsbroods.kq");
    Play([&] {
        std::optional<RawCaller> impatient(PortForCallers());
        Reserve(*impatient, impatient->Open("/c/broods.kq"));
        const Gexon* const broods = AwaitPreparation();
        impatient.reset();
        UntilInAnyLoop([=] { return IsBeingReset(broods->m_execution.dataBlock); });
        AdvanceClock(1'000);
        Run(caller, kWrongStateErr).join();
        EXPECT_FALSE(RawCaller(PortForCallers()).Open("/c/callsbroods.kq", caller->GetCPTM()));
        LetPrepare(broods);
    });
    ExpectNothingStays();
}

// The clients take turns: one of them always waits, so the code isn't stopped.
TEST_F(PreparedRuns, RefuseWhoNeedsThemIfManyHaveGivenUp)
{
    Gexon* const caller = Load("callsbroods.kq");
    Play([&] {
        std::jthread timeFlies([](const std::stop_token& end) {
            for (; !end.stop_requested(); ThSleep(1))
                AdvanceClock(100);
        });
        std::optional<RawCaller> clients[2];
        for (int32_t tries = 0; tries < 80; tries++) {
            std::optional<RawCaller>& next = clients[tries % 2];
            next.emplace(PortForCallers());
            Reserve(*next, next->Open("/c/broods.kq"));
            EXPECT_TRUE(next->Open("/c/sum.kq"));
        }
        EXPECT_FALSE(RawCaller(PortForCallers()).Open("/c/callsbroods.kq", caller->GetCPTM()));
        LetPrepare(Find("/c/broods.kq"));
    });
    ExpectNothingStays();
}

// A program goes on after its stop. While others open it, give up and try again, the main thread doesn't add one wait to the other for ever.
TEST_F(PreparedRuns, KeepNobodyFromAProgramThatDoesntEnd)
{
    Place("deaf.kq");
    const std::string request = RequestForUnit("/c/deaf.kq", TDR());
    const TSMessageHeader greeting{kNoErr, kTSClientSaysHeaveno, gJQEditorVersion, 0}, asks{kNoErr, kTSGetKQRefSend, 5, uint32_t(request.size())};
    Play([&] {
        RawCaller patient(PortForCallers());
        patient.Run(patient.Open("/c/broods.kq"));
        const Gexon* const broods = AwaitPreparation();
        AdvanceClock(1'000);
        const uint32_t former = patient.Open("/c/deaf.kq");
        patient.Run(former);
        UntilInAnyLoop([] { return Get(Find("/c/deaf.kq"), 0) > 0; });
        patient.GiveBack(former);
        UntilInAnyLoop([] { return IsResetInProgress() != 0; });
        std::atomic<bool> isOpen = false;
        std::thread others([&] {
            while (!isOpen) {
                RawPeer impatient(PortForCallers());
                impatient.Say(BytesOf(greeting) + BytesOf(asks) + request);
                ThSleep(20);
            }
        });
        EXPECT_TRUE(patient.Open("/c/deaf.kq"));
        isOpen = true;
        others.join();
        InAnyLoop([] { __atomic_store_n(&Find("/c/deaf.kq")->m_execution.dataBlock->Header()->clumps[0].codeWord, 1, __ATOMIC_RELAXED); });
        LetPrepare(broods);
    });
    ExpectNothingStays();
}

// The code has ended long after its stop, and begins anew for another program.
TEST_F(PreparedRuns, RefuseNobodyOnceTheyGetReadyAgain)
{
    Gexon* const callers[] = {Load("callsbroods.kq"), Load("callsbroods.kq", "again.kq"), Load("callsbroods.kq", "third.kq")};
    Play([&] {
        std::thread first = Run(callers[0], kStoppedErr);
        const Gexon* const broods = AwaitPreparation();
        InAnyLoop([&] { EXPECT_EQ(ContextDoResetKQ(callers[0]), kNoErr); });
        AdvanceClock(1'000);
        InAnyLoop([&] {
            LetPrepare(broods, kEndsIfStopped);
            while (broods->m_execution.dataBlock->Header()->invariantRunning)
                ThSleep(1);
            LetPrepare(broods, kForEver);
            EXPECT_EQ(PostWork<RunNow>({}, callers[2]), kNoErr);
            EXPECT_EQ(PostWork<LetEndNow>({}, broods), kNoErr);
            EXPECT_EQ(ContextRunKQ(callers[1], 0, false, 0), kNoErr);
        });
        first.join();
    });
    ExpectResults({callers[1], callers[2]});
    RemoveUnit(callers[0]);
}

// The main thread waits for the program's code, which asks the main thread to open a unit.
TEST_F(PreparedRuns, MayCallUnitsByReference)
{
    Place("forearms.kq");
    const PathRef path("/c/forearms.kq", PathRef::kStringUnix);
    Gexon* program = nullptr;
    ASSERT_EQ(OpenInstrument(GetMyComputerJQContext(), &path, &program, LoadStateFlags::kForceRun), kNoErr);
    RunUntil([=] { return !IsActive(program); });
    EXPECT_EQ(Get(program, 0), 7) << "the unit that it refers to";
    EXPECT_EQ(Get(program, 1), 7) << "the unit that it opens";
    RemoveUnit(program);
}

// Memory that is kept for releases would be used up by whatever other clients ask for.
TEST_F(PreparedRuns, LeaveTheReserveOfMemoryAlone)
{
    Gexon* const broods = Load("broods.kq");
    Play([&] {
        std::thread run = Run(broods);
        (void)AwaitPreparation();
        InAnyLoop([] { EXPECT_FALSE(LettingGo::IsHere()); });
        LetPrepare(broods);
        run.join();
    });
    ExpectResults({broods});
}

// Others would still find a unit that a client has given back.
TEST_F(PreparedRuns, KeepNoUnitsThatOthersGiveBack)
{
    StopBetweenRuns(Load("callsbroods.kq"), [] {
        AdvanceClock(1'000);
        EXPECT_TRUE(RawCaller(PortForCallers()).Open("/c/sum.kq"));
        UntilInAnyLoop([] { return !Find("/c/sum.kq"); });
    });
}

// The program's memory for the answer is gone when the unit is ready.
TEST_F(PreparedRuns, LeaveNothingToAProgramThatWasStopped)
{
    Gexon* const caller = Load("opensbroods.kq");
    for (const PreparesUntil until : {kEndsIfStopped, kMayEnd})
        Play([&] {
            InAnyLoop([&] { EXPECT_EQ(ContextRunKQ(caller, 0, false, 0), kNoErr); });
            const Gexon* const broods = AwaitPreparation();
            InAnyLoop([&] { EXPECT_EQ(ContextDoResetKQ(caller), kNoErr); });
            UntilInAnyLoop([&] { return !IsActive(caller); });
            LetPrepare(broods, until);
            Until([] { return !gKQRefJar.Size() && !Find("/c/broods.kq"); });
        });
    RemoveUnit(caller);
}

// Whoever is stopped last, nobody needs the code any more.
TEST_F(PreparedRuns, EndIfAllAreStoppedWhoNeedThem)
{
    Gexon* const callers[] = {Load("callsbroods.kq"), Load("callsbroods.kq", "again.kq")};
    for (const int32_t firstToStop : {0, 1})
        Play([&] {
            std::thread first = Run(callers[0], kStoppedErr);
            const Gexon* const broods = AwaitPreparation();
            LetPrepare(broods, kEndsIfStopped);
            std::thread second = Run(callers[1], kStoppedErr);
            UntilInAnyLoop([&] { return IsActive(callers[1]); });
            for (const int32_t next : {firstToStop, 1 - firstToStop})
                InAnyLoop([&] { EXPECT_EQ(ContextDoResetKQ(callers[next]), kNoErr); });
            first.join();
            second.join();
        });
    for (Gexon* const caller : callers) {
        EXPECT_FALSE(IsActive(caller));
        RemoveUnit(caller);
    }
}

TEST_F(PreparedRuns, EndWithTheClientWhoWantedThem)
{
    Play([&] {
        const Gexon* broods = nullptr;
        {
            RawCaller impatient(PortForCallers());
            impatient.Run(impatient.Open("/c/broods.kq"));
            broods = AwaitPreparation();
        }
        ExpectOthersGoOn();
        LetPrepare(broods);
    });
    ExpectNothingStays();
}

// The main thread doesn't reach its outermost loop, where the units would be removed.
TEST_F(PreparedRuns, KeepNoHostWhoRemovesThem)
{
    Play([&] {
        const Gexon* broods = nullptr;
        {
            RawCaller impatient(PortForCallers());
            impatient.Run(impatient.Open("/c/opensbroods.kq"));
            broods = AwaitPreparation();
        }
        TalkingHost host(PortForHosts());
        host.Tell(kOpCleanUpTestSet, "");
        host.Tell(kOpPing, "");
        (void)host.HearUntil(kOpPingAck);
        AdvanceClock(31'000);
        EXPECT_EQ(host.HearUntil(kOpCleanedUpTestSet).error, kWrongStateErr);
        LetPrepare(broods);
        host.Tell(kOpCleanUpTestSet, "");
        EXPECT_EQ(host.HearUntil(kOpCleanedUpTestSet).error, kNoErr);
    });
    ExpectNothingStays();
}

// Nobody waits for the answer any more, but the next host would take the units for its own.
TEST_F(PreparedRuns, AreRemovedLaterIfTheHostHasGone)
{
    Gexon* const broods = Load("broods.kq");
    Play([&] {
        std::thread run = Run(broods, kStoppedErr);
        (void)AwaitPreparation();
        {
            TalkingHost host(PortForHosts());
            host.Tell(kOpCleanUpTestSet, "");
            host.Tell(kOpPing, "");
            (void)host.HearUntil(kOpPingAck);
        }
        UntilInAnyLoop([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
        AdvanceClock(31'000);
        ExpectClientsGoOn();
        LetPrepare(broods);
        run.join();
    });
    ExpectNothingStays();
}

// The removal waits until the unit has got ready. Then one allocation fails, each in turn.
TEST_F(PreparedRuns, LeaveNoHostWithoutAnAnswer)
{
    static thread_local int32_t left;
    for (int32_t failing = 0; failing < 40 && !HasFailure(); failing++)
        Play([&] {
            OnMainLoop([this] { (void)Load("broods.kq"); });
            std::thread run = Run(Find("/c/broods.kq"), kStoppedErr);
            const Gexon* const broods = AwaitPreparation();
            TalkingHost host(PortForHosts());
            host.Tell(kOpCleanUpTestSet, "");
            host.Tell(kOpPing, "");
            (void)host.HearUntil(kOpPingAck);
            InAnyLoop([=] {
                left = failing;
                gAllocRefuseProc = [](size_t) { return ThIsStartUpThread() && left-- == 0; };
                LetPrepare(broods);
            });
            const MgErr err = host.HearUntil(kOpCleanedUpTestSet).error;
            gAllocRefuseProc = nullptr;
            EXPECT_TRUE(err == kNoErr || err == kMemErr) << err << ", allocation " << failing;
            run.join();
            host.Tell(kOpCleanUpTestSet, "");
            EXPECT_EQ(host.HearUntil(kOpCleanedUpTestSet).error, kNoErr);
        });
    ExpectNothingStays();
}

TEST_F(PreparedRuns, DontKeepTheEngineFromEnding)
{
    Gexon* const broods = Load("broods.kq");
    std::thread person([&] {
        while (!broods->m_execution.dataBlock->Header()->invariantRunning)
            ThSleep(1);
        LetPrepare(broods, kEndsIfStopped);
        MainLoop_Default::Inst()->Stop(0);
    });
    EXPECT_EQ(ContextRunKQ(broods, 0, false, 0), kStoppedErr);
    person.join();
    MainLoop_Default::Inst()->CancelStop();
    EXPECT_FALSE(IsActive(broods));
    RemoveUnit(broods);
}

// The main thread still returns to these programs, so they are deleted only after that.
TEST_F(PreparedRuns, AreClosedOnlyWhenTheyAreReady)
{
    Play([&] {
        for (const int32_t command : {kOpCloseInstrument, kOpCloseApp, kOpCleanUpTestSet}) {
            constexpr uint32_t kHostChannel = 7;
            OnMainLoop([&] { (void)Load("broods.kq"); });
            std::thread runs([&] { InAnyLoop([] { (void)ContextRunKQ(Find("/c/broods.kq"), 0, false, 0); }); });
            const Gexon* const broods = AwaitPreparation();
            TalkingHost host(PortForHosts());
            host.Tell(kOpAttach, Counted(Counted("broods.kq")), kHostChannel);
            const uint32_t channel = host.HearUntil(kOpAttachAck).targetChannel;
            host.Tell(command, "", kHostChannel, channel);
            host.Tell(kOpPing, "");
            (void)host.HearUntil(kOpPingAck);
            ExpectClientsGoOn();
            LetPrepare(broods);
            runs.join();
            Until([] { return !Find("/c/broods.kq"); });
        }
    });
    ExpectNothingStays();
}

// The program's own host isn't kept waiting either, as it may want to stop the program.
TEST_F(PreparedRuns, KeepNoHostWaiting)
{
    (void)Load("broods.kq");
    Play([&] {
        DebuggingHost<TalkingHost> host(PortForHosts());
        Picture& picture = host.Attach("broods.kq");
        host.Run(picture);
        const Gexon* const broods = AwaitPreparation();
        host.Update();  // the host gets an answer
        EXPECT_TRUE(IsActive(broods));
        LetPrepare(broods);
        host.AwaitEnd(picture);
    });
}

// A host runs the instances of a pool by themselves while a program needs them.
TEST_F(PreparedRuns, ShareTheirPoolWithAHost)
{
    constexpr int32_t kCalls = 6;
    Place("sprouts.kq");
    Gexon* const program = Load("seedbed.kq");
    Play([&] {
        DebuggingHost<TalkingHost> host(PortForHosts());
        for (const char* const instance : {"sprouts.kq:1", "sprouts.kq:2"})
            host.Run(host.Attach(instance));
        host.Update();
        OnMainLoop([=] { EXPECT_EQ(ContextRunKQ(program, 0, false, 0), kNoErr); });
        Until([=] { return !IsActive(program); });
    });
    for (int32_t call = 0; call < kCalls; call++)
        EXPECT_EQ(Get(program, call), 42) << Lines();
    RemoveUnit(program);
}
