#include "host/connection/RTRChannel.h"
#include "config/ConfigManager.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "host/connection/RTProtocol.h"
#include "text/streams/BinDataReader.h"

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

// -- From the host

namespace {

// The data of the message, and whom they are for.
class Received {
public:
    explicit Received(const RTConnection& connection)
        : m_input(connection.Tail().data(), uint32_t(connection.Tail().size())), m_domain(reinterpret_cast<uint32_t>(connection.Context())),
          m_channel(*connection.Protocol()->RemoteChannel())
    {
    }

    BinDataReader& Reader() { return m_reader; }

    MgErr TakeTransaction()
    {
        static const bool hasOneChannel = [] {
            int32_t on = 0;
            (void)CfgGetDefault(kCfgBool, "RemoteObjHasOneRemoteChannel", &on);
            return on;
        }();
        CallReturned result;
        return hasOneChannel ? RTransaction::ExecuteFlattened(m_domain, m_reader, nullptr, &result)
                             : m_channel.ReceiveCommit(m_domain, m_reader, m_channel.GetSelfRef());
    }

    MgErr TakeMethod()
    {
        const uint32_t target = m_reader.ReadU32();
        CountedPtr<RMethod> method;
        if (MgErr err = RMethodDeSerializers::QueryUnFlatten(m_reader, &method))
            return err;
        const auto* const async = dynamic_cast<const AsyncMethod*>(method.Get());
        if (RemoteObj* const object = async ? RemoteObj::Find(target, m_domain) : nullptr)
            object->Commit(*async, m_channel.GetSelfRef());
        return async ? MgErr(kNoErr) : kArgErr;
    }

private:
    MemInputBuf m_input;
    BinDataReader m_reader{&m_input, GetNonSwappingEndianizer()};
    const uint32_t m_domain;
    RChannel& m_channel;
};

}  // namespace

template <class Take> static void Receive(const RTConnection& connection, Take take)
{
    if (const MgErr err = CodeOf([&] {
            Received received(connection);
            return take(received);
        }))
        DBG_REPORT(kDWarnInternal, "A change from the host could not be carried out: " << err);
}

void ReceiveTransaction(RTConnection& connection)
{
    Receive(connection, [](Received& received) { return received.TakeTransaction(); });
}

void ReceiveTxList(RTConnection& connection)
{
    Receive(connection, [](Received& received) {
        MgErr err = kNoErr;
        for (uint32_t left = received.Reader().ReadU32(); left && !err; left--)
            err = received.TakeTransaction();
        return err;
    });
}

void ReceiveAsyncMethod(RTConnection& connection)
{
    Receive(connection, [](Received& received) { return received.TakeMethod(); });
}
