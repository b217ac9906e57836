// Programs open, call and close units by reference, in the whole engine. The test's thread is the main loop.
#include "components/IJQMain.h"
#include "components/PostWork.h"
#include "context/ContextApi.h"
#include "context/ContextConfig.h"
#include "core/memory/AutoDeletor.h"
#include "engine/support/GuestContext.h"
#include "engine/support/RunningEngine.h"
#include "exec/calls/ResetList.h"
#include "exec/outside/KQEntryPoint.h"
#include "exec/systems/EContext.h"
#include "exec/systems/ESystem.h"
#include "objects/IsARefnum.h"
#include "server/AppServerExec.h"
#include "server/calls/CallKQ.h"
#include "server/cinterface/Calls.h"
#include "server/cinterface/References.h"
#include "server/members/Members.h"
#include "server/methods/OpenKQFromBuffer.h"
#include "server/objects/JQObjRef.h"
#include "server/posted/PostedRefs.h"
#include "server/properties/KQPropertyTable.h"
#include "server/refs/KQRef.h"
#include "server/running/RunKQMethod.h"
#include "server/ThisApp.h"
#include "support/EngineThread.h"
#include "support/FailingMemory.h"
#include "support/Texts.h"
#include "support/TimeLimit.h"
#include "support/UnitTables.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include "units/testset/TestSet.h"
#include <algorithm>
#include <atomic>
#include <barrier>
#include <cstring>
#include <deque>
#include <fstream>
#include <optional>
#include <thread>

namespace {

class ReferencesRun : public RunningEngine {
protected:
    // Opens a unit of another application. Only that application's own refnum holds the application.
    void OpenElsewhere(KQRefOptions options)
    {
        Place("sum.kq");
        m_context = OpenGuestContext();
        ASSERT_TRUE(m_context);
        m_app = m_context->GetThisApp()->CreateJQAppReference();
        const PathRef path("/c/sum.kq", PathRef::kStringUnix);
        ASSERT_EQ(KQRefGetByPath(m_app, &path, {.options = options}, &m_ref), kNoErr);
    }

    JQContext* m_context = nullptr;
    uint32_t m_app = 0, m_ref = 0;
};

// Makes the calling thread look as if it ran a clump of that unit.
class AsProgram {
public:
    explicit AsProgram(const Gexon* unit)
    {
        m_clump.dataSpace = unit->m_execution.dataBlock->Header();
        m_runner.running = &m_clump;
        ThThreadSetUserData(ThThreadGetCurrent(), &m_runner, kEContextTag);
    }
    ~AsProgram() { ThThreadSetUserData(ThThreadGetCurrent(), nullptr, 0); }
    AsProgram(const AsProgram&) = delete;

private:
    QElement m_clump{};
    EContext m_runner;
};

enum ByRefTerminal : int32_t { kFile, kRounds, kCount, kError };

TEST_F(ReferencesRun, ProgramsOpenCallAndCloseUnits)
{
    Place("tally.kq");
    Gexon* const unit = Load("byref.kq");
    LStrHandle file = nullptr;
    ASSERT_EQ(LStrFromPtr(&file, 11, "/c/tally.kq"), kNoErr);
    for (int32_t run = 0; run < 3; run++) {
        Set(unit, kFile, file);
        Set(unit, kRounds, int32_t(4));
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kError), 0) << testing::PrintToString(m_lines.Take());
        EXPECT_EQ(Get(unit, kCount), 4) << "each reference must have its own instance";
        RunUntil([] { return !Find("/c/tally.kq"); });
        EXPECT_EQ(gKQRefJar.Size(), 0);
    }
    EXPECT_EQ(Lines().find("why are we using"), std::string::npos) << "the unit's file wasn't opened in the way that loading expects";
    DSDisposeHandle(file);
    RemoveUnit(unit);
}

// They would wait for ever.
TEST_F(ReferencesRun, ProgramsDontCallUnitsWithoutCode)
{
    const TimeLimit limit;
    Gexon* const unit = Load("byref.kq");
    const AutoDSHandle<LStrHandle> file(NewLStrFromStdString("/c/tally.kq"));
    for (const WithoutCode how : {WithoutCode::kStatechart, WithoutCode::kToBeCompiled}) {
        Place("tally.kq");
        TakeCodeOut("/c/tally.kq", how);
        Set(unit, kFile, file.Get());
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kError), kKQBadErr) << Lines();
        RunUntil([] { return !Find("/c/tally.kq"); });
    }
    RemoveUnit(unit);
}

TEST_F(ReferencesRun, ProgramsPickUnitsByTheirTerminals)
{
    enum { kFile, kRounds, kTotal, kError };
    for (const char* const file : {"sum.kq", "tally.kq"})
        Place(file);
    Gexon* const unit = Load("picks.kq");
    const struct { const char* file; int32_t total, error; } cases[] = {
        {"/c/sum.kq", 15, kNoErr}, {"/c/tally.kq", 0, kWrongPaneErr}, {"/c/none.kq", 0, kNotFoundErr}, {"/c/sum.kq", 15, kNoErr}};
    for (const auto& c : cases) {
        const AutoDSHandle<LStrHandle> file(NewLStrFromStdString(c.file));
        Set(unit, kFile, file.Get());
        Set(unit, kRounds, 3);
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kError), c.error) << Lines();
        EXPECT_EQ(Get(unit, kTotal), c.total);
        RunUntil([] { return gKQRefJar.Size() == 0; });
    }
    RemoveUnit(unit);
}

