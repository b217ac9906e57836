// Outside code reaches the engine through its tables of functions.
#include "HostThreads.h"
#include "app/clients/FunctionTables.h"
#include "app/events/EventLoop.h"
#include "server/cinterface/Calls.h"
#include "server/cinterface/Members.h"
#include "server/cinterface/References.h"
#include "server/AppRefCore.h"
#include "server/refs/KQRef.h"
#include <deque>
#include <thread>

namespace {

class FunctionTables : public OutsideCode {
protected:
    void SetUp() override
    {
        OutsideCode::SetUp();
        Place("sum.kq");
        Place("endless.kq");
    }
    // Asking for the parameters also reserves the unit for calls, as the tests with endless units
    // rely on, so plain callers leave them out. The pane is requested in the same case, and it
    // must come back exactly when it was asked for.
    static uint32_t Open(const char* path, KQParam** params = nullptr)
    {
        uint32_t ref = 0;
        TypeDesc pane = nullptr;
        char text[256] = "";
        EXPECT_EQ(OpenKQRefTypeDesc(0, path, nullptr, kKQRefPlain, &ref, params, params ? &pane : nullptr, text), kNoErr) << text;
        EXPECT_EQ(pane != nullptr, params != nullptr);
        return ref;
    }
};

TEST_F(FunctionTables, LetAModuleCallUnits)
{
    LoadModule("outsider.out");
    const auto sum = Find<MgErr(uint32_t, const int32_t*, int32_t*, int32_t, char*, char*)>("SumByTable");
    const auto add = Find<MgErr(int32_t*, int32_t)>("AddOnMainThread");
    // The module's functions are called from a thread of their own, while this thread runs the
    // main loop until they are done.
    AsHost([&] {
        const int32_t numbers[] = {1, -20, 300};
        int32_t sums[3] = {};
        char name[64] = "", text[256] = "";
        EXPECT_EQ(sum(0, numbers, sums, 3, name, text), kNoErr) << text << Lines();
        // Every sum is the number plus 1000: 1 gives 1001, -20 gives 980 and 300 gives 1300.
        EXPECT_EQ(std::vector(sums, sums + 3), std::vector({1001, 980, 1300}));
        EXPECT_STREQ(name, "sum.kq");
        int32_t total = 40;
        EXPECT_EQ(add(&total, 2), kNoErr);
        EXPECT_EQ(total, 42);
    });
    // The module opened its references itself, so a jar that isn't empty here means that a path
    // through its calls forgot to close one.
    EXPECT_EQ(gKQRefJar.Size(), 0) << "references are left open";
    const CInterfaceFunctions* const old = GetCIntKQServerFuncs();
    EXPECT_EQ(old->version, 17u);
    // Modules find functions by their position in the table, so an entry that moves would make
    // them call something else. Position 4 and the null at kOldCInterfaceFunctions are checked as
    // samples.
    EXPECT_EQ(old->functions[4], reinterpret_cast<const void*>(OpenKQRefTDP));
    EXPECT_EQ(old->functions[kOldCInterfaceFunctions], nullptr);
}

TEST_F(FunctionTables, ReserveBeforeTheyCall)
{
    // Opened without parameters, so nothing is reserved yet and the first call below must be
    // refused with a text.
    uint32_t ref = Open("/c/sum.kq");
    KQParam* params = nullptr;
    TypeDesc pane = nullptr;
    TDP record = nullptr;
    char text[256] = "";
    EXPECT_EQ(JQCallEx(ref, kCallPlain, nullptr, text), kNotReservedErr);
    EXPECT_STRNE(text, "");
    // Parameters are asked for, but neither a pane nor a text is taken. Without a place for the
    // pane the reservation is an argument error.
    EXPECT_EQ(ReserveKQForCallTypeDesc(ref, &params, nullptr, nullptr), kArgErr);
    ASSERT_EQ(ReserveKQForCallTypeDesc(ref, &params, &pane, text), kNoErr) << text;
    EXPECT_EQ(GetScalarTypeFromTypeDesc(TypeDescNFromCPTM(pane, 0)), 4) << "the terminal must be a number of 32 bits";
    *static_cast<int32_t*>(params[0].value) = 5;
    // A size of zero tells the call that this input isn't passed.
    params[0].size = 0;
    ASSERT_EQ(JQCallEx(ref, kCallPlain, nullptr, text), kNoErr) << text;
    EXPECT_EQ(*static_cast<int32_t*>(params[2].value), 7) << "an input that isn't passed must have the unit's own value";
    // The unit is still reserved from before. Reserving it again, now for a record, must succeed
    // and must give the same descriptor each time.
    ASSERT_EQ(ReserveKQForCallTDP(ref, &params, &record, text), kNoErr);
    TDP again = nullptr;
    ASSERT_EQ(ReserveKQForCallTDP(ref, &params, &again, text), kNoErr);
    EXPECT_EQ(record, again);
    EXPECT_EQ(TypeOf(TDPNFromCPTM(record, 0)).GetTypeCode(), int32_t(kTCInt32));
    // One release undoes the three successful reservations above, since they aren't counted: the
    // next call is refused again.
    EXPECT_EQ(UnReserveKQ(ref, nullptr), kNoErr);
    EXPECT_EQ(JQCallEx(ref, kCallPlain, nullptr, nullptr), kNotReservedErr);
    // The reference is passed by its address, and using the same variable a second time must be an
    // argument error.
    EXPECT_EQ(CloseKQRef(&ref), kNoErr);
    EXPECT_EQ(CloseKQRef(&ref), kArgErr) << "the reference could be closed twice";
}

TEST_F(FunctionTables, GiveErrorsWithTheirTexts)
{
    uint32_t ref = 0, app = 0;
    char text[256] = "";
    EXPECT_EQ(OpenAppRef(nullptr, 0, 0, &app, text), kNoErr);
    EXPECT_EQ(app, kLocalAppRef);
    EXPECT_EQ(OpenAppRef(nullptr, 0, 0, nullptr, text), kArgErr);
    // A failed opening must leave the reference at 0, so that callers can tell from it that there
    // is nothing to close.
    EXPECT_NE(OpenKQRefByPath(app, "/c/none.kq", nullptr, kKQRefPlain, &ref, nullptr, nullptr, text), kNoErr);
    EXPECT_EQ(ref, 0u);
    EXPECT_STRNE(text, "");
    // No reference 12345 has been handed out. The functions must answer such numbers with the
    // error for their sort of reference: one for applications, another for units.
    EXPECT_EQ(OpenKQRefByName(12345, "sum.kq", nullptr, kKQRefPlain, &ref, nullptr, nullptr, text), kBadAppRefErr);
    EXPECT_EQ(JQCallEx(12345, kCallPlain, nullptr, text), kBadKQRefErr);
    EXPECT_EQ(JQProjectProperty(0, 0, nullptr, text), kNotInThisSystemErr);
    // The 65 places are all null, so the count has to be refused before a value is looked for in
    // them.
    void* const places[65] = {};
    EXPECT_EQ(AppInvokeMeth(0, 2106, 65, places, text), kArgErr) << "a call with too many parameters was accepted";
    EXPECT_EQ(RunFuncInUIThread(0, nullptr, nullptr, nullptr, nullptr, nullptr), kArgErr);
}

TEST_F(FunctionTables, CallMethodsOfTheApplication)
{
    uint32_t result = 1;
    LStrHandle version = nullptr;
    // The first place takes the result and the second takes the method's parameter.
    void* const places[] = {&result, &version};
    char text[256] = "";
    EXPECT_EQ(AppInvokeMeth(0, 2106, 2, places, text), kNoErr) << text;
    EXPECT_TRUE(version);
    // The call made this handle for the caller, who has to dispose of it.
    DSDisposeHandle(version);
    // Asking twice must give the same descriptor, so that callers may compare or keep it. A
    // parameter number that the method doesn't have gives null.
    EXPECT_EQ(GetAppMethParamTDP(0, 2106, 1), GetAppMethParamTDP(0, 2106, 1));
    EXPECT_EQ(GetAppMethParamTypeDesc(0, 2106, 9), nullptr);
}

// Work for the root loop is refused inside a nested loop, as both loops would wait for each other for ever.
TEST_F(FunctionTables, RefuseWhatWouldWaitForItself)
{
    // Static, because a lambda that becomes a plain function pointer can't capture anything.
    static int32_t ran;
    const UIThreadFunction count = [](void*, void*, void*, void*) { ran++; };
    EXPECT_EQ(RunFuncInUIThread(1, count, nullptr, nullptr, nullptr, nullptr), kNoErr);
    // Pretends that this code runs inside a nested loop. Then 1 as the first argument, which asks
    // for the root loop, must be refused, while 0 is still served. The count ends at 2: the first
    // and the third call ran, the second didn't. The level is global and must be put back.
    gNestingLevel += 2;
    EXPECT_EQ(RunFuncInUIThread(1, count, nullptr, nullptr, nullptr, nullptr), kFailureErr);
    EXPECT_EQ(RunFuncInUIThread(0, count, nullptr, nullptr, nullptr, nullptr), kNoErr);
    gNestingLevel -= 2;
    EXPECT_EQ(ran, 2);
}

// The end of the engine stops calls from outside, and answers all threads that wait for the main loop.
class EndOfTheEngine : public FunctionTables {
protected:
    // The engine has to end first, since nothing else finishes the endless call or answers the
    // asker. Joining the threads before that would hang. Once both are joined their results are
    // final, and a new opening must fail as well.
    void TearDown() override
    {
        FunctionTables::TearDown();
        m_caller->Join();
        m_asker->Join();
        EXPECT_NE(m_called, kNoErr);
        EXPECT_EQ(m_asked, kFailureErr);
        uint32_t other = 0;
        EXPECT_EQ(OpenKQRefTypeDesc(0, "/c/sum.kq", nullptr, kKQRefPlain, &other, nullptr, nullptr, nullptr), kFailureErr);
    }

