// The main thread waits for a program in the middle of an event, and the program needs the main thread. Each of these cases once hung.
#include "app/clients/LibraryClient.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "components/IJQMain.h"
#include "core/memory/AutoDeletor.h"
#include "core/signals/Occurrence.h"
#include "engine/app/clients/HostThreads.h"
#include "engine/support/Pumps.h"
#include "engine/support/UnitArchive.h"
#include "exec/calls/ResetList.h"
#include "exec/outside/NestedCall.h"
#include "exec/systems/ESystem.h"
#include "host/TalkingHost.h"
#include "host/connection/RTProtocol.h"
#include "host/downloads/DownloadSession.h"
#include "loading/LoadProgress.h"
#include "server/cinterface/Calls.h"
#include "server/cinterface/Members.h"
#include "server/cinterface/References.h"
#include "server/running/RunKQMethod.h"
#include "support/TimeLimit.h"
#include "text/strings/StringUtils.h"
#include "units/KQDisposal.h"

namespace {

constexpr int32_t kToItsEnd = 1;

class WaitsInEvents : public OutsideCode {
protected:
    // The engine gets a port of its own: if another engine had the usual one, this one would try again each second, which would end some waits.
    explicit WaitsInEvents(const std::string& settings = "") : OutsideCode("RT_FPProtocol.Port=0\n" + settings) {}
    void TearDown() override
    {
        OutsideCode::TearDown();
        MainLoop_Default::Inst()->CancelStop();
    }

    // Blocks the main thread for a moment. Programs go on meanwhile, but get no answer from it.
    static void LookAway() { ThSleep(100); }

    static void Start(Gexon* unit) { ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr); }
    static void Stop(const Gexon* unit)
    {
        (void)ContextResetKQ(unit->m_execution.dataBlock, kToItsEnd);
        EXPECT_FALSE(IsActive(unit));
    }

    struct Called {
        uint32_t ref = 0;
        KQParam* params = nullptr;
        ~Called() { EXPECT_EQ(CloseKQRef(&ref), kNoErr); }
    };
    void Open(const char* path, Called* called)
    {
        TypeDesc pane = nullptr;
        char text[256] = "";
        ASSERT_EQ(OpenKQRefTypeDesc(0, path, nullptr, kKQRefPlain, &called->ref, &called->params, &pane, text), kNoErr) << text;
    }

    // Closes a program in an event, which waits for the program's end. Meanwhile the other unit is loaded, and kept in memory.
    static Gexon* LoadWhileItIsClosed(Gexon* program, const char* path)
    {
        static Gexon* loaded;
        loaded = nullptr;
        const PostedProc load = [](void* path, void*, void*, void*) {
            MgErr err = kNoErr;
            loaded = LoadUnitAt(static_cast<const char*>(path), GetMyComputerJQContext(), &err);
            loaded->SetPurgeability(false);
        };
        program->m_prefExecSystem = kUISystem;
        Start(program);
        InAnEvent([=] {
            ASSERT_EQ(Component<IJQMain>::Get().WPostUserProc({.proc = load, .args = {const_cast<char*>(path)}}), kNoErr);
            (void)program->MarkAndPurge(0, 1);
            EXPECT_TRUE(loaded);
        });
        return loaded;
    }

    // Programs that run on the main thread: one that computes itself, and one whose subroutine computes.
    std::vector<Gexon*> OwnPrograms()
    {
        Place("kneads.kq");
        Place("salts.kq");
        const std::vector programs{Load("endless.kq"), Load("bakes.kq")};
        constexpr int32_t kTurns = 0, kMany = 2000;
        Set(programs.back(), kTurns, kMany);
        for (Gexon* const program : programs)
            program->m_prefExecSystem = kUISystem;
        return programs;
    }

    // A program that calls a function of an outside library.
    enum { kLibrary, kFunction, kNumber, kResult, kError, kQuotient };
    Gexon* Caller(const char* library, const char* function, const void* number, const std::string& name = "", const char* unit = "outside.kq")
    {
        Gexon* const program = Load(unit, name);
        const AutoDSHandle<LStrHandle> path(NewLStrFromStdString(library)), text(NewLStrFromStdString(function));
        Set(program, kLibrary, path.Get());
        Set(program, kFunction, text.Get());
        Set(program, kNumber, number);
        return program;
    }

    const TimeLimit m_limit;
};

}  // namespace

