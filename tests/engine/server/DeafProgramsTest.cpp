// Programs that don't check whether they are stopped, as during a long call of a library. Only the thread that deletes such a program waits
// for its end; all other clients and programs go on.
#include "engine/support/Peers.h"
#include "engine/support/ScriptedEngine.h"
#include "app/start/SilentDevices.h"
#include "exec/calls/ResetList.h"
#include "exec/outside/KQEntryPoint.h"
#include "external/DeviceCalls.h"
#include "host/commands/ClosedUnits.h"
#include "host/TalkingHost.h"
#include "host/downloads/DownloadSession.h"
#include "platform/Clock.h"
#include "remotecall/TSServer.h"
#include "server/cinterface/References.h"
#include "server/AsyncRef.h"
#include "server/members/Members.h"
#include "server/proxy/ProxyCallerAsyncRef.h"
#include "server/refs/KQRef.h"
#include "server/refs/OnMainThread.h"
#include "support/HeldClock.h"
#include "support/TimeLimit.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/containers/TDFunction.h"

namespace {

// Each test starts a unit that runs until it is told to end, waits for HasBegun, and then aborts,
// closes, removes or reopens it by another route. While that is pending, the test checks who is
// still served and who gets an error or an early answer. Only then does it call LetEnd, so that
// the unit can be unloaded. Inside Play the test acts as a client beside the main loop and reaches
// engine state through OnMainLoop and Until; outside it, RunUntil drives the loop itself.
class DeafPrograms : public ScriptedEngine {
protected:
    // With port 0 the system picks a free port, so the tests ask PortForCallers and PortForHosts
    // for the number. The signature check matters to the last test, where a download gets as far
    // as kWrongSignatureErr once the old program has ended.
    DeafPrograms() : ScriptedEngine("RT_FPProtocol.Port=0\nserver.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\n"
                                   "CheckSignaturesOnDownload=True\n") {}

    void SetUp() override
    {
        ScriptedEngine::SetUp();
        // These units are there for every test; deafclones.kq is placed only by the three tests
        // that run instances.
        for (const char* const file : {"deaf.kq", "sum.kq", "endless.kq"})
            Place(file);
        TSAllowIncomingConnections();
    }
    // Being active is not enough, since the unit may not have executed anything yet; the value at
    // index 0 shows that its own code is running. Null gives false, so the result of Find can be
    // polled before the unit is loaded and after it is gone.
    static bool HasBegun(const Gexon* unit) { return unit && IsActive(unit) && Get(const_cast<Gexon*>(unit), 0) > 0; }
    // Changes the first code word of the running program, which is what makes it finish. The
    // program's thread may read that word at the same moment, so the store is atomic; relaxed
    // order is enough because no other data is handed over with it. The unit must still be loaded,
    // as null is not checked.
    static void LetEnd(const Gexon* deaf) { __atomic_store_n(&deaf->m_execution.dataBlock->Header()->clumps[0].codeWord, 1, __ATOMIC_RELAXED); }

    const TimeLimit m_limit;
};

}  // namespace

// One client's abort is left pending while a second connection asks for another unit, and that
// request must be answered before the deaf program ends.
TEST_F(DeafPrograms, KeepNobodyWaitingWhenAClientAbortsThem)
{
    Play([&] {
        RawCaller impatient(PortForCallers()), other(PortForCallers());
        const uint32_t deaf = impatient.Open("/c/deaf.kq");
        impatient.Run(deaf);
        Until([] { return HasBegun(Find("/c/deaf.kq")); });
        impatient.Abort(deaf);
        // Without this wait the other client could be served before the abort has even begun, and
        // the test would prove nothing.
        Until([] { return IsResetInProgress() != 0; });
        EXPECT_TRUE(other.Open("/c/sum.kq"));
        // The program must still be running after the other client got its answer, which shows
        // that the answer did not wait for the program's end.
        OnMainLoop([] {
            EXPECT_TRUE(HasBegun(Find("/c/deaf.kq")));
            LetEnd(Find("/c/deaf.kq"));
        });
        Until([] { return !IsActive(Find("/c/deaf.kq")); });
    });
    // Both connections closed when the function above returned, so their references must go, and
    // the unit with them.
    RunUntil([] { return !gKQRefJar.Size() && !Find("/c/deaf.kq"); });
}

