// A client that operates a panel may send changes of its unit in the form that debuggers use, if it knows the unit's number from a debugger.
#include "engine/support/DebuggedRemotely.h"
#include "engine/support/PanelClients.h"
#include "exec/mirror/RemoteKQObjMethods.h"

using namespace fq::jq::remoteobject;

namespace {

// Checks which changes the engine accepts from a client that operates a panel. Those that would
// affect other users of the unit must have no effect, while setting a value and starting the unit
// must work. SetUp gets the unit's number through a short debugger connection, Operate brings in a
// client with control, and Change sends a method with its arguments. The tests then look at the
// unit itself in this process.
class ViewerRights : public DebuggedRemotely<PanelClientsOfTheEngine> {
protected:
    ViewerRights() : DebuggedRemotely("RTTarget.LaunchAppAtBoot=True\n") {}

    void SetUp() override
    {
        DebuggedRemotely::SetUp();
        m_unit = Load("doubles.kq");
        m_unit->SetPurgeability(false);
        m_number = AskForNumber();
    }
    static uint32_t AskForNumber()
    {
        // The place in the download's data of the word that Change later sends as the unit's
        // number.
        constexpr size_t kExecution = 145;
        // Lives only in this function, so the debugger is disconnected again before a panel client
        // comes.
        PanelClient debugger(PortForDebuggers(), [](const auto& done) { RunUntil(done); });
        EXPECT_EQ(debugger.AskIn(), kNoErr);
        debugger.Say(kFPDbgKQsRequest);
        return WordAt(HearUntil(debugger, kFPKQDownload).data, kExecution);
    }
    // Connects a client that operates the panel.
    PanelClient& Operate(uint32_t* ref)
    {
        PanelClient& client = Connect();
        *ref = Show(client, "doubles.kq");
        client.SayOf(*ref, kFPRequestControl);
        EXPECT_EQ(HearUntil(client, kFPControlGranted).header.args[0], 2u);
        client.SayOf(*ref, kFPControlAccepted);
        return client;
    }
    // Sends the change in both forms that exist.
    void Change(PanelClient& client, uint32_t method, const std::string& words) const
    {
        const std::string change = Word(method) + Word(0) + words;
        client.Say(kFPAsyncMethodCall, Word(m_number) + change);
        client.Say(kFPTransactionCommit, Word(kGenericTxID) + Word(0) + Word(m_number) + Word(1) + change);
        // Once the reply is here, the engine has dealt with both messages, so a test can check at
        // once that nothing has changed.
        client.Say(kFPPing);
        (void)HearUntil(client, kFPPingReply);
    }
    void ExpectTotal(int32_t total)
    {
        // Gives up after a while, so that a wrong total is reported by the check below with its
        // value.
        RunForAWhileUntil([=, this] { return Get(m_unit, 1) == total; });
        EXPECT_EQ(Get(m_unit, 1), total);
    }

    Gexon* m_unit = nullptr;
    uint32_t m_number = 0;
};

}  // namespace

TEST_F(ViewerRights, LeaveTheUnitToOthersAsItWas)
{
    const KQExecutionInterface& execution = m_unit->m_execution;
    uint32_t ref = 0;
    PanelClient& client = Operate(&ref);
    Change(client, kSetKQExecStatePrivate, Word(0) + Word(kKQIdle) + Word(1) + Word(0) + Word(0) + Word(0));
    ASSERT_EQ(execution.GetKQExecState(), kKQIdle);
    Change(client, kSetSubKQNotReservablePrivate, Word(1));
    ASSERT_FALSE(execution.IsSubKQNotReservable());
    Change(client, kIncDecReservedCountPrivate, Word(1) + Word(0));
    ASSERT_EQ(execution.reservedCount, 0);
    Change(client, kSetSuspendOnCallPrivate, Word(1));
    ASSERT_FALSE(execution.IsSuspendOnCall());
    // Frees control, as Operate expects the next client to get it at once. The reference to the
    // first client is invalid from here on.
    m_clients.clear();

    PanelClient& next = Operate(&ref);
    // The next client works as if nothing had happened: it sets 5, and the unit doubles that to
    // 10.
    next.SayOf(ref, kFPSetControlValues, Word(5), {0, 4, 0});
    next.SayOf(ref, kFPRun);
    ExpectTotal(10);
}

TEST_F(ViewerRights, AreEnoughToOperateIt)
{
    uint32_t ref = 0;
    PanelClient& client = Operate(&ref);
    // The last two words are the size of the value, 4 bytes, and the value 21, which the unit
    // doubles to 42. It has to be there before the unit is started below.
    Change(client, kUpdateDCOFromOpData, Word(0) + Word(4) + Word(21));
    Change(client, kSignalFPActivityPrivate, Word(0));
    Change(client, kGoPrivate, "");
    ExpectTotal(42);
}