// The program asks for a unit that only the main thread can open. But first the main thread calls a unit that waits for the program. Another
// program keeps the main thread's own execution system busy.
TEST_F(WaitsInEvents, ForAUnitThatWaitsForAnotherProgram)
{
    enum { kFile, kRounds, kCount, kError };
    Place("patient.kq");
    Place("tally.kq");
    Gexon *const program = Load("byref.kq"), *const busy = Load("endless.kq");
    busy->m_prefExecSystem = kUISystem;
    const AutoDSHandle<LStrHandle> file(NewLStrFromStdString("/c/tally.kq"));
    Set(program, kFile, file.Get());
    Set(program, kRounds, 3);
    std::atomic<int32_t> hasCounted = 0;
    for (const JQCallFlags flags : {kCallPlain, kCallIsNested}) {
        Called patient;
        Open("/c/patient.kq", &patient);
        hasCounted = 0;
        Set(program, kCount, 0);
        const EngineThread watcher([&] {
            while (Get(program, kCount) != 3 && !Get(program, kError))
                ThSleep(1);
            hasCounted = 1;
        });
        *static_cast<void**>(patient.params[0].value) = &hasCounted;
        patient.params[0].size = 0;
        InAnEvent([&] {
            Start(busy);
            Start(program);
            LookAway();
            char text[256] = "";
            EXPECT_EQ(JQCallEx(patient.ref, JQCallFlags(flags), nullptr, text), kNoErr) << text;
            Stop(busy);
        });
        EXPECT_EQ(Get(program, kError), 0);
        RunUntil([=] { return !IsActive(program); });
    }
    RemoveUnit(busy);
    RemoveUnit(program);
}

// The event is handled at the very moment when the main thread runs the program.
TEST_F(WaitsInEvents, ForTheProgramThatItInterrupts)
{
    for (Gexon* const program : OwnPrograms()) {
        OccurWait timer{};
        ASSERT_EQ(OccurWaitCreate(&timer, [](void* program) { Stop(static_cast<Gexon*>(program)); }, program), kNoErr);
        for (int32_t round = 0; round < 20; round++) {
            Start(program);
            ASSERT_EQ(OccurWaitStart(&timer, 1 + round % 3), kNoErr);
            RunUntil([=] { return !IsActive(program); });
        }
        OccurWaitDispose(&timer);
        RemoveUnit(program);
    }
}

// A unit with the same callee as the program that is being closed may be loaded before that program has ended.
TEST_F(WaitsInEvents, ForAProgramWhoseCalleeIsWantedMeanwhile)
{
    Place("doubles.kq");
    Place("draws.kq");
    Gexon* const program = Load("patrols.kq");
    Gexon* const other = LoadWhileItIsClosed(program, "/c/draws.kq");
    EXPECT_EQ(RunningEngine::Find("/c/patrols.kq"), nullptr);
    EXPECT_TRUE(RunningEngine::Find("/c/doubles.kq"));
    RunToEnd(other);
    other->SetPurgeability(true);
    RemoveUnit(other);
}

// The same for a method, whose callers name only its class and not the unit itself.
TEST_F(WaitsInEvents, ForAProgramWhoseMethodIsWantedMeanwhile)
{
    enum { kPump, kStays, kFlow };
    WritePumps(RootFolder() + "/c");
    std::filesystem::copy_file(std::string(UNIT_FILES) + "/plant.kq", RootFolder() + "/c/plant2.kq");
    Gexon* const program = Load("plant.kq");
    Set(program, kStays, true);
    Gexon* const other = LoadWhileItIsClosed(program, "/c/plant2.kq");
    EXPECT_EQ(RunningEngine::Find("/c/plant.kq"), nullptr);
    AutoRelease<OMUDClass> pump;
    ASSERT_EQ(AddOrGetClass(QualifiedName("Pump.jqclass"), GetMyComputerJQContext(), pump.Slot(), kFindLoadedClass), kNoErr);
    Set(other, kPump, pump->DefaultDefault());
    RunToEnd(other);
    EXPECT_EQ(Get(other, kFlow), 84) << Lines();
    other->SetPurgeability(true);
    RemoveUnit(other);
}

