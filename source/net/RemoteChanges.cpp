#include "net/RemoteChanges.h"
#include "config/ConfigManager.h"
#include "exec/mirror/RemoteKQObjMethods.h"
#include "text/streams/BinDataWriter.h"

using namespace fq::jq::remoteobject;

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
    writer.WriteU32(target);
    method.Serialize(writer, object, channel);
}

MgErr ReceivedChanges::TakeTransaction()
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

MgErr ReceivedChanges::TakeMethod()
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
