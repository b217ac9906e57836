/*
 * Drives the debugging of statecharts from both sides. Notify and Update report activities and
 * data as the running code would, and Ask passes on what a host requests. Host records each
 * message posted to it and can be made to fail, and Server turns reference numbers into data
 * spaces. A session belongs to one unit and one chart, starts with the first report and ends with
 * the run, through the cleanup procedures. The fixture therefore sets up the cleanup table and a
 * running clump before a test reports anything.
 */
#include "host/messages/OpCodes.h"
#include "host/notices/StatechartDebug.h"
#include "components/IAppServerExec.h"
#include "core/signals/Occurrence.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/systems/EContext.h"
#include "support/RunningExec.h"
#include "support/TestKQ.h"
#include "support/Texts.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "units/UnitsFixture.h"
#include <mutex>
#include <thread>

namespace {

using Messages = std::vector<std::vector<int32_t>>;
// This is the text of kChart. The two must change together, as the code names a session by the
// GUID and the host by this text.
constexpr char kName[] = "00000001-0002-0003-0405-060708090a0b";
constexpr JQGuidType kChart = {1, 2, 3, {4, 5, 6, 7, 8, 9, 10, 11}};

struct Host : IStatechartHost {
    MgErr PostStatechartMessage(Gexon*, RTOpCode op, const std::string& session, int32_t a, int32_t b, bool* posted) override
    {
        // One test posts from several threads at once.
        const std::lock_guard lock(mutex);
        EXPECT_EQ(session, kName);
        messages.push_back({op, a, b});
        *posted = !err;
        return err;
    }
    // Takes no lock, so it is for tests in which no other thread posts.
    Messages Take() { return std::exchange(messages, {}); }

    MgErr err = kNoErr;
    std::mutex mutex;
    Messages messages;
};

// In this test, the references to units are their numbers, from 1.
struct Server : IAppServerExec {
    // The subtraction is unsigned, so 0 wraps to the largest number and gives null, just as 3 does
    // with two spaces.
    DataSpace* TargetDS(uint32_t ref) override { return ref - 1 < spaces.size() ? &spaces[ref - 1] : nullptr; }
    std::vector<DataSpace> spaces;
};

struct Asked {
    MgErr err;
    // -1 shows that the call has written no answer, as the tests expect 0 or 1.
    int32_t wait = -1;
    uint32_t occurrence = 0;
};

class StatechartDebug : public UnitsTest {
protected:
    StatechartDebug()
    {
        EXPECT_EQ(InitCleanupTable(nullptr), kNoErr);
        m_runner.MakeReady();
        m_runner.Header()->entry.caller = &m_runner.Header()->goElement;  // the unit runs by itself, without a caller
        for (int32_t i = 0; i < 2; i++) {
            // A reference leads through the space and its header to the unit: 1 to m_units[0], 2
            // to m_units[1].
            m_headers[i].unit = m_units[i].get();
            m_server.spaces.emplace_back().m_header = &m_headers[i];
        }
        Component<IAppServerExec>::Provide(&m_server);
        Component<IStatechartHost>::Provide(&m_host);
        Run();
    }
    ~StatechartDebug() override
    {
        // The table is disposed only after EndRun, which still calls the procedures in it.
        GetCurrentECTX()->running = nullptr;
        m_runner.Header()->entry.caller = nullptr;
        EndRun();
        DisposeCleanupTable();
        Component<IStatechartHost>::Provide(nullptr);
        Component<IAppServerExec>::Provide(nullptr);
    }

