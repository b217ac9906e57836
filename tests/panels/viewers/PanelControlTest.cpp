/*
 * Plays several clients that share the panel of one unit and checks who has control of it, who
 * waits and when it passes on. Show connects a client and adds its observer; requests, acceptance
 * and release then go through the functions for panel control, and Told reads the message that a
 * client got. Told returns the next message and not the latest, so a test has to read a client's
 * messages in their order.
 */
#include "panels/viewers/PanelControl.h"
#include "../connection/PanelFixture.h"
#include "net/AccessLists.h"
#include "panels/updates/FrontPanelExec.h"
#include "panels/updates/UpdateQueue.h"
#include "panels/viewers/PanelMode.h"
#include "support/HeldClock.h"
#include "types/kinds/TestDatum.h"
#include "units/Gexon.h"
#include "units/KQDataSpace.h"
#include "units/KQFactory.h"
#include "units/testset/TestSet.h"

namespace {

class ControlledBehavior final : public TestBehavior {
public:
    using TestBehavior::TestBehavior;
    FPObserver* GenerateLocalFPObserver(Gexon*) override { return new LocalFPObserver; }
};

// A unit whose panel is shown by several clients.
class PanelControl : public PanelTest {
protected:
    explicit PanelControl(const std::string& settings = "") : PanelTest(settings), m_context(Open("Panels"))
    {
        gFP.checksInactivity = false;  // the test moves the clock
        Component<IFrontPanelExec>::Provide(GetFrontPanelExec());
        gMyComputerJQContext = m_context;
        EXPECT_EQ(m_context->SetTargetExecBehavior(new ControlledBehavior(&m_log), 0), kNoErr);
        m_unit.reset(CreateKQOfKind(kStandardKQ, LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("Unit"), m_context, nullptr), nullptr));
        EXPECT_EQ(InitMinimalDataSpace(m_unit.get()), kNoErr);
        m_unit->m_execution.execState = kKQActive;
        AddKQToTestSet(m_unit.get());
    }
    ~PanelControl() override
    {
        // Clients leave while the unit and its observers still exist. The update queue hangs on
        // the header in the data block and must go before it, and the unit goes before its
        // context.
        while (!AllFPConnections().empty())
            Leave(0);
        DeleteAllFPObservers(m_unit.get());
        DisposeUpdateQueue(std::exchange(Header()->updateQueue, nullptr));
        DataSpaceDispose(std::exchange(m_unit->m_execution.dataBlock, nullptr));
        RemoveKQFromTestSet(m_unit.get());
        m_unit.reset();
        gMyComputerJQContext = nullptr;
        CloseJQContextObj(&m_context);
        m_main.RunPosted();
        Component<IFrontPanelExec>::Provide(nullptr);
        gFP.checksInactivity = true;
    }
    DSHeader* Header() const { return m_unit->m_execution.dataBlock->Header(); }

    // Shows the panel to a new client, and returns the client's connection.
    FPServerConnection& Show()
    {
        ConnectAndAskIn();
        FPServerConnection& connection = *AllFPConnections().back();
        // The first client gets reference 101, the second 102; Told checks that a message carries
        // the one of its client.
        EXPECT_EQ(AddRemoteFPObserver(m_unit.get(), connection, 0, uint32_t(100 + m_clients.size())), kNoErr);
        return connection;
    }
    // The place counts the connections that are left, while Told counts all clients that ever
    // came. When the first of three has left, the third is at place 1, but is still client 2 for
    // Told.
    void Leave(size_t place)
    {
        const FPServerConnectionPtr connection = AllFPConnections().at(place);
        RemoveRemoteFPObserver(m_unit.get(), *connection);
        LeaveRemotePanelMode(m_unit.get());
        connection->Close(kConnClosedErr);
    }
    // Returns the next message to a client about control of the panel, and its first argument.
    std::pair<int32_t, uint32_t> Told(size_t client)
    {
        const FPHeader header = m_clients.at(client)->Hear().header;
        EXPECT_EQ(header.serverRef, 101 + client);
        return {header.opCode, header.args[0]};
    }
    using News = std::pair<int32_t, uint32_t>;

