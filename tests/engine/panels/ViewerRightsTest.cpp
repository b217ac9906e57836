// Who operates a panel can also send changes of its unit as debuggers do. He isn't told the unit's number for them, but it is a small one.
#include "engine/support/PanelClients.h"
#include "exec/mirror/RemoteKQObjMethods.h"

using namespace fq::jq::remoteobject;

namespace {

class ViewerRights : public PanelClientsOfTheEngine {
protected:
    static constexpr uint32_t kMostNumbers = 400;

    // A client who operates the panel.
    PanelClient& Operate(uint32_t* ref)
    {
        PanelClient& client = Connect();
        *ref = Show(client, "doubles.kq");
        client.SayOf(*ref, kFPRequestControl);
        EXPECT_EQ(HearUntil(client, kFPControlGranted).header.args[0], 2u);
        client.SayOf(*ref, kFPControlAccepted);
        return client;
    }
    static void Await(PanelClient& client)
    {
        client.Say(kFPPing);
        (void)HearUntil(client, kFPPingReply);
    }
    // In both forms that such changes have.
    static void Change(PanelClient& client, uint32_t method, const std::string& words)
    {
        const std::string change = Word(method) + Word(0) + words;
        for (uint32_t number = 1; number <= kMostNumbers; number++) {
            client.Say(kFPAsyncMethodCall, Word(number) + change);
            client.Say(kFPTransactionCommit, Word(kGenericTxID) + Word(0) + Word(number) + Word(1) + change);
            if (number % 50 == 0)
                Await(client);
        }
    }
};

}  // namespace

TEST_F(ViewerRights, LeaveTheUnitToOthersAsItWas)
{
    Gexon* const unit = Load("doubles.kq");
    unit->SetPurgeability(false);
    const KQExecutionInterface& execution = unit->m_execution;
    uint32_t ref = 0;
    PanelClient& client = Operate(&ref);
    Change(client, kSetKQExecStatePrivate, Word(0) + Word(kKQIdle) + Word(1) + Word(0) + Word(0) + Word(0));
    EXPECT_EQ(execution.GetKQExecState(), kKQIdle);
    Change(client, kSetSubKQNotReservablePrivate, Word(1));
    EXPECT_FALSE(execution.IsSubKQNotReservable());
    Change(client, kIncDecReservedCountPrivate, Word(1) + Word(0));
    EXPECT_EQ(execution.reservedCount, 0);
    Change(client, kSetSuspendOnCallPrivate, Word(1));
    EXPECT_FALSE(execution.IsSuspendOnCall());
    m_clients.clear();

    PanelClient& next = Operate(&ref);
    next.SayOf(ref, kFPSetControlValues, Word(5), {0, 4, 0});
    next.SayOf(ref, kFPRun);
    RunForAWhileUntil([=] { return Get(unit, 1) == 10; });
    EXPECT_EQ(Get(unit, 1), 10);
}

TEST_F(ViewerRights, AreEnoughToOperateIt)
{
    Gexon* const unit = Load("doubles.kq");
    uint32_t ref = 0;
    PanelClient& client = Operate(&ref);
    ASSERT_LE(unit->m_execution.ServerRef(), kMostNumbers) << "else the other test tries too few";
    Change(client, kUpdateDCOFromOpData, Word(0) + Word(4) + Word(21));
    Change(client, kSignalFPActivityPrivate, Word(0));
    Change(client, kGoPrivate, "");
    RunForAWhileUntil([=] { return Get(unit, 1) == 42; });
    EXPECT_EQ(Get(unit, 1), 42);
}
