// Programs that wait for a service locator or a name server which never answers.
#include "config/Settings.h"
#include "core/memory/AutoDeletor.h"
#include "engine/app/clients/HostThreads.h"
#include "host/connection/RTProtocol.h"
#include "host/TestHost.h"
#include "net/Errands.h"
#include "net/JQSocket.h"
#include "net/KnownNames.h"
#include "net/ServiceLocator.h"
#include "server/AccessSettings.h"
#include "server/cinterface/References.h"
#include "support/TimeLimit.h"
#include "text/strings/StringUtils.h"

namespace {

// Checks that a lookup without an answer holds up only what depends on it. SilentLocator listens
// in place of the service locator and never accepts. SilentNameServer fills the errand threads
// with blocked work, and NamelessMachines puts its own functions into gHostNames. The tests then
// stop programs, let time limits run out or connect hosts while those lookups are pending. Each
// TearDown undoes what its fixture changed, and those that block threads release them before the
// engine ends.
class SilentLocator : public RunningEngine {
protected:
    enum Terminal : int32_t { kService, kError };

    void SetUp() override
    {
        SocketAddress own;
        ASSERT_EQ(SocketBind(m_locator.GetFd(), {0x7F000001, 0}), 0);
        // The system completes connections to a listening socket by itself, so a program can
        // connect although nothing here accepts.
        ASSERT_EQ(SocketListen(m_locator.GetFd(), 5), 0);
        ASSERT_EQ(SocketGetAddress(m_locator.GetFd(), &own), 0);
        RunningEngine::SetUp();
        gServiceLocatorPort = own.port;  // set only now, as the engine itself asks the locator while it starts
    }
    void TearDown() override
    {
        RunningEngine::TearDown();
        // The port is a global that outlives the fixture, so later tests would otherwise ask a
        // socket that is gone.
        gServiceLocatorPort = 3580;
    }
    Gexon* StartSeeking()
    {
        Gexon* const unit = Load("seeks.kq");
        const AutoDSHandle<LStrHandle> name(NewLStrFromStdString("pumps"));
        Set(unit, kService, name.Get());
        EXPECT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        RunUntil([&] { return !unit->m_execution.dataBlock->Header()->clumps[0].queuedLevel && IsWaiting(unit); });
        return unit;
    }
    // Returns whether the program has asked the locator, and has left its thread.
    static bool IsWaiting(const Gexon* unit) { return unit->m_execution.dataBlock->Header()->elementCleanups; }

    const TimeLimit m_limit;
    // As a member it stays open until after TearDown, so no closed connection ends the wait early.
    JQSocket m_locator{SocketOpen(false)};
};

}  // namespace

TEST_F(SilentLocator, DoesntKeepAProgramFromStopping)
{
    Gexon* const unit = StartSeeking();
    EXPECT_EQ(ContextResetKQ(unit->m_execution.dataBlock, 0), kNoErr);
    RunUntil([&] { return !IsActive(unit); });
    EXPECT_EQ(Get(unit, kError), kStoppedErr);
    RemoveUnit(unit);
}

TEST_F(SilentLocator, DoesntKeepTheEngineFromEnding) { (void)StartSeeking(); }

namespace {

// All threads that look up names are blocked, and a single one runs programs.
class SilentNameServer : public OutsideCode {
protected:
    SilentNameServer() : OutsideCode("ParallelExecutions=1\nRT_FPProtocol.Port=0\n") {}

    void SetUp() override
    {
        OutsideCode::SetUp();
        // Each errand blocks in its first function until m_answers changes. The second one counts
        // it as done; m_done is a plain int, so it must run on the thread that reads the count in
        // TearDown.
        for (int32_t i = 0; i < kAll; i++)
            SendOnErrand([this] { m_answers.wait(false); }, [this] { m_done++; });
    }
    void TearDown() override
    {
        // The value must change before the notification, as wait(false) goes back to sleep while
        // it still reads false. All errands must then be counted, because they use this fixture's
        // members.
        m_answers = true;
        m_answers.notify_all();
        RunUntil([this] { return m_done == kAll; });
        OutsideCode::TearDown();
    }

    const TimeLimit m_limit;

private:
    // Must be no less than the number of threads that run errands, or a free one could still look
    // up a name.
    static constexpr int32_t kAll = 64;
    std::atomic<bool> m_answers = false;
    int32_t m_done = 0;
};

}  // namespace

TEST_F(SilentNameServer, IsWaitedForNoLongerThanAProgramWants)
{
    enum { kMachine, kPort, kFile, kRounds, kTotal, kName, kError, kStage, kLimit };
    Gexon* const unit = Load("elsewhere.kq");
    const AutoDSHandle<LStrHandle> machine(NewLStrFromStdString("localhost"));
    Set(unit, kMachine, machine.Get());
    // No lookup can finish during the test, so only this limit can end the call, with
    // kNetTimeoutErr.
    Set(unit, kLimit, 50);
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, kStage), 1);
    EXPECT_EQ(Get(unit, kError), kNetTimeoutErr);
    RemoveUnit(unit);
}