    void Run() { GetCurrentECTX()->running = &m_runner.Header()->clumps[0]; }
    // Sessions are tied to the data space of the runner, not to those of the units they are about,
    // so this ends the sessions of both units.
    void EndRun() { CallCleanupProcsNow(m_runner.dataSpace); }
    static Asked Notify(int32_t component, int32_t kind, uint32_t ref = 1)
    {
        Asked asked;
        asked.err = SCDbgNotify(&ref, &kChart, component, kind, &asked.wait, &asked.occurrence);
        return asked;
    }
    static Asked Update(int32_t number)
    {
        const uint32_t ref = 1;
        JqVariant value;
        EXPECT_EQ(value.SetContents(&number, GetiL()), kNoErr);
        // The variant is gone when this returns, so the session can't keep this pointer and needs
        // a copy of the value.
        JqVariant* const data = &value;
        Asked asked;
        asked.err = SCDbgUpdateGencodeCluster(&ref, &kChart, 9, &data, &asked.wait, &asked.occurrence);
        return asked;
    }
    void Ask(int32_t op) { HandleStatechartRTOp(m_units[0].get(), m_name.h, RTOpCode(op)); }
    std::vector<int32_t> Activities()
    {
        UHandle list = nullptr;
        EXPECT_EQ(GetStatechartDebugSessionData(m_units[0].get(), m_name.h, &list, nullptr), kNoErr);
        const int32_t* const words = reinterpret_cast<int32_t*>(*list);
        // The list is a count and then a component and a kind for each activity, so a count of 2
        // gives four numbers. They are copied before the handle is disposed.
        std::vector<int32_t> activities(words + 1, words + 1 + 2 * words[0]);
        DSDisposeHandle(list);
        return activities;
    }

    RunningExec m_exec;
    TestKQ m_runner;
    std::unique_ptr<Gexon> m_units[2] = {Unit(kStatechartKQ, "First"), Unit(kStatechartKQ, "Second")};
    DSHeader m_headers[2]{};
    Server m_server;
    Host m_host;
    const LText m_name{kName};
};

}  // namespace

TEST_F(StatechartDebug, GoesStepByStepWithTheHost)
{
    // The first report starts the session and announces it. The code isn't told to wait as long as
    // no host has connected to the session, and the second report isn't even posted.
    EXPECT_EQ(Notify(5, 1).wait, 0);
    EXPECT_EQ(m_host.Take(), (Messages{{1223, 0, 0}}));
    EXPECT_EQ(Notify(6, 3).wait, 0);
    EXPECT_EQ(m_host.Take(), Messages());

    Ask(kOpStatechartConnectSess);
    EXPECT_EQ(m_host.Take(), (Messages{{1225, 0, 0}}));
    const Asked first = Notify(6, 4);
    EXPECT_EQ(first.wait, 1);
    EXPECT_TRUE(IsOccurrence(first.occurrence));
    // The first report after a host connects is posted as 1222 without its numbers. Those after it
    // carry them: 1221 the component and kind, 1224 the component 9 of the update.
    EXPECT_EQ(m_host.Take(), (Messages{{1222, 0, 0}}));
    EXPECT_EQ(Notify(7, 5).wait, 1);
    EXPECT_EQ(Update(3).wait, 1);
    EXPECT_EQ(m_host.Take(), (Messages{{1221, 7, 5}, {1224, 9, 0}}));

    m_host.err = 42;
    // The host's error goes back to the code. The next line checks that the code isn't held up for
    // a host that couldn't be reached.
    EXPECT_EQ(Notify(7, 6).err, 42);
    EXPECT_EQ(Notify(7, 6).wait, 0);
    m_host.err = kNoErr;
    Ask(kOpStatechartDisconnectSess);
    m_host.Take();
    EXPECT_EQ(Notify(7, 6).wait, 0);
    Ask(kOpStatechartConnectSess);
    EXPECT_EQ(Update(4).wait, 1);
    // Connecting again starts over, so the first report is once more posted as 1222, even though
    // it is an update.
    EXPECT_EQ(m_host.Take(), (Messages{{1225, 0, 0}, {1222, 0, 0}}));
    DisconnectStatechartDebugSessions(reinterpret_cast<JQContext*>(&m_units));  // ends the sessions of another application's host
    EXPECT_EQ(Update(4).wait, 1);
    DisconnectStatechartDebugSessions(m_units[0]->m_identity.GetContext());
    EXPECT_EQ(Update(4).wait, 0);
}

