#include "panels/connection/RDRChannel.h"
#include "core/DebugStream.h"
#include "panels/serving/FPServerConnection.h"

using namespace fq::jq::remoteobject;

// Copies the transaction, because it must not change while it waits to be sent, and the caller may change its own. States are left out:
// clients get them in separate messages.
static CountedPtr<RTransaction> CopyForClients(const RTransaction& transaction)
{
    constexpr uint32_t kStateMethod = 22;
    if (transaction.TxID() != kSetKQExecStateRTxID)
        return new RTransaction(transaction);
    CountedPtr<RTransaction> copy(new RTransaction(transaction.Domain(), transaction.TxID(), transaction.ServerRef(), transaction.LockUI()));
    for (const auto& method : transaction.Methods())
        if (method->ID() != kStateMethod)
            copy->Add(method);
    return copy;
}

MgErr RDRChannel::SendCommit(const RTransaction& transaction)
{
    const FPServerConnectionPtr connection = HeldFPConnection(m_connection);
    if (!connection || transaction.Methods().empty())
        return kNoErr;
    if (!transaction.ServerRef()) {
        DBG_REPORT(kDWarn, "Misssing targetRef in RJQCommitTransaction");
        return kNoErr;
    }
    FPMsgInfo message(kFPTransactionCommit);
    message.transaction = CopyForClients(transaction);
    return message.transaction->Methods().empty() ? kNoErr : connection->SendPacket(std::move(message));
}

MgErr RDRChannel::SendCommit(uint32_t serverRef, const AsyncMethod& method)
{
    const FPServerConnectionPtr connection = HeldFPConnection(m_connection);
    if (!connection)
        return kNoErr;
    FPMsgInfo message(kFPAsyncMethodCall);
    message.method = method.Clone();
    message.methodTarget = serverRef;
    return connection->SendPacket(std::move(message));
}

void RDRChannel::MissesChange(MgErr why)
{
    if (const FPServerConnectionPtr connection = HeldFPConnection(m_connection))
        connection->EndSoon(why);
}
