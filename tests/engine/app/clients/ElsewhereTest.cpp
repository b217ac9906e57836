// Outside code uses an application on another machine through the same functions. Here that is the engine itself: it is client and
// server at once.
#include "engine/support/UnitArchive.h"
#include "engine/support/WebServerFiles.h"
#include "HostThreads.h"
#include "app/start/StartUp.h"
#include "remotecall/ConnInfo.h"
#include "remotecall/TSServer.h"
#include "server/cinterface/Calls.h"
#include "server/cinterface/Members.h"
#include "server/cinterface/References.h"
#include "server/cinterface/TypeForms.h"
#include "server/refs/KQRef.h"
#include "support/FailingMemory.h"
#include "support/LeakCheck.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/JqVariant.h"
#include <deque>

namespace {

// An engine that accepts connections from its own machine, so that a test can open it as a remote
// application. m_port is the port it listens on, and m_text takes the error text of the calls for
// the failure messages.
class Elsewhere : public OutsideCode {
protected:
    // With port 0 the system picks a free port, so the number is known only after the server has
    // started and SetUp has to ask for it.
    Elsewhere() : OutsideCode("server.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\n") {}

    void SetUp() override
    {
        InstallWebServer();
        OutsideCode::SetUp();
        Place("sum.kq");
        TSAllowIncomingConnections();
        m_port = PortForCallers();
        ASSERT_TRUE(m_port) << Lines();
    }
    // The caller owns the reference and has to close it with CloseAppRef. If the connection fails,
    // the test is marked as failed and the result is 0.
    uint32_t Open()
    {
        uint32_t app = 0;
        EXPECT_EQ(OpenAppRef("127.0.0.1", m_port, 10000, &app, m_text), kNoErr) << m_text;
        return app;
    }