TEST_F(StatechartDebug, FiresTheOccurrenceThatTheCodeWaitsFor)
{
    Notify(1, 1);
    Ask(kOpStatechartConnectSess);
    int32_t fired = 0;
    const uint32_t handler = AllocOccurHdlr(Notify(1, 2).occurrence, [](void* count) { ++*static_cast<int32_t*>(count); }, &fired);
    // Disconnecting has to fire the occurrence just as a step does, or the code would wait for a
    // host that has left.
    for (const int32_t op : {kOpStatechartFireRTExec, kOpStatechartDisconnectSess}) {
        Ask(op);
        EXPECT_EQ(OnOccurrence(handler, 0), kNoErr);  // the occurrence was fired before, so this calls back at once
    }
    EXPECT_EQ(fired, 2);
    EXPECT_EQ(DeallocOccurHdlr(handler), kNoErr);
    Ask(98);
    EXPECT_EQ(m_lines.Take().back(), (DebugLine{3, "Received unknown statechart RT protocol op 98"}));
}

TEST_F(StatechartDebug, GivesCopiesOfWhatTheCodePublished)
{
    for (const auto& [component, kind] : {std::pair{1, 1}, {2, 3}, {2, 2}, {1, 0}, {1, 13}, {1, 5}, {2, 4}})
        Notify(component, kind);
    // Of the seven reports two remain, component 1 with the kinds 1 and 5. The kinds 0 and 13
    // leave nothing, and neither does component 2.
    EXPECT_EQ(Activities(), (std::vector<int32_t>{1, 1, 1, 5}));

    Update(77);
    JqVariant* data = nullptr;
    ASSERT_EQ(GetStatechartDebugSessionData(m_units[0].get(), m_name.h, nullptr, &data), kNoErr);
    // The data were fetched before this update and must still say 77 after it. The caller owns
    // them and destroys them.
    Update(78);
    int32_t number = 0;
    EXPECT_EQ(data->GetContents(&number, GetiL()), kNoErr);
    EXPECT_EQ(number, 77);
    EXPECT_EQ(JqVariantDestroy(data), kNoErr);
    EXPECT_EQ(GetStatechartDebugListTD().DataSize(), 4);
}

TEST_F(StatechartDebug, EachUnitHasItsOwnSessionsUntilItsRunEnds)
{
    Notify(1, 1, 1);
    Update(5);
    // With both results null, the call only tells whether the session exists. The same chart has
    // none in the second unit until that unit reports.
    EXPECT_EQ(GetStatechartDebugSessionData(m_units[1].get(), m_name.h, nullptr, nullptr), kArgErr);
    Notify(1, 1, 2);
    EXPECT_EQ(GetStatechartDebugSessionData(m_units[1].get(), m_name.h, nullptr, nullptr), kNoErr);
    EndRun();
    for (const auto& unit : m_units)
        EXPECT_EQ(GetStatechartDebugSessionData(unit.get(), m_name.h, nullptr, nullptr), kArgErr);
    Update(5);  // an update starts a session by itself, too
    EndRun();
    EXPECT_EQ(GetStatechartDebugSessionData(m_units[0].get(), m_name.h, nullptr, nullptr), kArgErr);

    // There are only two spaces, so the reference 3 finds no unit. Without a server no reference
    // can be looked up at all, which is a different error.
    EXPECT_EQ(Notify(1, 1, 3).err, kArgErr);
    Component<IAppServerExec>::Provide(nullptr);
    EXPECT_EQ(Notify(1, 1).err, kNotSupportedErr);
}

TEST_F(StatechartDebug, SurvivesHostsThatComeAndGo)
{
    std::atomic<bool> done = false;
    std::vector<std::thread> hosts;
    for (int32_t i = 0; i < 3; i++)
        hosts.emplace_back([&, i] {
            while (!done) {
                // The first thread keeps disconnecting while the other two keep connecting.
                Ask(i ? kOpStatechartConnectSess : kOpStatechartDisconnectSess);
                UHandle list = nullptr;
                JqVariant* data = nullptr;
                // The session may have ended in the meantime. Only on success are there copies to
                // dispose of.
                if (!GetStatechartDebugSessionData(m_units[0].get(), m_name.h, &list, &data)) {
                    DSDisposeHandle(list);
                    (void)JqVariantDestroy(data);
                }
            }
        });
    for (int32_t i = 0; i < 2000; i++) {
        Notify(i, 1);
        Update(i);
        Notify(i, 2);
        // Ends the run 20 times in the 2000 rounds, so sessions vanish while the threads use them;
        // the next report starts a new one.
        if (i % 100 == 99)
            EndRun();
    }
    done = true;
    for (std::thread& host : hosts)
        host.join();
}