TEST_F(SilentNameServer, HoldsUpOnlyTheProgramThatNeedsIt)
{
    enum { kService, kError, kMachine };
    Gexon *const seeks = Load("seeks.kq"), *const sum = Load("sum.kq");
    const AutoDSHandle<LStrHandle> service(NewLStrFromStdString("pumps")), machine(NewLStrFromStdString("localhost"));
    Set(seeks, kService, service.Get());
    Set(seeks, kMachine, machine.Get());
    ASSERT_EQ(ContextRunKQ(seeks, 0, false, 0), kNoErr);
    // With a single thread for programs, this one could never end if the seeking program kept that
    // thread while waiting.
    RunToEnd(sum);
    // Shows that the lookup was still pending all the time; otherwise the run above would prove
    // nothing.
    EXPECT_TRUE(IsActive(seeks));
    EXPECT_EQ(ContextResetKQ(seeks->m_execution.dataBlock, 0), kNoErr);
    RunUntil([=] { return !IsActive(seeks); });
    RemoveUnit(seeks);
    RemoveUnit(sum);
}

// The main thread doesn't wait longer either, and does its other work meanwhile.
TEST_F(SilentNameServer, IsWaitedForNoLongerThanOutsideCodeWants)
{
    const auto open = [] {
        uint32_t app = 0;
        EXPECT_EQ(OpenAppRef("localhost", 1, 50, &app, nullptr), kNetTimeoutErr);
    };
    // The same call is made by way of AsHost and then as an event, and must time out in both.
    AsHost(open);
    InAnEvent(open);
}

TEST_F(SilentNameServer, KeepsNoHostOutWhoseRuleIsAName)
{
    const KnownNames names;
    AccessSetting& hosts = *GetAccessSetting(233);
    ASSERT_EQ(SetAppAccessList({"+panel.example"}, AccessListKind::kHosts, {233, nullptr}, &hosts.rules, nullptr, hosts.defaultRules), kNoErr);
    // The function passed here keeps the engine's loop running while the host waits for its reply.
    TestHost host(PortForHosts(), [](const auto& done) { RunUntil(done); });
    EXPECT_EQ(host.Establish(), 0u);
}

namespace {

// Only this machine has a name. A thread that looks up the name of another machine blocks until the test is over.
class NamelessMachines : public OutsideCode {
protected:
    NamelessMachines() : OutsideCode("RT_FPProtocol.Port=0\n") {}

    // The blocked lookups are released and have left NameOf before the engine ends. The real name
    // functions return last, when the engine no longer needs these.
    void TearDown() override
    {
        s_answers = true;
        s_answers.notify_all();
        m_hosts.clear();
        RunUntil([] { return !s_waiting; });
        OutsideCode::TearDown();
        gHostNames = m_real;
    }
    TestHost& Connect(uint32_t from)
    {
        const uint16_t port = GetMyComputerJQContext()->GetRTProtocol()->Port();
        // The hosts are held by pointer, so a returned reference stays valid when the vector
        // grows.
        return *m_hosts.emplace_back(std::make_unique<TestHost>(port, [](const auto& done) { RunUntil(done); }, from));
    }
    static void LetIn(const std::vector<std::string>& patterns)
    {
        AccessSetting& hosts = *GetAccessSetting(233);
        ASSERT_EQ(SetAppAccessList(patterns, AccessListKind::kHosts, {233, nullptr}, &hosts.rules, nullptr, hosts.defaultRules), kNoErr);
    }

    static constexpr uint32_t kThis = 0x7F000001;
    static inline std::atomic<int32_t> s_waiting = 0;

private:
    static std::string NameOf(uint32_t ip)
    {
        if (ip == kThis)
            return "panel.example";
        // Counted before the loop is woken, so that a RunUntil that checks s_waiting sees the new
        // number.
        s_waiting++;
        (void)Component<IJQMain>::Get().WPostUserProc({.proc = [](void*, void*, void*, void*) {}});  // wakes the test's loop
        s_answers.wait(false);
        s_waiting--;
        return "";
    }
    static std::vector<uint32_t> AddressesOf(const std::string& name) { return {kThis}; }

    static inline std::atomic<bool> s_answers = false;
    const TimeLimit m_limit;
    // The exchange happens while the fixture is constructed, thus before SetUp, and keeps the
    // former functions for TearDown.
    const HostNames m_real = std::exchange(gHostNames, {NameOf, AddressesOf});
    std::vector<std::unique_ptr<TestHost>> m_hosts;
};

}  // namespace

TEST_F(NamelessMachines, KeepNoOtherOut)
{
    constexpr int32_t kMachines = 12;
    LetIn({"+*.example"});
    for (int32_t i = 1; i <= kMachines; i++) {
        Connect(kThis + uint32_t(i));
        RunUntil([=] { return s_waiting == i; });
    }
    Connect(kThis + 1);  // again
    EXPECT_EQ(Connect(kThis).Establish(), 0u);
    EXPECT_EQ(s_waiting, kMachines);
}

TEST_F(NamelessMachines, ComeInByTheirAddresses)
{
    LetIn({"+127.0.0.2", "+*.example"});
    EXPECT_EQ(Connect(kThis + 1).Establish(), 0u);
}