    uint32_t m_port = 0;
    char m_text[256] = "";
};

TEST_F(Elsewhere, UnitsAreCalledByAModule)
{
    LoadModule("outsider.out");
    const auto sum = Find<MgErr(uint32_t, const int32_t*, int32_t*, int32_t, char*, char*)>("SumByTable");
    AsHost([&] {
        const int32_t numbers[] = {1, -20, 300};
        for (int32_t round = 0; round < 3; round++) {
            int32_t sums[3] = {};
            char name[64] = "";
            EXPECT_EQ(sum(m_port, numbers, sums, 3, name, m_text), kNoErr) << m_text << Lines();
            // The unit is called once for each number and adds 1000: 1, -20 and 300 give 1001, 980
            // and 1300.
            EXPECT_EQ(std::vector(sums, sums + 3), std::vector({1001, 980, 1300}));
            EXPECT_STREQ(name, "sum.kq");
        }
    });
    // References may go some time after the calls have returned, so the loop runs on until none is
    // left.
    RunUntil([] { return gKQRefJar.Size() == 0; });
}

// Callers needn't know how to mark values that they don't pass.
TEST_F(Elsewhere, UnitsAreCalledWithAllValuesByWhoMarksNone)
{
    LoadModule("outsider.out");
    const auto sum = Find<MgErr(uint32_t, const int32_t*, const int32_t*, int32_t*, int32_t, char*)>("SumByAddresses");
    AsHost([&] {
        const int32_t left = 30, right = 4;
        // Port 0 means the engine in this process without a connection; m_port reaches the same
        // engine over TCP. Both ways must give 34, with marks and without.
        for (const uint32_t port : {0u, m_port})
            for (const int32_t asksForMarks : {0, 1}) {
                int32_t total = 0;
                EXPECT_EQ(sum(port, &left, &right, &total, asksForMarks, m_text), kNoErr) << m_text << Lines();
                EXPECT_EQ(total, left + right) << port << (asksForMarks ? ", with the engine's marks" : "");
            }
        int32_t total = 0;
        // A null address stands for an input that isn't passed. The unit then uses its own 2, and
        // the total is 32.
        EXPECT_EQ(sum(0, &left, nullptr, &total, false, m_text), kNoErr) << m_text;
        EXPECT_EQ(total, left + 2) << "an input that isn't passed must have the unit's own value";
    });
    RunUntil([] { return gKQRefJar.Size() == 0; });
}

TEST_F(Elsewhere, WhatCantBeReachedHasNoReference)
{
    // The server is switched off, so m_port is a port at which nobody answers.
    ASSERT_EQ(TSSetServerStatus(GetMyComputerJQContext(), false), kNoErr);
    const uint32_t apps = gAppRefJar.Size();
    AsHost([&] {
        // Starts at 1, so that the 0 checked below must have been written by the failed call.
        uint32_t app = 1;
        EXPECT_NE(OpenAppRef("127.0.0.1", m_port, 10000, &app, m_text), kNoErr);
        EXPECT_EQ(app, 0u);
    });
    EXPECT_EQ(gAppRefJar.Size(), apps);
}

// Outside code calls units of this engine and of another one, while the threads of a built library call theirs.
TEST_F(Elsewhere, ProgramsAndLibrariesWorkSideBySide)
{
    constexpr int32_t kThreads = 8, kRounds = 5;
    gJQReady = 2;
    PutUnitArchive("toolbox.brx", {"sum.kq", "endless.kq"});
    LoadModule("toolbox.out");
    const auto add = Find<MgErr(int32_t, const int32_t*, int32_t*)>("Add");
    ASSERT_EQ(Find<MgErr()>("OpenToolbox")(), kNoErr);
    LoadModule("outsider.out");
    const auto sum = Find<MgErr(uint32_t, const int32_t*, int32_t*, int32_t, char*, char*)>("SumByTable");
    std::atomic<bool> goesOn = true;
    // A host thread adds 1 to wrong if its call fails or gives anything but twice its own number,
    // such as 6 for thread 3.
    std::atomic<int32_t> calls = 0, wrong = 0;
    // A deque builds its elements in place and doesn't move them when it grows, so the threads
    // needn't be movable.
    std::deque<EngineThread> hosts;
    for (int32_t i = 0; i < kThreads; i++)
        hosts.emplace_back([&, i] {
            for (int32_t total = 0; goesOn; calls++)
                wrong += add(i, &i, &total) || total != 2 * i;
        });
    AsHost([&] {
        for (int32_t round = 0; round < kRounds; round++)
            for (const uint32_t port : {0u, m_port}) {
                int32_t total = 0;
                char name[64] = "";
                EXPECT_EQ(sum(port, &round, &total, 1, name, m_text), kNoErr) << m_text;
                EXPECT_EQ(total, 1000 + round);
            }
    });
    // Waits for more calls than there are threads, so that the library has really been at work
    // before it is stopped.
    RunUntil([&] { return calls > kThreads; });
    // The host threads' loops have no other end, so this must be set before the threads are
    // destroyed.
    goesOn = false;
    AsHost([&] { hosts.clear(); });
    EXPECT_EQ(wrong, 0);
}

TEST_F(Elsewhere, TheWebServerIsSwitchedOnAndOff)
{
    constexpr uint32_t kStatus = 46, kPort = 48;
    constexpr uint8_t kOn = 1, kOff = 0;
    AsHost([&] {
        uint32_t app = Open();
        uint16_t port = 0;
        EXPECT_EQ(JQSetAppProperty(app, kStatus, &kOn, m_text), kNoErr) << m_text;
        // Switching the server on returns before it listens, so the port is asked for until it is
        // no longer 0. A failed query leaves the lambda, so the loop can't hang on an error.
        // Switching off is awaited in the same way, until the port is 0 again.
        while (!port)
            ASSERT_EQ(JQGetAppProperty(app, kPort, &port, m_text), kNoErr) << m_text;
        EXPECT_EQ(port, 8000);
        EXPECT_EQ(JQSetAppProperty(app, kStatus, &kOff, m_text), kNoErr);
        while (port)
            ASSERT_EQ(JQGetAppProperty(app, kPort, &port, m_text), kNoErr);
        EXPECT_EQ(CloseAppRef(&app), kNoErr);
    });
}

// Methods may have outputs besides their return value.
TEST_F(Elsewhere, MethodsGiveAllTheirOutputs)
{
    constexpr uint32_t kVersion = 2106, kFetchValue = 2112, kOpenByName = 2038, kSetTag = 1037, kGetTag = 1038, kName = 500;
    AsHost([&] {
        uint32_t app = Open(), number = 1, unit = 0;
        AutoDSHandle<LStrHandle> version, name, tag, unitsName;
        // Arguments are passed as an array of addresses: the first is for the return value, the
        // others are for the parameters in their order. A null entry is a value that the caller
        // doesn't pass or want.
        void* const versions[] = {&number, version.Slot()};
        EXPECT_EQ(AppInvokeMeth(app, kVersion, 2, versions, m_text), kNoErr) << m_text;
        EXPECT_EQ(number, 0u);
        EXPECT_NE(StdStringFromLStr(version), "");
        // Set to 1 again, so that the 0 expected below must come from the second call, which
        // passes only the return value.
        number = 1;
        EXPECT_EQ(AppInvokeMeth(app, kVersion, 1, versions, m_text), kNoErr) << "the last parameters must be optional: " << m_text;
        EXPECT_EQ(number, 0u);

        PathRef folder("/c", PathRef::kStringUnix);
        Path place = &folder;
        // Joining the codes with | gives kNoErr, which is 0, only if both strings were made.
        ASSERT_EQ(CToLHStr("sum.kq", name.Slot()) | CToLHStr("colour", tag.Slot()), kNoErr);
        void* const opening[] = {nullptr, &unit, name.Slot(), &place, nullptr};
        ASSERT_EQ(AppInvokeMeth(app, kOpenByName, 5, opening, m_text), kNoErr) << m_text;
        ASSERT_EQ(JQGetKQProperty(unit, kName, unitsName.Slot(), m_text), kNoErr) << "the new reference can't be used: " << m_text;
        EXPECT_EQ(StdStringFromLStr(unitsName), "sum.kq");

        // In place of the name the client may send the unit itself.
        std::ifstream file(UNIT_FILES "/doubles.kq", std::ios::binary);
        const AutoDSHandle<LStrHandle> sentFile(NewLStrFromStdString({std::istreambuf_iterator<char>(file), {}}));
        // A second variable for the same handle, because the call needs the address of one.
        // sentFile stays the owner and frees the bytes.
        LStrHandle bytes = sentFile;
        PathRef sentPath("/c/sent.kq", PathRef::kStringUnix);
        Path sentPlace = &sentPath;
        uint32_t sent = 0;
        void* const sending[] = {nullptr, &sent, &bytes, &sentPlace, nullptr};
        ASSERT_EQ(AppInvokeMeth(app, kOpenByName, 5, sending, m_text), kNoErr) << m_text;
        ASSERT_EQ(JQGetKQProperty(sent, kName, unitsName.Slot(), m_text), kNoErr) << m_text;
        EXPECT_EQ(StdStringFromLStr(unitsName), "sent.kq");
        uint32_t again = 0;
        void* const sendingAgain[] = {nullptr, &again, &bytes, &sentPlace, nullptr};
        // The unit sent first is still open, so its name is taken. This has to be tried before
        // that reference is closed.
        EXPECT_EQ(AppInvokeMeth(app, kOpenByName, 5, sendingAgain, m_text), 1445) << "a second unit of the same name was accepted";
        EXPECT_EQ(CloseKQRef(&sent), kNoErr);

        JqVariant* nothing = nullptr;
        // Starts as true, so that the method must clear it: the tag isn't set yet.
        uint8_t isThere = true;
        void* const missing[] = {&isThere, tag.Slot(), &nothing};
        EXPECT_EQ(AppInvokeMeth(app, kFetchValue, 3, missing, m_text), kNoErr) << m_text;
        EXPECT_FALSE(isThere);
        (void)GetJqVariantTD().DeflateDatum(&nothing, 1);

        JqVariant red;
        JqVariant *stored = &red, *found = nullptr;
        uint8_t isFlagged = true, hasWorked = false;
        EXPECT_EQ(red.SetContents(&m_port, GetuL()), kNoErr);
        JqVariant* former = nullptr;
        void* const storing[] = {&hasWorked, tag.Slot(), &stored, &isFlagged, &former};
        EXPECT_EQ(KQInvokeMeth(unit, kSetTag, 5, storing, m_text), kNoErr) << m_text;
        // The first call finds no earlier tag. Only the second one has a former value to return,
        // the one that the first call stored, so the number read from it must be m_port.
        EXPECT_EQ(KQInvokeMeth(unit, kSetTag, 5, storing, m_text), kNoErr) << m_text;
        uint32_t formerPort = 0;
        EXPECT_EQ(former ? former->GetContents(&formerPort, GetuL()) : kArgErr, kNoErr) << "setting a tag must return its former value";
        EXPECT_EQ(formerPort, m_port);
        (void)GetJqVariantTD().DeflateDatum(&former, 1);
        // Both flags are cleared, so that true can only come from fetching. Note the order of the
        // arguments: here the flag comes before the value, while setting takes the value first.
        isFlagged = hasWorked = false;
        void* const fetching[] = {&hasWorked, tag.Slot(), &isFlagged, &found};
        EXPECT_EQ(KQInvokeMeth(unit, kGetTag, 4, fetching, m_text), kNoErr) << m_text;
        EXPECT_TRUE(hasWorked && isFlagged);
        uint32_t port = 0;
        EXPECT_EQ(found ? found->GetContents(&port, GetuL()) : kArgErr, kNoErr);
        EXPECT_EQ(port, m_port);
        (void)GetJqVariantTD().DeflateDatum(&found, 1);
        EXPECT_EQ(CloseKQRef(&unit), kNoErr);
        EXPECT_EQ(CloseAppRef(&app), kNoErr);
    });
}

// Reserving the unit again gives its present connector pane.
TEST_F(Elsewhere, ConnectorPanesMayChange)
{
    // The engine serves the unit to itself, so a change made to this object is seen through the
    // remote reference.
    Gexon* const served = Load("sum.kq");
    uint32_t app = Open(), unit = 0;
    ASSERT_EQ(OpenKQRefTDP(app, "/c/sum.kq", nullptr, kKQRefPlain, &unit, nullptr, nullptr, m_text), kNoErr) << m_text;
    KQParam* params = nullptr;
    TDP pane = nullptr;
    ASSERT_EQ(ReserveKQForCallTDP(unit, &params, &pane, m_text), kNoErr) << m_text;
    EXPECT_EQ(TypeOf(TDPNFromCPTM(pane, 0)).GetTypeCode(), int32_t(kTCInt32));
    EXPECT_EQ(UnReserveKQ(unit, m_text), kNoErr) << m_text;
    // The unit gets the connector pane of another unit, whose first entry isn't an Int32. The
    // reference stays open, so the second reservation must fetch the pane again and not return the
    // one it gave before.
    served->SetCPTM(Load("loops.kq")->GetCPTM());
    ASSERT_EQ(ReserveKQForCallTDP(unit, &params, &pane, m_text), kNoErr) << m_text;
    EXPECT_NE(TypeOf(TDPNFromCPTM(pane, 0)).GetTypeCode(), int32_t(kTCInt32));
    EXPECT_EQ(CloseKQRef(&unit), kNoErr);
    EXPECT_EQ(CloseAppRef(&app), kNoErr);
}

// Programs may release the reference without ending their reservation first.
TEST_F(Elsewhere, TheRecordOfCallsEndsWithItsReference)
{
    uint32_t app = Open();
    const int32_t before = gKQRefJar.Size();
    const auto reserveAndLeave = [&] {
        uint32_t unit = 0;
        KQParam* params = nullptr;
        TDP pane = nullptr;
        EXPECT_EQ(OpenKQRefTDP(app, "/c/sum.kq", nullptr, kKQRefPlain, &unit, nullptr, nullptr, m_text), kNoErr) << m_text;
        EXPECT_EQ(ReserveKQForCallTDP(unit, &params, &pane, m_text), kNoErr) << m_text;
        EXPECT_EQ(KQRefRelease(unit), kNoErr);
        // Releasing takes effect later, so each round waits until the number of references is back
        // to what it was. Otherwise the leak check could count references that are still on their
        // way out.
        RunUntil([&] { return gKQRefJar.Size() == before; });
    };
    // One round goes ahead of the leak check, so that memory which is set up once and then kept
    // doesn't count as a leak.
    reserveAndLeave();
    {
        const LeakCheck leaks;
        for (int32_t round = 0; round < 60 && !HasFailure(); round++)
            reserveAndLeave();
    }
    EXPECT_EQ(CloseAppRef(&app), kNoErr);
}

// Outside code closes each reference once: what stays open then is never closed.
TEST_F(Elsewhere, UnitsAndApplicationsAreClosedWithoutMemory)
{
    constexpr int32_t kMostAllocations = 6;
    const int32_t connections = TSConnectionCount();
    // Memory is refused at another allocation in each round, 0 to 5, and counted anew for each of
    // the two closes. Both must still return kNoErr, since the caller won't try again.
    for (int32_t failing = 0; failing < kMostAllocations; failing++) {
        AsHost([&] {
            uint32_t app = Open(), unit = 0;
            KQParam* params = nullptr;
            TypeDesc pane = nullptr;
            EXPECT_EQ(OpenKQRefTypeDesc(app, "/c/sum.kq", nullptr, kKQRefPlain, &unit, &params, &pane, m_text), kNoErr) << m_text;
            {
                const FailingAllocation fails(failing);
                EXPECT_EQ(CloseKQRef(&unit), kNoErr) << "without allocation " << failing;
            }
            const FailingAllocation fails(failing);
            EXPECT_EQ(CloseAppRef(&app), kNoErr) << "without allocation " << failing;
        });
        // Success alone proves little here: the references must be gone and the number of
        // connections must be back to its value before the first round.
        RunUntil([=] { return !gKQRefJar.Size() && TSConnectionCount() == connections; });
    }
}

// The main thread gets its answer only if its loop goes on while it waits.
TEST_F(Elsewhere, TheMainThreadReadsItsOwnAnswers)
{
    // These calls are made directly and not within AsHost, so the waiting thread is the one whose
    // loop has to bring the answers.
    uint32_t app = Open(), version = 0;
    ASSERT_EQ(JQGetAppProperty(app, 55, &version, m_text), kNoErr) << m_text;
    EXPECT_NE(version, 0u);
    uint32_t unit = 0;
    KQParam* params = nullptr;
    TypeDesc pane = nullptr;
    ASSERT_EQ(OpenKQRefTypeDesc(app, "/c/sum.kq", nullptr, kKQRefPlain, &unit, nullptr, nullptr, m_text), kNoErr) << m_text;
    // A call needs a reservation first; without one it is refused with this error, and the
    // reference stays usable.
    EXPECT_EQ(JQCallEx(unit, kCallPlain, nullptr, m_text), kNotReservedErr);
    ASSERT_EQ(ReserveKQForCallTypeDesc(unit, &params, &pane, m_text), kNoErr) << m_text;
    *static_cast<int32_t*>(params[0].value) = 40;
    // Size 0 puts parameters 0 and 2, the left input and the sum, into the call. Parameter 1 stays
    // as the reservation left it and counts as not passed, so the result is 40 + 2 = 42.
    params[0].size = params[2].size = 0;
    ASSERT_EQ(JQCallEx(unit, kCallPlain, nullptr, m_text), kNoErr) << m_text;
    EXPECT_EQ(*static_cast<int32_t*>(params[2].value), 42) << "an input that isn't passed must have the unit's own value, 2";
    EXPECT_EQ(UnReserveKQ(unit, m_text), kNoErr) << m_text;
    EXPECT_EQ(CloseKQRef(&unit), kNoErr);
    EXPECT_EQ(OpenKQRefByPath(app, "/c/none.kq", nullptr, kKQRefPlain, &unit, nullptr, nullptr, m_text), 7) << "the other engine's error must be returned";
    EXPECT_EQ(CloseAppRef(&app), kNoErr);
}

}  // namespace