// The main thread runs such programs itself, also inside of a unit that outside code has called. That call may end before the program.
TEST_F(WaitsInEvents, ForAProgramOfItsOwn)
{
    Place("patient.kq");
    for (Gexon* const program : OwnPrograms()) {
        for (const bool callEndsFirst : {false, true}) {
            Called patient;
            Open("/c/patient.kq", &patient);
            std::atomic<int32_t> isStopped = callEndsFirst;
            *static_cast<void**>(patient.params[0].value) = &isStopped;
            patient.params[0].size = 0;
            const PostedProc stop = [](void* program, void* isStopped, void*, void*) {
                Stop(static_cast<Gexon*>(program));
                *static_cast<std::atomic<int32_t>*>(isStopped) = 1;
            };
            Start(program);
            InAnEvent([&] {
                ASSERT_EQ(Component<IJQMain>::Get().WPostUserProc({.proc = stop, .args = {program, &isStopped}}), kNoErr);
                EXPECT_EQ(JQCallEx(patient.ref, kCallPlain, nullptr, nullptr), kNoErr);
            });
            RunUntil([&] { return !IsActive(program); });
        }
        RemoveUnit(program);
    }
}

// Some events are held back during a load. A unit that is called during the load may load others, and needs these events.
TEST_F(WaitsInEvents, ForWhatIsHeldBackDuringALoadAround)
{
    static int32_t done;
    done = 0;
    const PostedCall call{.proc = [](void*, void*, void*, void*) { done++; }, .loopKind = 9};
    const PathRef path("/c/any.kq", PathRef::kStringUnix);
    LoadState load(LinkIdentity::LinkIdentityFromPath(&path, GetMyComputerJQContext()), LoadStateFlags::kNoDialog);
    const RegisterLoadInProgress progress(&load);
    ASSERT_EQ(Component<IJQMain>::Get().WPostUserProc(call), kNoErr);
    RunIdleStep(true);
    EXPECT_EQ(done, 0);
    const NestedCall called;
    RunIdleStep(true);
    EXPECT_EQ(done, 1);
}

// Each recursive call needs another instance, which only the main thread can make.
TEST_F(WaitsInEvents, ForAUnitThatCallsItself)
{
    constexpr int32_t kNumber = 0, kProduct = 1;
    for (int32_t number = 5; number <= 12; number++) {
        Gexon* const unit = Load("factorial.kq");
        Set(unit, kNumber, number);
        InAnEvent([&] {
            uint32_t ref = 0;
            uint8_t waits = 1, releases = 0;
            char text[256] = "";
            void* const parameters[] = {nullptr, &waits, &releases};
            ASSERT_EQ(OpenKQRefByName(0, "factorial.kq", nullptr, kKQRefPlain, &ref, nullptr, nullptr, text), kNoErr) << text;
            EXPECT_EQ(KQInvokeMeth(ref, kRunMethod, 3, parameters, text), kNoErr) << text;
            EXPECT_GT(Get(unit, kProduct), 0);
            EXPECT_EQ(CloseKQRef(&ref), kNoErr);
        });
    }
}

TEST_F(WaitsInEvents, ForTheEndOfAUnitThatWaitsForAnInstance)
{
    for (int32_t round = 0; round < 5; round++) {
        Gexon* const unit = Load("factorial.kq");
        Set(unit, 0, 50);
        Start(unit);
        LookAway();
        InAnEvent([=] { round % 2 ? RemoveUnit(unit) : Stop(unit); });
        if (round % 2 == 0)
            RemoveUnit(unit);
    }
}

namespace {

class AnxiousWaits : public WaitsInEvents {
protected:
    AnxiousWaits() : WaitsInEvents("AnxiousMemoryDeallocation=True\n") {}
    void SetUp() override
    {
        WaitsInEvents::SetUp();
        Place("doubles.kq");
        m_unit = Load("draws.kq");
    }
    void TearDown() override
    {
        RemoveUnit(m_unit);
        WaitsInEvents::TearDown();
    }
    Gexon* m_unit = nullptr;
};

}  // namespace

// The unit ends only after the main thread has released the memory of its callee.
TEST_F(AnxiousWaits, ForTheEndOfAUnitWhoseCalleeGivesItsMemoryBack)
{
    Set(m_unit, 0, 5);
    for (int32_t round = 0; round < 5; round++) {
        Start(m_unit);
        LookAway();
        InAnEvent([&] { Stop(m_unit); });
    }
}

TEST_F(AnxiousWaits, ForCodeThatRunsBeforeTheUnit)
{
    m_unit->m_execution.dataBlock->Header()->invariantCode = 1;
    InAnEvent([&] { Start(m_unit); });
    RunUntil([&] { return !IsActive(m_unit); });
}

