#include "host/connection/RTRChannel.h"
#include "components/PostWork.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/mirror/RemoteKQObj.h"
#include "exec/mirror/RemoteKQObjMethods.h"
#include "host/connection/RTProtocol.h"
#include "panels/updates/MirrorNotices.h"
#include "panels/updates/RemoteChanges.h"
#include "text/streams/BinDataReader.h"
#include <memory>
#include <vector>

using namespace fq::jq::remoteobject;

// Queues a change. The caller passes a copy, because the change must stay as it is until it is sent.

static MgErr Queue(RTProtocol* protocol, RTOpCode opCode, CountedPtr<RTransaction> transaction, CountedPtr<AsyncMethod> method, uint32_t target)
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

void RTRChannel::MissesChange(MgErr why)
{
    if (const auto connection = HeldConnection(m_protocol))
        connection->EndSoon(why);
}

// -- From the host

// Sends the value that the host has just set back to it, because an older value may still be on its way and would replace the host's own.
static void TellAgain(const RTConnection& connection, const ValueOfElement& value)
{
    if (!connection.toldValues.MayComeStill(value.ref, value.element))
        return;
    auto* const unit = dynamic_cast<RemoteKQObj*>(RemoteObj::Find(value.ref, reinterpret_cast<uint32_t>(connection.Context())));
    if (unit)
        TellHostOfOperateValue(unit->OwnerKQ(), value.element, connection.Protocol()->RemoteChannel());
}

template <class Take> static void Receive(const RTConnection& connection, std::span<const uint8_t> data, Take take)
{
    if (const MgErr err = CodeOf([&] {
            ReceivedChanges received(data, connection.Context(), *connection.Protocol()->RemoteChannel());
            const MgErr err = take(received);
            for (const ValueOfElement& value : received.Values())
                TellAgain(connection, value);
            return err;
        })) {
        DBG_REPORT(kDWarnInternal, "A change from the host could not be carried out: " << err);
        OrThrow(err == kMemErr ? err : kNoErr);  // throws if memory was short, because the host would believe that its change was made
    }
}

void ReceiveTransaction(RTConnection& connection)
{
    Receive(connection, connection.Tail(), [](ReceivedChanges& received) { return received.TakeTransaction(); });
}

void ReceiveTxList(RTConnection& connection)
{
    Receive(connection, connection.Tail(), [](ReceivedChanges& received) {
        MgErr err = kNoErr;
        for (uint32_t left = received.Reader().ReadU32(); left && !err; left--)
            err = received.TakeTransaction();
        return err;
    });
}

namespace {

struct PostedRun {
    std::shared_ptr<RTConnection> connection;
    std::vector<uint8_t> method;
};

}  // namespace

static void TakeMethod(const RTConnection& connection, std::span<const uint8_t> data)
{
    Receive(connection, data, [](ReceivedChanges& received) { return received.TakeMethod(); });
}

static void RunPosted(std::unique_ptr<PostedRun> run)
{
    if (!run->connection->Protocol())
        return;
    if (const MgErr err = CodeOf([&] { TakeMethod(*run->connection, run->method); }))
        run->connection->EndSoon(err);
}

static bool IsRun(std::span<const uint8_t> method)
{
    MemInputBuf input(method.data(), uint32_t(method.size()));
    BinDataReader reader(&input, GetNonSwappingEndianizer());
    (void)reader.ReadU32();  // the unit
    return reader.ReadU32() == kGoPrivate && !reader.GetError();
}

// A unit can take long to prepare its run. So runs begin after the command: the host's next command is read meanwhile, and may stop the unit.
void ReceiveAsyncMethod(RTConnection& connection)
{
    const std::span<const uint8_t> method = connection.Tail();
    if (!IsRun(method))
        return TakeMethod(connection, method);
    OrThrow(PostWork<RunPosted>({}, std::make_unique<PostedRun>(std::static_pointer_cast<RTConnection>(connection.shared_from_this()),
                                                                std::vector<uint8_t>(method.begin(), method.end()))));
}