// After some thousand references their numbers come back. The next unit mostly has the memory of the former one, too.
TEST_F(ReferencesRun, ANumberThatComesBackMeansAnotherUnit)
{
    enum { kFile, kRounds, kTotal, kError, kMachine, kPort, kAlone, kNumber };
    for (const char* const file : {"sum.kq", "mounts.kq"})
        Place(file);
    Gexon* const unit = Load("picks.kq");
    Set(unit, kRounds, 3);
    Set(unit, kAlone, uint8_t(1));
    const auto run = [&](const char* path) {
        const AutoDSHandle<LStrHandle> file(NewLStrFromStdString(path));
        Set(unit, kFile, file.Get());
        RunToEnd(unit);
        RunUntil([] { return gKQRefJar.Size() == 0; });
        EXPECT_EQ(Get(unit, kTotal), 6) << path << ": each call must use the unit's own value, 2";
        return uint32_t(Get(unit, kNumber));
    };
    const uint32_t number = run("/c/sum.kq");
    const auto useNumber = [] {
        const uint32_t next = gKQRefJar.NewCookie(nullptr);
        (void)gKQRefJar.DisposeCookie(next);
        return next;
    };
    int32_t others = 0;
    for (; useNumber() != number; others++) {
    }
    while (others--)
        (void)useNumber();
    EXPECT_EQ(run("/c/mounts.kq"), number);
    RemoveUnit(unit);
}

// A unit would wait for itself, also if it has called the other one before, which wasn't its caller then.
TEST_F(ReferencesRun, ProgramsDontCallTheirCallers)
{
    enum { kTo, kBack, kTimes, kFailed };
    const TimeLimit limit;
    Gexon* const program = Load("volleys.kq");
    uint32_t refs[2] = {};
    for (uint32_t& ref : refs)
        ASSERT_EQ(KQRefGetByPtr(Load("volleys.kq", &ref == refs ? "one.kq" : "other.kq"), &ref, kKQRefTrusted | kKQRefReserve | kKQRefClonesHere, nullptr, nullptr), kNoErr);
    const struct { int32_t first, times, error; } cases[] = {{0, 2, kNoErr}, {1, 3, kRecursionErr}, {0, 2, kNoErr}, {0, 3, kRecursionErr}};
    for (const auto& c : cases) {
        Set(program, kTo, refs[c.first]);
        Set(program, kBack, refs[!c.first]);
        Set(program, kTimes, c.times);
        RunToEnd(program);
        EXPECT_EQ(Get(program, kFailed), c.error);
    }
    for (const uint32_t ref : refs)
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
    RemoveUnit(program);
}

// The engine's record for such a call has 32 terminals.
TEST_F(ReferencesRun, ProgramsDontCallUnitsWithTooManyTerminals)
{
    enum { kTo, kBack, kTimes, kFailed };
    Gexon* const program = Load("volleys.kq");
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPtr(Load("wide.kq"), &ref, kKQRefTrusted | kKQRefReserve | kKQRefClonesHere, nullptr, nullptr), kNoErr);
    Set(program, kTo, ref);
    Set(program, kTimes, 1);
    for (int32_t run = 0; run < 2; run++) {
        RunToEnd(program);
        EXPECT_EQ(Get(program, kFailed), kArgErr);
    }
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    RemoveUnit(program);
}

// A unit that asks before it closes may only be purged, which waits until the unit isn't needed any more.
TEST_F(ReferencesRun, TheLastReferenceToARunningUnitSaysHowItCloses)
{
    const PathRef path("/c/endless.kq", PathRef::kStringUnix);
    Place("endless.kq");
    for (const KQRefOptions options : {kKQRefPromptAtClose, kKQRefPlain}) {
        uint32_t ref = 0;
        ASSERT_EQ(KQRefGetByPath(GetMyComputerJQContext()->GetImportedHandle(), &path, {.options = options}, &ref), kNoErr);
        Gexon* const unit = Find("/c/endless.kq");
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
        EXPECT_EQ(bool(unit->m_flags6 & kKQPurgeRequested), options != 0);
        EXPECT_EQ(ContextDoResetKQ(unit), kNoErr);
        RunUntil([] { return !Find("/c/endless.kq") || !IsActive(Find("/c/endless.kq")); });
        if (Gexon* const left = Find("/c/endless.kq"))
            RemoveUnit(left);
    }
}

enum RunByRefTerminal : int32_t { kRunFile, kRunError, kRunEnded };

TEST_F(ReferencesRun, ProgramsRunUnitsAndWaitForThem)
{
    Place("relay.kq");
    Gexon* const unit = Load("runbyref.kq");
    LStrHandle file = nullptr;
    ASSERT_EQ(LStrFromPtr(&file, 11, "/c/relay.kq"), kNoErr);
    Set(unit, kRunFile, file);
    for (int32_t run = 0; run < 2; run++) {
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kRunError), 0) << testing::PrintToString(m_lines.Take());
        EXPECT_EQ(Get(unit, kRunEnded), 1);
        RunUntil([] { return !Find("/c/relay.kq"); });
    }
    DSDisposeHandle(file);
    RemoveUnit(unit);
}

TEST_F(ReferencesRun, TheEngineCallsUnitsByPath)
{
    Place("sum.kq");
    const PathRef path("/c/sum.kq", PathRef::kStringUnix);
    const uint32_t app = GetMyComputerJQContext()->GetImportedHandle();
    int32_t left = 40, total = 0;
    int16_t narrow = 0;
    KQCallParams params{{.isOutput = false, .name = "left", .type = GetiL(), .data = &left},
                        {.isOutput = true, .name = "total", .type = GetiL(), .data = &total}};
    ASSERT_EQ(CallInstrumentInApp(app, &path, params), kNoErr) << testing::PrintToString(m_lines.Take());
    EXPECT_EQ(total, 42) << "an input that isn't passed must have the unit's own value";
    RunUntil([] { return !Find("/c/sum.kq"); });

    left = -1000;
    params[1] = {.isOutput = true, .name = "", .index = 2, .type = GetiW(), .data = &narrow};
    EXPECT_EQ(CallInstrumentInApp(app, &path, params), kNoErr);
    EXPECT_EQ(narrow, -998);
    params[0].name = "total";
    EXPECT_EQ(CallInstrumentInApp(app, &path, params), kArgErr) << "an output was accepted as an input";
    const PathRef nowhere("/c/nowhere.kq", PathRef::kStringUnix);
    EXPECT_EQ(CallInstrumentInApp(app, &nowhere, params), kNotFoundErr);
    EXPECT_EQ(CallInstrumentInApp(0, &path, params), kBadAppRefErr);
    EXPECT_EQ(gKQRefJar.Size(), 0);
}