    std::vector<std::string> m_log;
    AlignedTypes m_types;
    JQContext* m_context;
    std::unique_ptr<Gexon> m_unit;
};

}  // namespace

TEST_F(PanelControl, PassesOnToWhoeverHasWaitedLongest)
{
    FPServerConnection &first = Show(), &second = Show(), &third = Show();
    Gexon* const unit = m_unit.get();
    EXPECT_EQ(unit->m_remoteViewers, 3);
    EXPECT_TRUE(Header()->fpHeapStatus);

    EXPECT_EQ(RequestPanelControl(first, unit), kNoErr);
    // The argument of kFPControlGranted tells how a request went: 2 gives control, 1 makes the
    // client wait, and 0 refuses, as in WatchersOnly.
    EXPECT_EQ(Told(0), News(kFPControlGranted, 2));
    EXPECT_FALSE(GetLocalFPObserver(unit)->HasControl());
    PanelControlAccepted(first, unit);
    EXPECT_EQ(RequestPanelControl(third, unit), kNoErr);
    EXPECT_EQ(Told(2), News(kFPControlGranted, 1));
    EXPECT_EQ(Told(0), News(kFPControlTime, 300)) << "the client must be told its time limit, as others wait for control";
    // The second client thus asks two seconds after the third and has waited less, although it
    // connected earlier.
    AdvanceClock(2000);
    EXPECT_EQ(RequestPanelControl(second, unit), kNoErr);
    EXPECT_EQ(Told(1), News(kFPControlGranted, 1));

    Leave(0);
    EXPECT_EQ(Told(2), News(kFPControlGranted, 2));
    EXPECT_EQ(KQIsControlledByRemoteClient(unit)->GetConnection(), &third);
    PanelControlAccepted(third, unit);
    EXPECT_EQ(Told(2), News(kFPControlTime, 300));

    // This check comes within the limit and must send nothing. After another 301000 ms the limit
    // of 300 s is over, and the third client is asked to give up control.
    CheckControlTimeouts();
    AdvanceClock(301000);
    CheckControlTimeouts();
    EXPECT_EQ(Told(2), News(kFPGiveUpControl, 0));
    EXPECT_EQ(KQIsControlledByRemoteClient(unit)->GetConnection(), &third) << "the client must keep control until it gives it up";
    ReleasePanelControl(third, unit);
    EXPECT_EQ(Told(1), News(kFPControlGranted, 2));
    ReleasePanelControl(second, unit);
    // With nobody waiting, control falls back to the local observer.
    EXPECT_EQ(FindControllingFPObserver(unit), GetLocalFPObserver(unit));
    Leave(1);
    Leave(0);
    EXPECT_EQ(unit->m_remoteViewers, 0);
    EXPECT_FALSE(Header()->fpHeapStatus);
}

TEST_F(PanelControl, IsPassedOnInTheOrderOfRequestsWithinASecond)
{
    FPServerConnection &first = Show(), &second = Show(), &third = Show();
    Gexon* const unit = m_unit.get();
    const HeldClock clock;
    EXPECT_EQ(RequestPanelControl(first, unit), kNoErr);
    // Both orders are tried, so the order of connecting can't pass for the order of requests.
    for (FPServerConnection* const earlier : {&second, &third}) {
        FPServerConnection& later = earlier == &second ? third : second;
        EXPECT_EQ(RequestPanelControl(*earlier, unit), kNoErr);
        EXPECT_EQ(RequestPanelControl(later, unit), kNoErr);
        EXPECT_EQ(NextControlRequester(unit)->GetConnection(), earlier);
        // Withdraws both requests, so that the next round starts without any.
        for (FPServerConnection* const each : {&second, &third})
            FindRemoteFPObserver(unit, each)->SetFPObserverStatus(FPObserver::kWatches);
    }
}