TEST_F(AnxiousWaits, ForSuchCodeOfAProgramOfItsOwn)
{
    Place("patient.kq");
    m_unit->m_prefExecSystem = kUISystem;
    m_unit->m_execution.dataBlock->Header()->invariantCode = 1;
    Called patient;
    Open("/c/patient.kq", &patient);
    std::atomic<int32_t> hasStarted = 0;
    *static_cast<void**>(patient.params[0].value) = &hasStarted;
    patient.params[0].size = 0;
    const PostedProc start = [](void* unit, void* hasStarted, void*, void*) {
        Start(static_cast<Gexon*>(unit));
        *static_cast<std::atomic<int32_t>*>(hasStarted) = 1;
    };
    InAnEvent([&] {
        ASSERT_EQ(Component<IJQMain>::Get().WPostUserProc({.proc = start, .args = {m_unit, &hasStarted}}), kNoErr);
        EXPECT_EQ(JQCallEx(patient.ref, kCallPlain, nullptr, nullptr), kNoErr);
    });
    RunUntil([&] { return !IsActive(m_unit); });
}

// The code takes long. Meanwhile a library that another program calls asks for the outermost loop, and must not be refused.
TEST_F(WaitsInEvents, ForSuchCodeThatTakesLong)
{
    std::filesystem::copy_file(TEST_MODULES "/outsider.out", RootFolder() + "/c/outsider.out");
    Gexon* const asks = Caller("/c/outsider.out", "AskRootLoop", reinterpret_cast<void*>(3));
    Gexon* const patient = Load("patient.kq");
    std::atomic<int32_t> hasAsked = 1;
    Set(patient, 0, &hasAsked);
    RunToEnd(patient);  // the code that runs before the unit uses the values of the last run
    hasAsked = 0;
    patient->m_execution.dataBlock->Header()->invariantCode = 1;
    const EngineThread watcher([&] {
        while (!Get<double>(asks, kQuotient))
            ThSleep(1);
        hasAsked = 1;
    });
    InAnEvent([=] {
        Start(asks);
        Start(patient);
    });
    EXPECT_EQ(Get(asks, kResult), 0) << "this many calls were refused";
    RunUntil([=] { return !IsActive(asks) && !IsActive(patient); });
    RemoveUnit(patient);
    RemoveUnit(asks);
}

// The turns of that program on the main thread last until an event waits, or until it has had its time.
TEST_F(WaitsInEvents, ForSuchCodeBesideAProgramOfItsOwn)
{
    Gexon* const endless = Load("endless.kq");
    Gexon* const unit = Load("sum.kq");
    endless->m_prefExecSystem = kUISystem;
    unit->m_execution.dataBlock->Header()->invariantCode = 1;
    Start(endless);
    Start(unit);
    Stop(endless);
    RunUntil([=] { return !IsActive(unit); });
    RemoveUnit(unit);
    RemoveUnit(endless);
}

// -- Libraries that were built from units

namespace {

class LibraryInEvents : public WaitsInEvents {
protected:
    LibraryInEvents() : WaitsInEvents("CheckSignaturesOnDownload=True\n") {}
    void SetUp() override
    {
        WaitsInEvents::SetUp();
        PutUnitArchive("toolbox.brx", {"sum.kq", "endless.kq"});
        LoadModule("toolbox.out");
        gJQReady = 2;
    }
    void TearDown() override
    {
        WaitsInEvents::TearDown();
        gJQReady = -1;
    }
    void OpenLibrary()
    {
        ASSERT_EQ(Find<MgErr()>("OpenToolbox")(), kNoErr);
        AsHost([&] { EXPECT_EQ(Find<MgErr(char*, int32_t)>("WaitForToolbox")(nullptr, 0), kNoErr); });
    }
    Gexon* Program(const std::string& name, const char* function, const void* number, const char* unit = "outside.kq")
    {
        return Caller("/c/toolbox.out", function, number, name, unit);
    }
};

}  // namespace

TEST_F(LibraryInEvents, IsCalledThere)
{
    OpenLibrary();
    const auto add = Find<MgErr(int32_t, const int32_t*, int32_t*)>("Add");
    InAnEvent([=] {
        for (int32_t left = 0, right = 1, total = 0; left < 20; left++) {
            EXPECT_EQ(add(left, &right, &total), kNoErr);
            EXPECT_EQ(total, left + right);
        }
    });
}