// External libraries call units on threads of their own.
TEST_F(ReferencesRun, ExternalCodeCallsUnitsFromAnyThread)
{
    Place("sum.kq");
    const PathRef path("/c/sum.kq", PathRef::kStringUnix), nowhere("/c/nowhere.kq", PathRef::kStringUnix);
    std::vector<int16_t> type = FlatWords(GetiL());
    std::atomic<int32_t> running = 3, wrong = 0;
    std::vector<std::thread> threads;
    for (int32_t i = 0; i < 3; i++)
        threads.emplace_back([&, i] {
            int32_t left = i, right = 10, total = 0;
            for (int32_t round = 0; round < 4; round++) {
                wrong += CallInstrument(&path, 0, 2, 1, "\4left", type.data(), &left, "\5right", type.data(), &right, "\5total", type.data(), &total) != 0;
                wrong += total != 10 + i;
            }
            wrong += CallInstrument(&nowhere, 0, 0, 0) != kNotFoundErr;
            running--;
        });
    RunUntil([&] { return running == 0; });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(wrong, 0) << Lines();
    RunUntil([] { return gKQRefJar.Size() == 0 && !Find("/c/sum.kq"); });
}

// The next call begins while the main thread still handles the error of the former one.
TEST_F(ReferencesRun, ExternalCodeHearsOfEachErrorOfItsCalls)
{
    Place("declines.kq");
    std::atomic<int32_t> wrong = 0, calls = 0;
    std::atomic<bool> hasEnded = false;
    std::thread caller([&] {
        uint32_t unit = 0;
        KQParam* values = nullptr;
        TypeDesc pane = nullptr;
        char text[256] = "";
        const bool isOpen = OpenKQRefTypeDesc(0, "/c/declines.kq", nullptr, kKQRefPlain, &unit, &values, &pane, text) == kNoErr;
        for (; isOpen && calls < 1000; calls++) {
            const int32_t code = calls % 5 < 2 ? 7 : 0;  // behind each error comes another one, or a sound call
            *static_cast<int32_t*>(values[0].value) = code;
            values[0].size = values[1].size = 0;
            wrong += (JQCallEx(unit, kCallPlain, nullptr, text) != kNoErr) != (code != 0);
        }
        (void)CloseKQRef(&unit);
        ReleaseEntryPointEC(1);
        hasEnded = true;
    });
    RunUntil([&] { return hasEnded.load(); });
    caller.join();
    EXPECT_EQ(calls, 1000);
    EXPECT_EQ(wrong, 0);
}

// The main thread waits for the unit, while the unit needs the main thread to open another one.
TEST_F(ReferencesRun, AUnitThatTheMainThreadCallsOpensOthers)
{
    Place("byref.kq");
    Place("tally.kq");
    const PathRef path("/c/byref.kq", PathRef::kStringUnix);
    LStrHandle file = nullptr;
    ASSERT_EQ(LStrFromPtr(&file, 11, "/c/tally.kq"), kNoErr);
    int32_t rounds = 4, count = 0, err = -1;
    const KQCallParams params{{.isOutput = false, .name = "", .index = kFile, .type = GetStringTD(), .data = &file},
                              {.isOutput = false, .name = "", .index = kRounds, .type = GetiL(), .data = &rounds},
                              {.isOutput = true, .name = "", .index = kCount, .type = GetiL(), .data = &count},
                              {.isOutput = true, .name = "", .index = kError, .type = GetiL(), .data = &err}};
    EXPECT_EQ(CallInstrumentInApp(GetMyComputerJQContext()->GetImportedHandle(), &path, params), kNoErr) << Lines();
    EXPECT_EQ(err, 0);
    EXPECT_EQ(count, 4);
    DSDisposeHandle(file);
    RunUntil([] { return gKQRefJar.Size() == 0; });
}

// There is an error also when memory is too short for its text.
TEST_F(ReferencesRun, WhoOpensWhatIsNotThereGetsAnError)
{
    const PathRef path("/c/none.kq", PathRef::kStringUnix);
    ForEachFailingAllocation([&] {
        uint32_t ref = 1;
        uint8_t text[256] = {};
        const MgErr err = KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted, .errorText = text}, &ref);
        EXPECT_TRUE(err && !ref);
        return err == kNotFoundErr;
    });
}

// The caller belongs to another context, and would wait for ever if this one closed.
TEST_F(ReferencesRun, AContextStaysWhileItsUnitsAreCalled)
{
    ASSERT_NO_FATAL_FAILURE(OpenElsewhere(kKQRefTrusted));
    const JQContext* const closed = m_context;
    DataSpace* dataSpace = nullptr;
    ASSERT_EQ(KQRefSetRefReservation(m_ref, kKQRefReserved), kNoErr);
    ASSERT_EQ(KQRefPrepNativeCall(m_ref, &dataSpace), kNoErr);
    EXPECT_EQ(CloseJQContextObj(&m_context) | JQAppRefRelease(m_app), kNoErr);
    RunIdleStep(true);
    EXPECT_TRUE(TargetKQ(m_ref));
    EXPECT_EQ(KQRefFinishNativeCall(m_ref), kNoErr);
    RunUntil([=] { return !JQContext::IsValidContext(closed) && gKQRefJar.Size() == 0; });
}

// A call that ended with the application has posted the release of its reference, which is handled only after the application has closed.
TEST_F(ReferencesRun, NoReferenceOutlivesItsApplication)
{
    ASSERT_NO_FATAL_FAILURE(OpenElsewhere(kKQRefTrusted | kKQRefReserve));
    const JQContext* const closed = m_context;
    EXPECT_EQ(JQAppRefRelease(m_app), kNoErr);
    GetAppServerExecInterface()->KQRefDestroy(m_ref);
    EXPECT_EQ(CloseJQContextObj(&m_context), kNoErr);
    EXPECT_FALSE(JQContext::IsValidContext(closed));
    ASSERT_FALSE(KQRefIsARefNum(m_ref));
    RunIdleStep(true);
}

