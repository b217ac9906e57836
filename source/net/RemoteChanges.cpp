/*
 * Serializes changes of remote objects, recognizes updates that repeat one another, and takes
 * received changes from a reader to commit them. KeyOfUpdate gives a cheap hash for finding
 * candidates, and IsSameUpdate then compares them in full. On the receiving side, an object in the
 * debugger state is changed only if the sending channel observes it, except where the engine is
 * set to a single channel.
 */
#include "net/RemoteChanges.h"
#include "config/ConfigManager.h"
#include "exec/mirror/RemoteKQObjMethods.h"
#include "text/streams/BinDataWriter.h"

using namespace fq::jq::remoteobject;

static uint32_t KeyOfElement(const RMethod& method)
{
    const auto* const change = dynamic_cast<const RemoteKQMethod*>(&method);
    // The factor is odd, so different first arguments give different products modulo 2^32: 1 gives
    // 0x9E3779B1 and 2 gives 0x3C6EF362.
    return method.ID() + (change ? uint32_t(change->Arguments()[0]) * 0x9E3779B1 : 0);
}

uint32_t KeyOfUpdate(const RTransaction* transaction)
{
    if (!transaction || transaction->TxID() != kUpdateDCOValueRtxID || transaction->Methods().empty())
        return 0;
    // Setting the lowest bit keeps the key apart from 0, which means that this is no such update.
    // Thus 0x10 and 0x11 both become 0x11, and only the first method counts, so equal keys don't
    // prove equal updates.
    return (KeyOfElement(*transaction->Methods().front()) ^ transaction->ServerRef()) | 1;
}

uint32_t KeyOfUpdate(uint32_t target, const AsyncMethod* method)
{
    return method && method->ID() == kUpdateDCOFromExecData ? (KeyOfElement(*method) ^ target) | 1 : 0;
}

bool IsSameUpdate(const RTransaction* queued, const RTransaction* newer)
{
    return queued && newer && queued->TxID() == kUpdateDCOValueRtxID && newer->TxID() == kUpdateDCOValueRtxID && *queued == *newer;
}

bool IsSameUpdate(const AsyncMethod* queued, const AsyncMethod* newer)
{
    return queued && newer && queued->ID() == kUpdateDCOFromExecData && *queued == *newer;
}

void WriteChange(BinDataWriter& writer, const RTransaction& transaction, const RChannel* channel)
{
    transaction.Flatten(writer, RemoteObj::Find(transaction.ServerRef(), transaction.Domain()), channel);
}

void WriteChange(BinDataWriter& writer, uint32_t target, const AsyncMethod& method, const JQContext* context, const RChannel* channel)
{
    RemoteObj* const object = RemoteObj::Find(target, reinterpret_cast<uint32_t>(context));
    // The target goes first, because TakeMethod reads it before it unflattens the method.
    writer.WriteU32(target);
    method.Serialize(writer, object, channel);
}

// Marks in a running unit come only from who observes its debugger: what he leaves behind is forgotten when he goes.
static bool MayChange(RemoteObj* object, RChannel& channel)
{
    constexpr uint32_t kDebuggerState = MakeQuadChar("DBGS");
    return !object || !object->IsServer() || !object->InheritsFrom(kDebuggerState) || object->ObservedByRChannel(&channel);
}

MgErr ReceivedChanges::TakeTransaction()
{
    // Read once, at the first transaction; a later change of the setting has no effect on a
    // running engine.
    static const bool hasOneChannel = [] {
        int32_t on = 0;
        (void)CfgGetDefault(kCfgBool, "RemoteObjHasOneRemoteChannel", &on);
        return on;
    }();
    CallReturned result;
    if (hasOneChannel)
        return RTransaction::ExecuteFlattened(m_domain, m_reader, nullptr, &result);
    CountedPtr<RTransaction> transaction;
    if (const MgErr err = RTransaction::UnFlatten(m_domain, m_reader, &transaction))
        return err;
    if (transaction->Methods().empty())
        return kNoErr;
    if (!MayChange(RemoteObj::Find(transaction->ServerRef(), m_domain), m_channel))
        return kArgErr;
    return m_channel.ReceiveCommit(*transaction, m_channel.GetSelfRef());
}

MgErr ReceivedChanges::TakeMethod()
{
    const uint32_t target = m_reader.ReadU32();
    CountedPtr<RMethod> method;
    if (MgErr err = RMethodDeSerializers::QueryUnFlatten(m_reader, &method))
        return err;
    const auto* const async = dynamic_cast<const AsyncMethod*>(method.Get());
    RemoteObj* const object = async ? RemoteObj::Find(target, m_domain) : nullptr;
    if (!MayChange(object, m_channel))
        return kArgErr;
    // If the target isn't found, the method is dropped and the result is still kNoErr. Only a
    // method that isn't asynchronous gives kArgErr here.
    if (object)
        object->Commit(*async, m_channel.GetSelfRef());
    return async ? kNoErr : kArgErr;
}