// A caller may have made the fourth call, which needs another instance. There are more calls than threads, and each is stopped separately.
TEST_F(LibraryInEvents, HasCallersThatAreStopped)
{
    OpenLibrary();
    volatile int32_t isRunning[6] = {};
    std::vector<Gexon*> programs;
    for (volatile int32_t& each : isRunning)
        programs.push_back(Program("outside" + std::to_string(programs.size()) + ".kq", "RunEndlessly", const_cast<int32_t*>(&each)));
    for (Gexon* const program : programs)
        Start(program);
    LookAway();
    for (Gexon* const program : programs) {
        InAnEvent([=] { Stop(program); });
        RemoveUnit(program);
    }
}

// On the main thread the calls are nested on one stack, so the first one can end only after the second.
TEST_F(LibraryInEvents, HasCallersOfTheMainThreadThatAreStopped)
{
    OpenLibrary();
    static volatile int32_t isRunning[2];
    static Gexon* programs[2];
    for (const int32_t first : {0, 1}) {
        for (int32_t i = 0; i < 2; i++) {
            isRunning[i] = 0;
            programs[i] = Program("outside" + std::to_string(i) + ".kq", "RunEndlessly", const_cast<int32_t*>(&isRunning[i]));
            programs[i]->m_prefExecSystem = kUISystem;
            Start(programs[i]);
        }
        const PostedProc stop = [](void* program, void*, void*, void*) { EXPECT_EQ(ContextResetKQ(static_cast<Gexon*>(program)->m_execution.dataBlock, 0), kNoErr); };
        const PostedHoldProc areNotInside = [](void*, void*, void*, void*) -> int32_t { return !isRunning[0] || !isRunning[1]; };
        for (const int32_t i : {first, 1 - first})
            ASSERT_EQ(Component<IJQMain>::Get().WPostUserProc({.proc = stop, .args = {programs[i]}, .hold = areNotInside}), kNoErr);
        RunUntil([] { return !IsActive(programs[0]) && !IsActive(programs[1]); });
        std::ranges::for_each(programs, RemoveUnit);
    }
}

TEST_F(LibraryInEvents, IsntReadyYetWhenItsCallerIsStopped)
{
    volatile int32_t isRunning = 0;
    Gexon* const program = Program("outside.kq", "RunEndlessly", const_cast<int32_t*>(&isRunning));
    InAnEvent([=, this] {
        ASSERT_EQ(Find<MgErr()>("OpenToolbox")(), kNoErr);
        Start(program);
        LookAway();
        Stop(program);
    });
    EXPECT_FALSE(isRunning);
    RemoveUnit(program);
}

// The library's unit must end first, and on the main thread also the event that waits for the program. A subroutine in between has no mark.
TEST_F(LibraryInEvents, EndsWithTheProgramThatAnEventInItStops)
{
    OpenLibrary();
    Place("shells.kq");
    static volatile int32_t isRunning;
    static Gexon* program;
    for (const char* const unit : {"outside.kq", "cracks.kq"}) {
        program = Program(unit, "RunEndlessly", const_cast<int32_t*>(&isRunning), unit);
        for (const int32_t system : {-1, kUISystem}) {
            isRunning = 0;
            program->m_prefExecSystem = system;
            Start(program);
            const PostedProc stop = [](void*, void*, void*, void*) { EXPECT_EQ(ContextResetKQ(program->m_execution.dataBlock, kToItsEnd), kNoErr); };
            const PostedHoldProc isNotInside = [](void*, void*, void*, void*) -> int32_t { return !isRunning; };
            ASSERT_EQ(Component<IJQMain>::Get().WPostUserProc({.proc = stop, .hold = isNotInside}), kNoErr);
            RunUntil([] { return !IsActive(program); });
            EXPECT_TRUE(isRunning);
        }
        RemoveUnit(program);
    }
}

// The program is on the main thread's stack, so it must not be disposed of there.
TEST_F(LibraryInEvents, EndsWithTheProgramThatAHostRemoves)
{
    OpenLibrary();
    static volatile int32_t isRunning;
    enum Way { kCleansUp, kCloses, kClosesApplication, kSendsAnother };
    for (const Way way : {kCleansUp, kCloses, kClosesApplication, kSendsAnother}) {
        isRunning = 0;
        Gexon* const program = Program("", "RunEndlessly", const_cast<int32_t*>(&isRunning));
        program->m_prefExecSystem = kUISystem;
        std::atomic<bool> isOver = false;
        const EngineThread person([&] {
            constexpr uint32_t kChannel = 7;
            TalkingHost host(PortForHosts());
            while (!isRunning)
                ThSleep(1);
            if (way == kCleansUp) {
                host.Tell(kOpCleanUpTestSet, "");
                (void)host.HearUntil(kOpCleanedUpTestSet);
            } else if (way == kSendsAnother) {
                host.Tell(kOpDownloadManifest, DownloadManifest({"outside.kq"}, GetMyComputerJQContext()));
                EXPECT_EQ(host.HearUntil(kOpDownloadManifestAck).error, kWrongSignatureErr);
            } else {
                host.Tell(kOpAttach, Counted(Counted("outside.kq")), kChannel);
                host.Tell(way == kCloses ? kOpCloseInstrument : kOpCloseApp, "", kChannel, host.HearUntil(kOpAttachAck).targetChannel);
                if (way == kClosesApplication)
                    (void)host.HearUntil(kOpCloseAppAck);
            }
            isOver = true;
        });
        Start(program);
        RunUntil([&] { return isOver && !RunningEngine::Find("/c/outside.kq"); });
        RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });  // otherwise the next host is refused
    }
}