// Such a call would run in a unit that is being deleted.
TEST_F(ReferencesRun, NobodyCallsIntoAnApplicationThatCloses)
{
    static uint32_t ref;
    static MgErr answer;
    answer = -1;
    ASSERT_NO_FATAL_FAILURE(OpenElsewhere(kKQRefTrusted | kKQRefReserve));
    const JQContext* const closed = m_context;
    ref = m_ref;
    EXPECT_EQ(JQAppRefRelease(m_app), kNoErr);
    // By then the application has just found that nothing holds it any more.
    SetDbgOutputHandler([](const char*, int32_t, const char*, _DebugOutputLevel, const char* text) {
        DataSpace* dataSpace = nullptr;
        if (answer == -1 && std::strstr(text, "*--- Marking"))
            answer = KQRefPrepNativeCall(ref, &dataSpace);
    });
    EXPECT_EQ(CloseJQContextObj(&m_context), kNoErr);
    EXPECT_EQ(answer, kBadKQRefErr);
    EXPECT_FALSE(JQContext::IsValidContext(closed));
}

// Programs make such references on their own threads.
TEST_F(ReferencesRun, StaticCallsOpenTheirUnitsFromAnyThread)
{
    Gexon *const caller = Load("sum.kq"), *const called = Load("tally.kq");
    DSHeader* const header = caller->m_execution.dataBlock->Header();
    const uint32_t place = DSFPElement(header, 0)->dataOffset;
    std::memcpy(reinterpret_cast<uint8_t*>(header) + place, &called->m_execution.dataBlock, sizeof(DataSpace*));
    QElement clump{};
    clump.dataSpace = header;
    std::atomic<int32_t> running = 3, wrong = 0;
    std::vector<std::thread> threads;
    for (int32_t i = 0; i < 3; i++)
        threads.emplace_back([&] {
            for (int32_t round = 0; round < 4; round++) {
                uint32_t ref = 0;
                wrong += GetKQRefForStatKQRef(&clump, place, &ref, kStatKQRefReserves) != kNoErr || !ref;
                wrong += StatKQRefReserve(&clump, &ref, kStatKQRefPlain, false) != kNoErr;
                wrong += KQRefDestroyMessage(ref) != kNoErr;
            }
            running--;
        });
    called->SetPurgeability(false);
    RunUntil([&] { return running == 0 && gKQRefJar.Size() == 0; });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(wrong, 0) << Lines();
    called->SetPurgeability(true);
    RemoveUnit(called);
    RemoveUnit(caller);
}

TEST_F(ReferencesRun, ProgramsNameTheirUnitAndItsControlsOnAnyThread)
{
    constexpr int32_t kThreads = 4, kControls = 30;
    Gexon* const unit = Load("sum.kq");
    std::atomic<int32_t> running = kThreads;
    std::barrier start(kThreads);
    uint32_t own[kThreads] = {}, controls[kThreads][kControls] = {};
    std::vector<std::thread> threads;
    for (int32_t i = 0; i < kThreads; i++)
        threads.emplace_back([&, i] {
            start.arrive_and_wait();
            EXPECT_EQ(JQObjGetThisKQRef(unit, &own[i]), kNoErr);
            start.arrive_and_wait();
            for (int32_t control = 0; control < kControls; control++) {
                EXPECT_EQ(JQObjUIDGetImplicitControlRef(unit, 1 + control, 0, -1, 0, &controls[i][control]), kNoErr);
                EXPECT_EQ(JQObjRefRelease(controls[i][control]), kNoErr) << "releasing a reference that belongs to the unit must have no effect";
                EXPECT_TRUE(GetDSFromRef(controls[i][control], false));
            }
            running--;
        });
    RunUntil([&] { return running == 0; });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(gKQRefJar.Size(), 1);
    EXPECT_EQ(gJQObjRefJar.Size(), kControls);
    for (int32_t i = 0; i < kThreads; i++) {
        EXPECT_EQ(own[i], own[0]);
        EXPECT_TRUE(std::ranges::equal(controls[i], controls[0]));
    }
    RemoveUnit(unit);
    EXPECT_EQ(gKQRefJar.Size() + gJQObjRefJar.Size(), 0);
}

struct Ended {
    int32_t calls = 0, total = 0;
    uint32_t ref = 0;
    KQRefReservation reservation = kKQRefFree;

    static void Call(ProxyCallerAsyncRef* call, void* userData)
    {
        auto* const ended = static_cast<Ended*>(userData);
        ended->calls++;
        ended->total = *static_cast<int32_t*>(call->pTab->Params()[2].value);
        EXPECT_EQ(CleanupAfterCallInstrumentAsyncCore(ended->ref, ended->reservation), kNoErr);
        EXPECT_TRUE(KQRefIsARefNum(ended->ref)) << "the reference ended while its call is still in use";
    }
};

TEST_F(ReferencesRun, CallsInTheBackgroundCallBack)
{
    Place("sum.kq");
    const PathRef path("/c/sum.kq", PathRef::kStringUnix);
    int32_t left = 5, right = 6;
    const KQCallParams params{{.isOutput = false, .name = "left", .type = GetiL(), .data = &left},
                              {.isOutput = false, .name = "right", .type = GetiL(), .data = &right}};
    Ended ended;
    ASSERT_EQ(CallInstrumentAsync(&path, Ended::Call, &ended, &ended.ref, &ended.reservation, params), kNoErr);
    EXPECT_EQ(KQRefGetRefReservation(ended.ref), uint32_t(kKQRefReserved));
    ProxyCallerAsyncRef* again = nullptr;
    EXPECT_EQ(KQRefStartProxyCall(ended.ref, &again), kWrongStateErr);
    RunUntil([&] { return gKQRefJar.Size() == 0; });
    EXPECT_EQ(ended.calls, 1);
    EXPECT_EQ(ended.total, 11);
}