TEST_F(PanelControl, IsTakenByAHostAndComesBackWhenHeIsGone)
{
    Gexon* const unit = m_unit.get();
    SetShownByHost(unit, true);
    FPServerConnection& client = Show();
    EXPECT_EQ(RequestPanelControl(client, unit), kNoErr);
    EXPECT_EQ(Told(0), News(kFPControlGranted, 2));
    ReassignPanelControl(unit, true, kTellsClient);
    EXPECT_EQ(Told(0), News(kFPControlLost, 0));
    // While the host has control, the client waits as it would behind another client, and gets it
    // once the host gives it up.
    EXPECT_EQ(RequestPanelControl(client, unit), kNoErr);
    EXPECT_EQ(Told(0), News(kFPControlGranted, 1));
    HostGivesUpControl(unit);
    EXPECT_EQ(Told(0), News(kFPControlGranted, 2));
    Leave(0);
    EXPECT_TRUE(Header()->fpHeapStatus) << "the panel was closed although the host still shows it";
    SetShownByHost(unit, false);
    EXPECT_EQ(UpdatePanelStatus(unit), kNoErr);
    EXPECT_FALSE(Header()->fpHeapStatus);
}

TEST_F(PanelControl, IsADebuggersWhenHeAsksAndNoClientHasIt)
{
    Gexon* const unit = m_unit.get();
    FPServerConnection debugger(gFP, 4711, {}, true);
    EXPECT_EQ(AddRemoteFPObserver(unit, debugger, 0, 1), kNoErr);
    // Control is with the local observer and not with a client, so the debugger gets it at once,
    // without PanelControlAccepted.
    GetLocalFPObserver(unit)->AcceptControlRight(true);
    (void)RequestPanelControl(debugger, unit);
    EXPECT_EQ(FindRemoteFPObserver(unit, &debugger)->GetStatus(), FPObserver::kTookControl);
    // The connection ends with this test, before the fixture's destructor runs, so its observer
    // must not outlive it.
    RemoveRemoteFPObserver(unit, debugger);
}

// -- What becomes of the unit

TEST_F(PanelControl, DoesNotWaitForPanelsThatNobodyShows)
{
    Gexon* const unit = m_unit.get();
    AddFPObserver(unit, new RemoteFPObserver({4711, 0, 1, true}));  // a debugger that shows the diagram
    // Set by hand as if the panel were loaded; the debugger's observer alone must not keep it so.
    Header()->fpHeapStatus = 1;
    HostShowsPanel(unit, false);
    EXPECT_FALSE(Header()->fpHeapStatus);
}

TEST_F(PanelControl, LeavesTheModeOfAUnitAsItWas)
{
    Gexon* const unit = m_unit.get();
    EXPECT_TRUE(NeedLocalFPObserver(unit));
    for (const KQInstrState before : {kKQRunMode, kKQEditing}) {
        unit->m_execution.execState = kKQIdle;
        unit->m_instrState = before;
        Show();  // the debugger's observer doesn't change this
        Leave(0);
        EXPECT_EQ(unit->m_instrState, before);
        EnterRemotePanelMode(unit);
        EXPECT_EQ(unit->m_instrState, kKQRunMode);
        // If this call noted the mode again, it would note kKQRunMode, and a unit that began in
        // kKQEditing would not return to it at the end.
        EnterRemotePanelMode(unit);  // a second client asks for the panel before the first has got it
        Show();
        Leave(0);
        EXPECT_EQ(unit->m_instrState, before);
    }
}

// -- Clients that may look only

namespace {
struct WatchersOnly : PanelControl {
    // The rule lets everybody look, but lacks the c that grants control in the rule of
    // PanelControlByName.
    WatchersOnly() : PanelControl("WebServer.TcpAccess=+*\n") {}
};
}  // namespace