// A program may be held, like the one that the engine was started for. It goes on when a host closes it. Closings in the queue don't hold it.
TEST_F(LibraryInEvents, GoesOnWithAProgramThatSomebodyHolds)
{
    OpenLibrary();
    static volatile int32_t isRunning;
    static Gexon* program;
    for (const int32_t system : {-1, kUISystem}) {
        isRunning = 0;
        program = Program("", "RunEndlessly", const_cast<int32_t*>(&isRunning));
        program->m_prefExecSystem = system;
        program->SetPurgeability(false);
        Start(program);
        const PostedProc close = [](void*, void*, void*, void*) {
            program->Close(kMarksAndPurges);
            EXPECT_FALSE(program->MarkAndPurge(0, 1));
            EXPECT_FALSE(IsResetInProgress());
            program->SetPurgeability(true);
            if (program->m_prefExecSystem == kUISystem)
                EXPECT_FALSE(program->MarkAndPurge(0, 1));
            else
                EXPECT_EQ(ContextResetKQ(program->m_execution.dataBlock, 0), kNoErr);
        };
        const PostedHoldProc isNotInside = [](void*, void*, void*, void*) -> int32_t { return !isRunning; };
        ASSERT_EQ(Component<IJQMain>::Get().WPostUserProc({.proc = close, .hold = isNotInside}), kNoErr);
        RunUntil([] { return !RunningEngine::Find("/c/outside.kq"); });
    }
}

TEST_F(LibraryInEvents, IsWaitedForThere)
{
    InAnEvent([this] {
        ASSERT_EQ(Find<MgErr()>("OpenToolbox")(), kNoErr);
        EXPECT_EQ(Find<MgErr(char*, int32_t)>("WaitForToolbox")(nullptr, 0), kNoErr);
    });
}

// A program on the main thread waits for the library, and an event stops another program.
TEST_F(LibraryInEvents, IsWaitedForByAProgramOfTheMainThread)
{
    static Gexon *waits, *stopped;
    waits = Program("outside.kq", "WaitForToolbox", nullptr);
    stopped = Load("endless.kq");
    gJQReady = 1;  // the library has to wait
    ASSERT_EQ(Find<MgErr()>("OpenToolbox")(), kNoErr);
    const PostedProc stop = [](void*, void*, void*, void*) {
        Stop(stopped);
        gJQReady = 2;
    };
    const PostedHoldProc isNotInside = [](void*, void*, void*, void*) -> int32_t {
        const QElement* const clump = GetCurrentQElement();
        return !clump || clump->dataSpace->unit != waits;
    };
    ASSERT_EQ(Component<IJQMain>::Get().WPostUserProc({.proc = stop, .hold = isNotInside}), kNoErr);
    for (Gexon* const program : {stopped, waits}) {
        program->m_prefExecSystem = kUISystem;
        Start(program);
    }
    RunUntil([] { return !IsActive(waits) && !IsActive(stopped); });
    RemoveUnit(waits);
    RemoveUnit(stopped);
}

// -- The engine's end

// A driver's function on the main thread has called the unit.
TEST_F(WaitsInEvents, ForAUnitThatDoesNotEndBeforeTheEngine)
{
    Place("endless.kq");
    Called endless;
    Open("/c/endless.kq", &endless);
    endless.params[0].size = 0;
    std::atomic<bool> isCalled = false;
    const EngineThread interrupts([&] {
        isCalled.wait(false);
        ThSleep(50);
        WQuit();
    });
    InAnEvent([&] {
        isCalled = true;
        isCalled.notify_one();
        EXPECT_EQ(JQCallEx(endless.ref, kCallPlain, nullptr, nullptr), kStoppedErr);
    });
}