// A reserved unit belongs to its present call, so a second call is refused.
TEST_F(ReferencesRun, OneCallAtATimeGoesThroughAReference)
{
    Place("endless.kq");
    const PathRef path("/c/endless.kq", PathRef::kStringUnix);
    Ended ended;
    const auto callback = [](ProxyCallerAsyncRef*, void* userData) {
        auto* const end = static_cast<Ended*>(userData);
        end->calls++;
        EXPECT_EQ(CleanupAfterCallInstrumentAsyncCore(end->ref, end->reservation), kNoErr);
    };
    ASSERT_EQ(CallInstrumentAsync(&path, callback, &ended, &ended.ref, &ended.reservation, {}), kNoErr);
    EXPECT_EQ(CallReservedKQRefv(ended.ref, {}), kWrongStateErr);
    EXPECT_EQ(ended.calls, 0);
    ContextResetDataSpace(PxCallerDS(ended.ref), 0);
    RunUntil([&] { return gKQRefJar.Size() == 0; });
    EXPECT_EQ(ended.calls, 1);
}

static MgErr OpenToCall(const char* file, uint32_t* ref)
{
    const PathRef path(file, PathRef::kStringUnix);
    return KQRefGetByPath(GetMyComputerJQContext()->GetImportedHandle(), &path, {.options = kKQRefTrusted | kKQRefReserve}, ref);
}
static int32_t WaitsForAStop(const MgErr*) { return !IsResetInProgress(); }
static void OpenAndLetEnd(MgErr* result)
{
    uint32_t ref = 0;
    *result = OpenToCall("/c/deaf.kq", &ref);
    __atomic_store_n(&FindKQByName("deaf.kq")->m_execution.dataBlock->Header()->clumps[0].codeWord, 1, __ATOMIC_RELAXED);
}

// A development host can also start it, and a person may press the button twice.
TEST_F(ReferencesRun, AnInstanceDoesOneRunAtATime)
{
    Place("deafclones.kq");
    const PathRef path("/c/deafclones.kq", PathRef::kStringUnix);
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted | kKQRefClonesHere | kKQRefOwnChoiceOfDS}, &ref), kNoErr);
    Gexon* const instance = ResolveKQRef(ref)->targetDS->Header()->unit;
    EXPECT_EQ(instance->m_execution.Go(), kNoErr);
    EXPECT_EQ(instance->m_execution.Go(), kWrongStateErr);
    RunUntil([=] { return Get(instance, 0) > 0; });
    ContextResetDataSpace(instance->m_execution.dataBlock, 0);
    __atomic_store_n(&instance->m_execution.dataBlock->Header()->clumps[0].codeWord, 1, __ATOMIC_RELAXED);
    RunUntil([=] { return !IsActive(instance); });
    EXPECT_EQ(instance->m_execution.Go(), kNoErr);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    RunUntil([] { return gKQRefJar.Size() == 0; });
}

// Clients call a unit through a caller that they share. It is deleted after the last call; meanwhile another client comes.
TEST_F(ReferencesRun, NobodyGetsACallerThatIsBeingDeleted)
{
    Place("deaf.kq");
    uint32_t ref = 0;
    ASSERT_EQ(OpenToCall("/c/deaf.kq", &ref), kNoErr);
    ProxyCallerAsyncRef* call = nullptr;
    ASSERT_EQ(KQRefStartProxyCall(ref, &call), kNoErr);
    RunUntil([] { return Get(FindKQByName("deaf.kq"), 0) > 0; });
    MgErr late = kNoErr;
    ASSERT_EQ((PostWork<OpenAndLetEnd, WaitsForAStop>({}, &late)), kNoErr);
    RemoveUnit(PxCallerDS(ref)->Header()->unit);
    EXPECT_EQ(late, kWrongStateErr);
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    RunUntil([] { return gKQRefJar.Size() == 0; });
}

// A client starts the unit, and calls it before that run has ended.
TEST_F(ReferencesRun, UnitsGoWhenBothTheirRunAndTheirCallHaveEnded)
{
    Place("toils.kq");
    const PathRef path("/c/toils.kq", PathRef::kStringUnix);
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted | kKQRefReserve | kKQRefOwnChoiceOfDS}, &ref), kNoErr);
    CallKQAsynchronously(ref, {}, false, false, nullptr);
    ProxyCallerAsyncRef* call = nullptr;
    ASSERT_EQ(KQRefStartProxyCall(ref, &call), kNoErr);
    (void)DisposeKQRefList(FindKQByName("toils.kq"));
    EXPECT_FALSE(KQRefIsARefNum(ref));
    EXPECT_EQ(FindKQByName("toils.kq.ProxyCaller"), nullptr);
    RunUntil([] { return gKQRefJar.Size() == 0; });
}

TEST_F(ReferencesRun, AReferenceOutlivesItsCall)
{
    Place("endless.kq");
    const PathRef path("/c/endless.kq", PathRef::kStringUnix);
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPath(GetMyComputerJQContext()->GetImportedHandle(), &path, {.options = kKQRefTrusted | kKQRefReserve}, &ref),
              kNoErr);
    std::atomic<MgErr> result = -1;
    DataSpace* const call = PxCallerDS(ref);
    EXPECT_EQ(call->Header()->unit->m_identity.FileName(), "endless.kq.ProxyCaller") << "hosts see a wrong name for the unit's caller";
    std::thread caller([&] { result = CallReservedKQRefv(ref, {}); });
    RunUntil([] { return Get(FindKQByName("endless.kq"), 0) > 0; });  // a call that is only about to begin can't be stopped
    ProxyCallerAsyncRef* second = nullptr;
    EXPECT_EQ(CallReservedKQRefv(ref, {}), kWrongStateErr);
    EXPECT_EQ(KQRefStartProxyCall(ref, &second), kWrongStateErr);
    EXPECT_EQ(KQRefSetRefReservation(ref, kKQRefFree), kNotReservedErr) << "the reservation was released during a call";
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    ContextResetDataSpace(call, 0);
    RunUntil([&] { return result != -1 && gKQRefJar.Size() == 0; });
    caller.join();
    EXPECT_EQ(result, kStoppedErr);
}