    // Both start at -1, which is neither success nor the kFailureErr that the asker must get, so a
    // thread that stored no result can't pass for one that was answered.
    std::atomic<MgErr> m_called = -1, m_asked = -1;
    std::unique_ptr<EngineThread> m_caller, m_asker;
};

TEST_F(EndOfTheEngine, ReachesOutsideCode)
{
    KQParam* params = nullptr;
    const uint32_t ref = Open("/c/endless.kq", &params);
    // Taken before the call starts, so that the condition below needs only this pointer to see the
    // unit run.
    const DSHeader* const header = TargetKQ(ref)->m_execution.dataBlock->Header();
    m_caller = std::make_unique<EngineThread>([=, this] { m_called = JQCallEx(ref, kCallPlain, nullptr, nullptr); });
    // Without this wait the engine might end before the unit has started, and the call would be
    // refused instead of stopped.
    RunUntil([=] { return header->running; });
    // The body doesn't run the main loop after this, so the request is left for the teardown to
    // answer.
    m_asker = std::make_unique<EngineThread>(
        [this] { m_asked = RunFuncInUIThread(0, [](void*, void*, void*, void*) {}, nullptr, nullptr, nullptr, nullptr); });
}

// Some calls have only just begun when the engine ends.
class EndAmongCalls : public FunctionTables {
protected:
    // Lets the callers go at once and ends the engine some 50 microseconds later, when some may be
    // inside their call, some on the way into it and some not yet awake. Joining comes last,
    // because the calls don't end by themselves.
    void TearDown() override
    {
        m_mayCall = true;
        m_mayCall.notify_all();
        std::this_thread::sleep_for(std::chrono::microseconds(50));
        FunctionTables::TearDown();
        for (EngineThread& caller : m_callers)
            caller.Join();
    }

    std::atomic<bool> m_mayCall = false;
    // A deque builds the threads in place and doesn't move those it has when it grows.
    std::deque<EngineThread> m_callers;
};

TEST_F(EndAmongCalls, StopsThemAll)
{
    constexpr int32_t kCallers = 8;
    for (int32_t i = 0; i < kCallers; i++) {
        KQParam* params = nullptr;
        // Each caller has a reference of its own, opened while the engine still runs, so that the
        // calls themselves are what meets its end.
        const uint32_t ref = Open("/c/endless.kq", &params);
        m_callers.emplace_back([=, this] {
            // Returns at once if the flag is already set, so a thread that gets here after the
            // notification doesn't sleep for ever.
            m_mayCall.wait(false);
            EXPECT_NE(JQCallEx(ref, kCallPlain, nullptr, nullptr), kNoErr);
        });
    }
}

}  // namespace