// A client that aborts a program may want to start it again, so the answer waits for the end, but only for a limited time.
TEST_F(DeafPrograms, KeepWhoAbortsThemWaitingForAWhileOnly)
{
    for (const char* const file : {"/c/endless.kq", "/c/deaf.kq"}) {
        const PathRef path(file, PathRef::kStringUnix);
        uint32_t ref = 0;
        ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref), kNoErr);
        Gexon* const unit = TargetKQ(ref);
        // Index 3 is the first letter after "/c/": 'e' for endless.kq, which stops when aborted,
        // and 'd' for deaf.kq, which does not.
        const bool isDeaf = file[3] == 'd';
        // The deaf program gets one round only, because it is still active after the abort and
        // could not be started again.
        for (int32_t round = 0; round < (isDeaf ? 1 : 20); round++) {
            ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr) << round;
            RunUntil([=] { return Get(unit, 0) > 0; });
            constexpr int32_t kAbort = 1004;
            MethodOutcome outcome;
            bool isAnswered = false;
            const MgErr err = KQRefDoMethod(ref, {.method = kAbort, .caller = kLocalCaller}, &outcome);
            // The abort may be answered at once or later. For a later answer the callback can't
            // capture anything, so the flag travels in uDat, and the loop below keeps the flag
            // alive until the callback has set it.
            if (err == kInProgressErr) {
                outcome.async->uDat = &isAnswered;
                outcome.async->cbak = [](MethAsyncRef* answer, void* isAnswered) {
                    EXPECT_EQ(answer->err, kNoErr);
                    *static_cast<bool*>(isAnswered) = true;
                };
                RunUntil([&] { return isAnswered; });
            } else {
                EXPECT_EQ(err, kNoErr);
            }
            // Both programs get kNoErr as the answer, but only endless.kq has really stopped by
            // then; for deaf.kq the wait was given up.
            EXPECT_EQ(IsActive(unit), isDeaf);
        }
        if (isDeaf)
            LetEnd(unit);
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
        RunUntil([=] { return !Find(file); });
    }
}

// A driver may call the program on a thread of its own, and close its entry point meanwhile.
TEST_F(DeafPrograms, KeepNobodyWaitingWhoClosesAnEntryPointOfTheirs)
{
    const PathRef path("/c/deaf.kq", PathRef::kStringUnix);
    uint32_t ref = 0;
    KQEntryPoint* entryPoint = nullptr;
    ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted | kKQRefReserve}, &ref), kNoErr);
    Gexon* const unit = TargetKQ(ref);
    ASSERT_EQ(CreateKQEntryPoint(&entryPoint, ref), kNoErr);
    // From here on the entry point alone keeps the unit loaded, so the pointer to the unit stays
    // usable below.
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    std::atomic<bool> isOver = false;
    // The driver has its own copy of the entry point, because DisposeKQEntryPoint gets the address
    // of the variable here while the call is still going on. The driver gives back its data space
    // with that copy afterwards, and this must still succeed.
    const EngineThread driver([&, entryPoint] {
        DSHeader* header = nullptr;
        EXPECT_EQ(ReserveKQEPDS(entryPoint, &header, nullptr), kNoErr);
        EXPECT_EQ(CallKQEntryOnECTX(header, nullptr, 0), kNoErr);
        EXPECT_EQ(ReleaseKQEPDS(entryPoint, header), kNoErr);
        isOver = true;
    });
    RunUntil([=] { return Get(unit, 0) > 0; });
    DisposeKQEntryPoint(&entryPoint);
    // The close has returned while the driver is still inside its call, so it did not wait for the
    // program.
    EXPECT_FALSE(isOver);
    LetEnd(unit);
    RunUntil([&] { return isOver && !Find("/c/deaf.kq"); });
}