TEST_F(ReferencesRun, EntryPointsStopTheirCalls)
{
    Place("endless.kq");
    const PathRef path("/c/endless.kq", PathRef::kStringUnix);
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPath(GetMyComputerJQContext()->GetImportedHandle(), &path, {.options = kKQRefTrusted}, &ref), kNoErr);
    KQEntryPoint* entry = nullptr;
    ASSERT_EQ(CreateKQEntryPoint(&entry, ref), kNoErr);
    uint32_t number = 0;
    EXPECT_EQ(entry->GetRefAttribute(&number), kNoErr);
    EXPECT_EQ(number, uint32_t(TargetKQ(ref)->m_serverKQID.PublishedId()));
    std::atomic<const ProxyCallerAsyncRef*> call = nullptr;
    std::atomic<bool> hasEnded = false;
    std::thread caller([&] {
        DSHeader* header = nullptr;
        if (!ReserveKQEPDS(entry, &header, nullptr)) {
            call = static_cast<const ProxyCallerAsyncRef*>(header->proxyCallerRef);
            EXPECT_EQ(CallKQEntryOnECTX(header, nullptr, 1), kNoErr);
            EXPECT_EQ(ReleaseKQEPDS(entry, header), kNoErr);
        }
        hasEnded = true;
    });
    RunUntil([&] { return hasEnded || (call && call.load()->InSyncGo()); });
    KQEntryPoint* ending = entry;
    DisposeKQEntryPoint(&ending);
    RunUntil([&] { return hasEnded.load(); });
    caller.join();
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    RunUntil([] { return gKQRefJar.Size() == 0; });
}

TEST_F(ReferencesRun, TypedReferencesReserveTheirUnit)
{
    Gexon* const unit = Load("sum.kq");
    Gexon* const other = Load("hello.kq");
    const PathRef path("/c/sum.kq", PathRef::kStringUnix);
    const uint32_t app = GetMyComputerJQContext()->GetImportedHandle();
    const KQRefOptions options = kKQRefTrusted | kKQRefClonesHere;
    uint32_t first = 0, second = 0, untyped = 0;
    uint8_t text[256];
    unit->SetPurgeability(false);
    EXPECT_EQ(KQRefGetByPath(app, &path, {.type = other->GetCPTM(), .options = options, .errorText = text}, &first), 1031);
    EXPECT_EQ(first, 0u);
    EXPECT_GT(text[0], 0);
    UHandle& access = GetMyComputerJQContext()->Config().kq.list;
    const UHandle everyUnit = std::exchange(access, nullptr);
    EXPECT_EQ(KQRefGetByPath(app, &path, {.options = kKQRefClonesHere}, &first), 1032) << "a unit that isn't exported was opened";
    access = everyUnit;
    ASSERT_EQ(KQRefGetByPath(app, &path, {.options = kKQRefClonesHere}, &first), kNoErr);
    EXPECT_EQ(KQRefRelease(first), kNoErr);
    ASSERT_EQ(KQRefGetByPath(app, &path, {.type = unit->GetCPTM(), .options = options}, &first), kNoErr);
    ASSERT_EQ(KQRefGetByPath(app, &path, {.type = unit->GetCPTM(), .options = options}, &second), kNoErr);
    ASSERT_EQ(KQRefGetByName(app, QualifiedName("sum.kq"), {.options = options}, &untyped), kNoErr);
    EXPECT_TRUE(CompareKQRefs(first, untyped));
    DataSpace* dataSpace = nullptr;
    EXPECT_EQ(KQRefPrepNativeCall(untyped, &dataSpace), 1027);
    EXPECT_EQ(KQRefPrepNativeCall(first, &dataSpace), kNoErr);
    EXPECT_EQ(KQRefSetRefReservation(first, kKQRefFree), 1027) << "the reservation was released during a call";
    EXPECT_EQ(KQRefFinishNativeCall(first), kNoErr);
    EXPECT_EQ(ContextRunKQ(unit, 0, false, 0), kWrongStateErr);
    EXPECT_EQ(KQRefRelease(first) | KQRefRelease(second), kNoErr);
    RunToEnd(unit);
    EXPECT_EQ(KQRefRelease(untyped), kNoErr);
    EXPECT_EQ(Find("/c/sum.kq"), unit) << "the unit was removed although it is still held";
    EXPECT_EQ(gKQRefJar.Size(), 0);
    unit->SetPurgeability(true);
    RemoveUnit(unit);
    RemoveUnit(other);
}

TEST_F(ReferencesRun, PropertiesAreThoseOfTheUnitThatIsCalled)
{
    Place("sum.kq");
    const PathRef path("/c/sum.kq", PathRef::kStringUnix);
    const uint32_t app = GetMyComputerJQContext()->GetImportedHandle();
    for (const KQRefOptions options : {kKQRefReserve, kKQRefReserve | kKQRefClonesHere}) {
        uint32_t ref = 0;
        ASSERT_EQ(KQRefGetByPath(app, &path, {.options = options | kKQRefTrusted}, &ref), kNoErr);
        LStrHandle name = nullptr;
        JQObjParamRec entry;
        VectorOutcome outcome;
        InitObjParamRec(&entry, 500, &name, true, 2);
        EXPECT_EQ(KQRefAttrVector(ref, {{&entry, 1}, kLocalCaller}, &outcome), kNoErr);
        EXPECT_EQ(outcome.error, kNoErr);
        EXPECT_EQ(StdStringFromLStr(name, true), "sum.kq") << options;
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
        RunUntil([] { return !Find("/c/sum.kq"); });
    }
}

TEST_F(ReferencesRun, FilesSayWhatTheirUnitsAreCalled)
{
    Place("flow.kq");
    const uint32_t app = GetMyComputerJQContext()->GetImportedHandle();
    const PathRef path("/c/flow.kq", PathRef::kStringUnix);
    const PathRef* given = &path;
    LStrHandle name = nullptr;
    uint32_t revision = 9;
    for (const auto& [method, result] : {std::pair(2376, static_cast<void*>(&name)), {2182, &revision}}) {
        JQObjParamRec parameters[2];
        parameters[0].data = result, parameters[1].data = &given;
        EXPECT_EQ(JQAppRefDoMethod(app, {.method = method, .count = 2, .parameters = parameters, .caller = kLocalCaller}), kNoErr);
    }
    EXPECT_EQ(StdStringFromLStr(name, true), "Pump.jqclass:flow.kq");
    EXPECT_EQ(revision, 0u);
}