TEST_F(WatchersOnly, DontGetControl)
{
    FPServerConnection& client = Show();
    EXPECT_EQ(RequestPanelControl(client, m_unit.get()), kNoErr);
    EXPECT_EQ(Told(0), News(kFPControlGranted, 0));
    EXPECT_TRUE(GetLocalFPObserver(m_unit.get())->HasControl());
}

namespace {
struct PanelControlByName : PanelControl {
    PanelControlByName() : PanelControl("WebServer.TcpAccess=\"c+viewer.example\"\n") {}
    ~PanelControlByName() override { gHostNames = m_names; }

    // Static because the lambdas below capture nothing and so have no object to count in.
    static inline int32_t s_lookUps = 0;

private:
    const HostNames m_names = std::exchange(gHostNames, {[](uint32_t) { return s_lookUps++, std::string("viewer.example"); },
                                                         [](const std::string&) { return s_lookUps++, std::vector<uint32_t>{0x7F000001}; }});
};
}  // namespace

// Looking up a name may take seconds, during which the main loop couldn't serve other clients.
TEST_F(PanelControlByName, LooksForNamesOnlyAsAClientConnects)
{
    FPServerConnection& client = Show();
    // Connecting may look up names, so the count starts after it.
    s_lookUps = 0;
    EXPECT_EQ(RequestPanelControl(client, m_unit.get()), kNoErr);
    EXPECT_EQ(Told(0), News(kFPControlGranted, 2));
    EXPECT_EQ(s_lookUps, 0);
}

TEST_F(PanelControl, LastsAsLongWhenSomebodySetsTheClock)
{
    FPServerConnection &first = Show(), &second = Show();
    Gexon* const unit = m_unit.get();
    EXPECT_EQ(RequestPanelControl(first, unit), kNoErr);
    PanelControlAccepted(first, unit);
    // A time limit is set only when others wait, so the second client has to ask.
    EXPECT_EQ(RequestPanelControl(second, unit), kNoErr);
    // Only the time of day jumps, not the time that AdvanceClock moves, so the limit isn't over.
    SetTimeOfDay(7200);
    CheckControlTimeouts();
    EXPECT_EQ(FindRemoteFPObserver(unit, &first)->GetStatus(), FPObserver::kTookControl);
    SetTimeOfDay(-7200);
    // Now 301 s have passed, 1 s more than the limit, whatever the time of day says.
    AdvanceClock(301000);
    CheckControlTimeouts();
    EXPECT_EQ(FindRemoteFPObserver(unit, &first)->GetStatus(), FPObserver::kIsToGiveUp);
}

namespace {
struct PanelControlByRule : PanelControl {
    // Gives clients 30 s for the panel of Unit, where the other tests get 300 s.
    PanelControlByRule() : PanelControl("WebServer.KqAccess=\"30+Unit\"\n") {}
};
}  // namespace

TEST_F(PanelControlByRule, LastsInClonesAsTheRuleForTheirOriginalSays)
{
    const auto identity = [this](const char* name) { return LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName(name), m_context, nullptr); };
    const std::unique_ptr<Gexon> original(CreateKQOfKind(kStandardKQ, identity("Unit"), nullptr));
    // The name Unit:1 isn't the one in the rule, so the 30 below has to come from the original.
    m_unit->m_identity = identity("Unit:1");
    m_unit->m_clone.original = original.get();
    m_unit->m_flags3 |= kKQClone;

    FPServerConnection &first = Show(), &second = Show();
    EXPECT_EQ(RequestPanelControl(first, m_unit.get()), kNoErr);
    EXPECT_EQ(Told(0), News(kFPControlGranted, 2));
    EXPECT_EQ(RequestPanelControl(second, m_unit.get()), kNoErr);
    EXPECT_EQ(Told(0), News(kFPControlTime, 30));

    // The original is deleted as the test ends, before the fixture's destructor runs. Clients and
    // observers therefore go while it still exists, and then the unit stops being a clone.
    Leave(1);
    Leave(0);
    DeleteAllFPObservers(m_unit.get());
    m_unit->m_flags3 &= ~kKQClone;
}