// The unit is closed while references run instances of it.
TEST_F(DeafPrograms, KeepOnlyWaitingWhoTakesThemApart)
{
    Place("deafclones.kq");
    const PathRef path("/c/deafclones.kq", PathRef::kStringUnix);
    std::array<Gexon*, 3> instances{};
    // Each reference gets an instance of its own, found through the data space that belongs to the
    // reference. All three run before the unit is closed, so the close has to wait for every one
    // of them.
    for (Gexon*& instance : instances) {
        uint32_t ref = 0;
        ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted | kKQRefClonesHere | kKQRefOwnChoiceOfDS}, &ref), kNoErr);
        instance = ResolveKQRef(ref)->targetDS->Header()->unit;
        ASSERT_EQ(ContextRunKQ(instance, 0, false, 0), kNoErr);
        RunUntil([=] { return HasBegun(instance); });
    }
    Play([&] {
        // The close keeps the main loop busy until the instances end, and OnMainLoop returns only
        // after that. It needs a thread of its own, so that this one can open another unit and
        // then let the instances end.
        std::thread closing([&] { OnMainLoop([] { LetGoOfClients(Find("/c/deafclones.kq")); }); });
        while (!IsResetInProgress())
            ThSleep(1);
        RawCaller other(PortForCallers());
        EXPECT_TRUE(other.Open("/c/sum.kq"));
        for (const Gexon* const instance : instances)
            LetEnd(instance);
        closing.join();
    });
    EXPECT_FALSE(IsResetInProgress());
    RemoveUnit(Find("/c/deafclones.kq"));
}

// The removal waits for an instance that another client runs. A call that began now would find no unit.
TEST_F(DeafPrograms, TakeNoCallsWhileTheyAreRemoved)
{
    Place("deafclones.kq");
    const PathRef path("/c/deafclones.kq", PathRef::kStringUnix);
    uint32_t calls = 0, runs = 0;
    // The first reference is for calls to the unit, the second runs an instance of its own. It is
    // this instance that holds up the removal, while the first reference is the one tried during
    // it.
    ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted | kKQRefReserve}, &calls), kNoErr);
    ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted | kKQRefClonesHere | kKQRefOwnChoiceOfDS}, &runs), kNoErr);
    Gexon* const instance = ResolveKQRef(runs)->targetDS->Header()->unit;
    ASSERT_EQ(ContextRunKQ(instance, 0, false, 0), kNoErr);
    RunUntil([=] { return HasBegun(instance); });
    Play([&] {
        std::thread removal([&] { OnMainLoop([] { RemoveUnit(Find("/c/deafclones.kq")); }); });
        while (!IsResetInProgress())
            ThSleep(1);
        (void)OpenOnMainThread([=] {
            ProxyCallerAsyncRef* call = nullptr;
            // The reference is already refused although the removal is still waiting, so no new
            // call can get hold of a unit that is about to go.
            EXPECT_EQ(KQRefStartProxyCall(calls, &call), kBadKQRefErr);
            return OpenedRef();
        });
        // This has to come before the join, since the removal ends only after the instance does.
        LetEnd(instance);
        removal.join();
    });
}

// A client has run an instance of its own, and is told that it has to wait.
TEST_F(DeafPrograms, KeepNobodyWaitingWhoGivesUpTheirReservation)
{
    Place("deafclones.kq");
    const PathRef path("/c/deafclones.kq", PathRef::kStringUnix);
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted | kKQRefClonesHere | kKQRefOwnChoiceOfDS}, &ref), kNoErr);
    const Gexon* const instance = ResolveKQRef(ref)->targetDS->Header()->unit;
    ASSERT_TRUE(instance->IsClone());
    ASSERT_EQ(ContextRunKQ(const_cast<Gexon*>(instance), 0, false, 0), kNoErr);
    RunUntil([=] { return HasBegun(instance); });
    // The refusal comes at once and leaves the reference valid: the same call succeeds below, when
    // the reset that it started is over.
    EXPECT_EQ(UnReserveKQ(ref, nullptr), kWrongStateErr);
    EXPECT_TRUE(HasBegun(instance));
    LetEnd(instance);
    RunUntil([] { return !IsResetInProgress(); });
    EXPECT_EQ(UnReserveKQ(ref, nullptr), kNoErr);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    RunUntil([] { return !Find("/c/deafclones.kq"); });
}