TEST_F(ReferencesRun, FailuresAreExplained)
{
    InstallTexts();
    const uint32_t app = GetMyComputerJQContext()->GetImportedHandle();
    const PathRef nowhere("/c/nowhere.kq", PathRef::kStringUnix);
    uint32_t ref = 0;
    uint8_t text[256];
    EXPECT_EQ(KQRefGetByPath(app, &nowhere, {.options = kKQRefTrusted, .errorText = text}, &ref), kNotFoundErr);
    EXPECT_EQ(StdStringFromPStr(text), "There is no unit at /c/nowhere.kq.");

    std::ifstream in(std::string(UNIT_FILES) + "/sum.kq", std::ios::binary);
    std::string unit(std::istreambuf_iterator<char>(in), {});
    const std::string version("\x10\0\x80\0", 4);
    for (size_t at = 0; (at = unit.find(version, at)) != std::string::npos; at += version.size())
        unit[at] = 0x12;
    std::ofstream(RootFolder() + "/c/newer.kq", std::ios::binary) << unit;
    PathRef newer("/c/newer.kq", PathRef::kStringUnix);
    Path path = &newer;
    uint32_t checksum = 0;
    JQObjParamRec parameters[3];
    parameters[0].data = &checksum;
    parameters[1].data = &path;
    MethodOutcome outcome;
    EXPECT_EQ(JQAppRefDoMethod(app, {.method = 2143, .count = 3, .parameters = parameters, .caller = kLocalCaller}, &outcome), 1125);
    EXPECT_EQ(StdStringFromPStr(outcome.errorText), "newer.kq was saved by a newer version. This is version 10.0, and the file has version 12.0.");
}

// Programs and outside code call through references, and release them, on threads of their own.
TEST_F(ReferencesRun, ThreadsCallWhatOthersRelease)
{
    Place("sum.kq");
    Gexon* const program = Load("tally.kq");
    const PathRef path("/c/sum.kq", PathRef::kStringUnix);
    const uint32_t app = GetMyComputerJQContext()->GetImportedHandle();
    std::atomic<int32_t> unfinished = 0;
    for (int32_t round = 0; round < 10; round++) {
        uint32_t refs[3] = {};
        for (uint32_t& ref : refs)
            ASSERT_EQ(KQRefGetByPath(app, &path, {.options = kKQRefTrusted | kKQRefReserve | kKQRefClonesHere}, &ref), kNoErr);
        std::atomic<int32_t> running = 4;
        std::deque<EngineThread> threads;
        for (int32_t i = 0; i < 4; i++)
            threads.emplace_back([&, i] {
                std::optional<AsProgram> caller;
                if (i)
                    caller.emplace(program);
                for (int32_t call = 0; call < 60; call++)
                    for (const uint32_t ref : refs) {
                        DataSpace* dataSpace = nullptr;
                        if (!KQRefPrepNativeCall(ref, &dataSpace))
                            unfinished += KQRefFinishNativeCall(ref) != kNoErr;
                        else if (KQRefIsARefNum(ref))
                            (void)GetDSFromKQRef(ref);
                        if (call == 20 + i * 10)
                            (void)KQRefRelease(ref);
                    }
                running--;
            });
        RunUntil([&] { return running == 0 && gKQRefJar.Size() == 0; });
    }
    EXPECT_EQ(unfinished, 0);
    RunUntil([] { return !Find("/c/sum.kq"); });
    RemoveUnit(program);
}

TEST_F(ReferencesRun, StayReservedWhileProgramsCall)
{
    Place("sum.kq");
    Gexon* const program = Load("tally.kq");
    const PathRef path("/c/sum.kq", PathRef::kStringUnix);
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted | kKQRefReserve | kKQRefClonesHere}, &ref), kNoErr);
    std::atomic<bool> isOver = false;
    std::atomic<int32_t> wrong = 0, running = 3;
    std::deque<EngineThread> threads;
    for (int32_t i = 0; i < 3; i++)
        threads.emplace_back([&] {
            const AsProgram caller(program);
            while (!isOver) {
                DataSpace* called = nullptr;
                const MgErr err = KQRefPrepNativeCall(ref, &called);
                wrong += err && err != kNotReservedErr;
                if (err)
                    continue;
                for (int32_t look = 0; look < 10; look++)
                    wrong += __atomic_load_n(&called->Header()->reservationCount, __ATOMIC_RELAXED) == 0;
                wrong += KQRefFinishNativeCall(ref) != kNoErr;
                std::this_thread::yield();
            }
            running--;
        });
    for (int32_t round = 0; round < 2000; round++) {
        const MgErr err = KQRefSetRefReservation(ref, round % 2 ? kKQRefReserved : kKQRefFree);
        EXPECT_TRUE(!err || err == kNotReservedErr) << err;
    }
    isOver = true;
    RunUntil([&] { return !running; });
    threads.clear();
    EXPECT_EQ(wrong, 0);
    EXPECT_EQ(KQRefSetRefReservation(ref, kKQRefFree), kNoErr) << "a call still uses the reference";
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    RunUntil([] { return !Find("/c/sum.kq"); });
    RemoveUnit(program);
}

// The program releases its static reference on its own thread, and the main thread deletes the reference later.
TEST_F(ReferencesRun, NobodyBeginsACallByAStaticReferenceThatWasGivenBack)
{
    Place("sum.kq");
    const PathRef path("/c/sum.kq", PathRef::kStringUnix);
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted | kKQRefReserve | kKQRefClonesHere | kKQRefStays}, &ref), kNoErr);
    std::thread program([=] { EXPECT_EQ(KQRefDestroyMessage(ref), kNoErr); });
    program.join();
    DataSpace* dataSpace = nullptr;
    EXPECT_EQ(KQRefPrepNativeCall(ref, &dataSpace), kBadKQRefErr);
    RunUntil([] { return gKQRefJar.Size() == 0; });
}

