#include "host/RTRChannel.h"
#include "core/DebugStream.h"
#include "host/RTProtocol.h"

using namespace fq::jq::remoteobject;

// What is sent stays as it is while it waits: the caller may go on with his.

static MgErr Queue(RTProtocol* protocol, int32_t opCode, CountedPtr<RTransaction> transaction, CountedPtr<AsyncMethod> method, uint32_t target)
{
    MsgInfo message;
    RTMsgInfoInit(protocol->Context(), &message, opCode, nullptr, protocol);
    message.transaction = std::move(transaction);
    message.method = std::move(method);
    message.methodTarget = target;
    return RTProtocolQueueMessage(protocol, message);
}

MgErr RTRChannel::SendCommit(const RTransaction& transaction)
{
    if (!m_protocol->HasHost() || transaction.Methods().empty())
        return kNoErr;
    if (!transaction.ServerRef()) {
        DBG_REPORT(kDWarn, "Misssing targetRef in RJQCommitTransaction");
        return kNoErr;
    }
    return Queue(m_protocol, kOpRTransaction, new RTransaction(transaction), nullptr, 0);
}

MgErr RTRChannel::SendCommit(uint32_t serverRef, const AsyncMethod& method)
{
    return m_protocol->HasHost() ? Queue(m_protocol, kOpRAsyncMethod, nullptr, method.Clone(), serverRef) : kNoErr;
}