// The client had made an application for the program, which closes when the client disconnects.
TEST_F(DeafPrograms, KeepNobodyWaitingWhenTheirApplicationCloses)
{
    const JQContext* closed = nullptr;
    const Gexon* unit = nullptr;
    Play([&] {
        OnMainLoop([&] {
            constexpr int32_t kNewApplication = 2069;
            const PathRef path("/c/deaf.kq", PathRef::kStringUnix);
            const AutoDSHandle<LStrHandle> name(NewLStrFromStdString("His own"));
            uint32_t app = 0, ref = 0, flags = 0, selector = 1;
            LStrHandle title = name.Get();
            uint8_t stays = 0;
            JQObjParamRec parameters[5];
            // The method takes its parameters by address and in this order. The first one receives
            // the reference to the new application, which is used right below.
            void* const places[] = {&app, &title, &selector, &flags, &stays};
            for (size_t i = 0; i < std::size(places); i++)
                parameters[i].data = places[i];
            ASSERT_EQ(JQAppRefDoMethod(kLocalAppRef, {.method = kNewApplication, .count = 5, .parameters = parameters, .caller = kLocalCaller}), kNoErr);
            ASSERT_EQ(KQRefGetByPath(app, &path, {.options = kKQRefTrusted}, &ref), kNoErr);
            unit = TargetKQ(ref);
            closed = unit->GetContext();
            ASSERT_EQ(ContextRunKQ(TargetKQ(ref), 0, false, 0), kNoErr);
            RunUntil([&] { return HasBegun(unit); });
            // The single bar makes both releases run, and the result is kNoErr only if both
            // succeed. Afterwards just the running program holds the application open.
            EXPECT_EQ(KQRefRelease(ref) | JQAppRefRelease(app), kNoErr);
        });
        RawCaller other(PortForCallers());
        EXPECT_TRUE(other.Open("/c/sum.kq"));
        OnMainLoop([&] {
            // The application must outlast its program, otherwise LetEnd would write to a unit
            // that is gone.
            ASSERT_TRUE(JQContext::IsValidContext(closed));
            LetEnd(unit);
        });
    });
    RunUntil([&] { return !JQContext::IsValidContext(closed) && !gKQRefJar.Size(); });
}

// The main thread resets the program while the engine is stopping, and would wait for it without
// end. The guard must step in and call the function for the end of the process, which here lets
// the program end, so that the reset returns.
TEST_F(DeafPrograms, KeepTheEngineFromEndingForAWhileOnly)
{
    // The function given to SetProcessEnd captures nothing, so it reaches these as statics. They
    // are set anew below because statics outlive a run of the test.
    static const Gexon* deaf;
    static int32_t ends;
    Gexon* const unit = Load("deaf.kq");
    deaf = unit;
    ends = 0;
    ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
    RunUntil([] { return HasBegun(deaf); });
    SetProcessEnd([] {  // ends only the program, in place of the process
        ends++;
        LetEnd(deaf);
    });
    BeginGuardOfMainThread(200);
    MainLoop_Default::Inst()->Stop(0);
    (void)ContextResetKQ(deaf->m_execution.dataBlock, true);
    EndGuardOfMainThread();
    // The main loop is shared by the whole process, so the stop and the replaced function are
    // undone for the tests that follow.
    SetProcessEnd(nullptr);
    MainLoop_Default::Inst()->CancelStop();
    EXPECT_GE(ends, 1);
    EXPECT_FALSE(IsActive(deaf));
}

// A client gives back a program that it has run, replaces the program's file, and opens it again at once.
TEST_F(DeafPrograms, RunAsTheirNewFileSaysOnceTheyHaveEnded)
{
    const std::filesystem::path file = RootFolder() + "/c/deaf.kq";
    // The copy is written beside the file and then renamed over it, so the engine finds either the
    // old file or the new one, never half of one.
    const auto put = [&](const char* unit) {
        std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + unit, file.string() + ".new", std::filesystem::copy_options::overwrite_existing);
        std::filesystem::rename(file.string() + ".new", file);
    };
    // The number of terminals tells which file the loaded unit came from, as the path is the same
    // for both: sum.kq has 4.
    const auto terminals = [] { return TDRFunction(Find("/c/deaf.kq")->GetCPTM()).NumTerminals(); };
    Play([&] {
        RawCaller client(PortForCallers());
        for (int32_t i = 0; i < 20 && !HasFailure(); i++) {
            put("deaf.kq");
            const uint32_t former = client.Open("/c/deaf.kq");
            client.Run(former);
            Until([] { return HasBegun(Find("/c/deaf.kq")); });
            const Gexon* const deaf = Find("/c/deaf.kq");
            // The program is given back right after it was told to end, so the next open may come
            // before, during or after its end. Twenty tries give these orders a chance to occur.
            LetEnd(deaf);
            client.GiveBack(former);
            put("sum.kq");
            const uint32_t next = client.Open("/c/deaf.kq");
            OnMainLoop([&] { EXPECT_EQ(terminals(), 4u) << "it is still the former program, try " << i; });
            client.GiveBack(next);
            Until([] { return !Find("/c/deaf.kq"); });
        }
    });
}