struct RunAnswer {
    int32_t calls = 0;
    MgErr err = kNoErr;

    static void Call(MethAsyncRef* run, void* answer)
    {
        static_cast<RunAnswer*>(answer)->calls++;
        static_cast<RunAnswer*>(answer)->err = run->err;
    }
};

TEST_F(ReferencesRun, ClientsRunUnitsAndAreToldOfTheirEnd)
{
    Place("endless.kq");
    Place("sum.kq");
    const uint32_t app = GetMyComputerJQContext()->GetImportedHandle();
    const auto open = [&](const char* file) {
        const PathRef path(file, PathRef::kStringUnix);
        uint32_t ref = 0;
        EXPECT_EQ(KQRefGetByPath(app, &path, {.options = kKQRefTrusted | kKQRefClonesHere}, &ref), kNoErr);
        return ResolveKQRef(ref);
    };
    const auto run = [](KQRef* ref, RunKQOptions options, RunAnswer* answer) {
        MethAsyncRef* async = nullptr;
        uint8_t text[256] = {};
        const MgErr err = RunKQ(ref, options, text, &async);
        if (async)
            async->cbak = RunAnswer::Call, async->uDat = answer;
        return err;
    };
    RunAnswer ended, stopped;
    KQRef* const sum = open("/c/sum.kq");
    EXPECT_EQ(run(sum, {.waits = true, .releases = true}, &ended), kInProgressErr);
    RunUntil([&] { return ended.calls && !Find("/c/sum.kq"); });
    EXPECT_EQ(ended.err, kNoErr);

    KQRef* const endless = open("/c/endless.kq");
    EXPECT_EQ(run(endless, {}, &stopped), kInProgressErr);
    EXPECT_EQ(run(endless, {}, nullptr), kWrongStateErr) << "the unit was started although it already runs";
    EXPECT_EQ(ContextResetKQ(endless->targetDS, 0), kNoErr);
    RunUntil([&] { return stopped.calls > 0; });
    EXPECT_EQ(stopped.err, 1039);
    EXPECT_EQ(run(endless, {.waits = false, .releases = true}, nullptr), kNoErr);
    EXPECT_EQ(ContextResetKQ(endless->targetDS, 0), kNoErr);
    RunUntil([&] { return gKQRefJar.Size() == 0 && !Find("/c/endless.kq"); });
    EXPECT_EQ(ended.calls + stopped.calls, 2);
}

// Stopping and releasing aren't tried again, so they must work whichever allocation fails.
TEST_F(ReferencesRun, UnitsAreStoppedAndLetGoWithoutMemory)
{
    Place("endless.kq");
    const PathRef path("/c/endless.kq", PathRef::kStringUnix);
    bool wasHit = true;
    for (int32_t failing = 0; wasHit && !HasFailure(); failing++) {
        uint32_t ref = 0;
        ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref), kNoErr);
        ASSERT_EQ(ContextRunKQ(TargetKQ(ref), 0, false, 0), kNoErr);
        {
            const FailingAllocation noMemory(failing);
            EXPECT_EQ(KQRefAbort(ref), kNoErr) << failing;
            RunUntil([=] { return !IsActive(TargetKQ(ref)); });
            EXPECT_EQ(KQRefRelease(ref), kNoErr) << failing;
            wasHit = FailingAllocation::HasFailed();
        }
        EXPECT_FALSE(Find("/c/endless.kq")) << failing;
    }
}

TEST_F(ReferencesRun, UnitsComeInBuffers)
{
    std::ifstream file(std::string(UNIT_FILES) + "/sum.kq", std::ios::binary);
    const std::string bytes(std::istreambuf_iterator<char>(file), {});
    const PathRef path("/c/sent.kq", PathRef::kStringUnix);
    LStrHandle buffer = nullptr;
    ASSERT_EQ(LStrFromPtr(&buffer, int32_t(bytes.size()), bytes.data()), kNoErr);
    Gexon* unit = nullptr;
    EXPECT_EQ(OpenKQFromBuffer(GetMyComputerJQContext(), buffer, &path, 0, &unit), kNoErr) << testing::PrintToString(m_lines.Take());
    ASSERT_TRUE(unit);
    Set(unit, 0, int32_t(1));
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, 2), 3);
    RemoveUnit(unit);
    ASSERT_EQ(LStrFromPtr(&buffer, int32_t(bytes.size()) / 2, bytes.data()), kNoErr);
    EXPECT_NE(OpenKQFromBuffer(GetMyComputerJQContext(), buffer, &path, 0, &unit), kNoErr);
    EXPECT_FALSE(unit);
    DSDisposeHandle(buffer);
}

// Programs that have opened these references end with the engine.
TEST_F(ReferencesRun, WhatIsStillOpenEndsWithTheEngine)
{
    Place("sum.kq");
    Place("tally.kq");
    const uint32_t app = GetMyComputerJQContext()->GetImportedHandle();
    uint32_t ref = 0;
    for (const char* file : {"/c/sum.kq", "/c/tally.kq"})
        for (const KQRefOptions options : {kKQRefReserve, kKQRefReserve | kKQRefClonesHere, kKQRefPlain}) {
            const PathRef path(file, PathRef::kStringUnix);
            EXPECT_EQ(KQRefGetByPath(app, &path, {.options = options | kKQRefTrusted}, &ref), kNoErr) << file << options;
        }
    EXPECT_EQ(gKQRefJar.Size(), 6);
}

}  // namespace

// The library of FIFOs and the store of values begin with the first reference.
TEST_F(ReferencesRun, MayBeThoseOfFifosAndValuesThatNobodyHasMade)
{
    m_lines.Take();
    for (const RefnumKind kind : {kRefFIFO, kRefDataValue})
        EXPECT_FALSE(CallIsARefnumFunction(kind, GetMyComputerJQContext(), 77, 0)) << kind;
    EXPECT_EQ(Lines().find("bad refnum kind"), std::string::npos);
}