// A client opens such a program again and again. The main thread would keep all other clients waiting.
TEST_F(DeafPrograms, KeepNobodyWaitingWhoOpensThemLater)
{
    Play([&] {
        const HeldClock clock;  // a wait would never end
        RawCaller client(PortForCallers());
        const uint32_t former = client.Open("/c/deaf.kq");
        client.Run(former);
        Until([] { return HasBegun(Find("/c/deaf.kq")); });
        client.GiveBack(former);
        Until([] { return IsResetInProgress() != 0; });
        // The time passes before the open, so a limit that counts from the start of the reset is
        // over by then. A wait that began with the open would see the clock stand still.
        AdvanceClock(2'000);
        EXPECT_TRUE(client.Open("/c/deaf.kq"));
        LetEnd(Find("/c/deaf.kq"));
    });
    RunUntil([] { return !gKQRefJar.Size() && !Find("/c/deaf.kq"); });
}

// A host that removes such a program gets an error after a while, and the next host can connect. A new deployment finds the old program.
TEST_F(DeafPrograms, KeepNoHostWhoRemovesThem)
{
    const std::string manifest = DownloadManifest({"deaf.kq"}, GetMyComputerJQContext());
    // Each way is tried twice: while the program runs, the answer must carry kWrongStateErr, and
    // after its end the error in whenItEnds. For the manifest that is kWrongSignatureErr, as the
    // old program is no longer what stops it.
    const struct { int32_t command, answer; MgErr whenItEnds; std::string data; } ways[] = {
        {kOpCleanUpTestSet, kOpCleanedUpTestSet, kNoErr, ""},
        {kOpCloseApp, kOpCloseAppAck, kNoErr, ""},
        {kOpCloseInstrument, kOpCloseInstrumentFailed, kNoErr, ""},
        {kOpDownloadManifest, kOpDownloadManifestAck, kWrongSignatureErr, manifest},
    };
    Play([&] {
        for (const auto& way : ways) {
            Gexon* deaf = nullptr;
            OnMainLoop([&] {
                deaf = Load("deaf.kq");
                EXPECT_EQ(ContextRunKQ(deaf, 0, 0, 0), kNoErr);
            });
            Until([&] { return HasBegun(deaf); });
            const auto remove = [&](TalkingHost& host) {
                constexpr uint32_t kHostChannel = 7;
                host.Tell(kOpAttach, Counted(Counted("deaf.kq")), kHostChannel);
                // The command has to go to the channel that the engine names in its answer to the
                // attach, so this answer is awaited first.
                const uint32_t channel = host.HearUntil(kOpAttachAck).targetChannel;
                host.Tell(way.command, way.data, kHostChannel, channel);
            };
            {
                TalkingHost host(PortForHosts());
                std::atomic<bool> isAnswered = false;
                // Moves the held-up reset past its limit without a real wait, and only while a
                // reset is in progress. It needs its own thread because HearUntil blocks this one,
                // and it must be joined before the flag goes out of scope.
                std::thread clock([&] {
                    for (; !isAnswered; std::this_thread::sleep_for(std::chrono::milliseconds(20)))
                        if (IsResetInProgress())
                            AdvanceClock(31'000);
                });
                remove(host);
                EXPECT_EQ(host.HearUntil(way.answer).error, kWrongStateErr) << way.command;
                isAnswered = true;
                clock.join();
            }
            // The first host has disconnected at the end of the block above, while the program
            // still runs; the next one must be let in all the same.
            TalkingHost next(PortForHosts());
            OnMainLoop([&] {
                EXPECT_TRUE(HasBegun(deaf));
                LetEnd(deaf);
            });
            remove(next);
            if (way.command != kOpCloseInstrument) {  // this command has no answer if it succeeds
                EXPECT_EQ(next.HearUntil(way.answer).error, way.whenItEnds) << way.command;
            }
            // The next way loads deaf.kq afresh, so the old unit has to be gone. For
            // kOpCloseInstrument this is also the only sign that the command succeeded.
            Until([] { return !GetMyComputerJQContext()->FirstKQ(); });
        }
    });
}
