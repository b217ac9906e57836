#include "remotecall/ServerParamVectorRequest.h"
#include "core/DebugStream.h"
#include "objects/JQObjClasses.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "types/kinds/refnums/TDRefnum.h"
#include "types/kinds/RefVisitor.h"

enum ClassId : int32_t { kAppClass = 1, kUnitClass = 2, kProjectClass = 74, kTargetClass = 91 };

void ServerParamVectorRequest::ReadAddressee(TCPPacketInflateHelper& reader)
{
    const bool isNew = GetPeerVersion() > kLastOldTypeDescriptorsVersion;
    m_ref = m_addressee != Addressee::kApp || isNew ? reader.ReadLong() : 0;
    if (m_addressee == Addressee::kApp)
        m_classId = kAppClass;
    else
        m_classId = m_addressee != Addressee::kUnit || isNew ? int32_t(reader.ReadLong()) : int32_t(kUnitClass);
}

uint32_t ServerParamVectorRequest::Ref() const
{
    if (m_ref || m_addressee != Addressee::kApp)
        return m_ref;
    const auto connection = ResolveConnection();
    return connection ? connection->GetAppRefnum() : 0;
}

// What the client has been given is released when he leaves.
static MgErr Retain(ServerConnection& connection, const TDR& type, uint32_t ref)
{
    switch (TDRJQObjDAZu(TDRRefnum(type).GetDAZu()).GetClassID()) {
    case kUnitClass: return connection.AddKQRef(ref);
    case kAppClass: return connection.AddAppRef(ref);
    case kProjectClass: return connection.AddProjRef(ref);
    case kTargetClass: return connection.AddTargetRef(ref);
    default: return connection.AddObjRef(ref);
    }
}

MgErr ServerParamVectorRequest::RetainRefs()
{
    const auto connection = ResolveConnection();
    MgErr err = kNoErr;
    for (int32_t i = 0; connection && i < m_vector.Count() && !err; i++) {
        const JQObjParamRec& entry = m_vector.Entries()[i];
        if (entry.data && entry.flags & kParamIsRead && HandsOutRefs(entry))
            err = VisitAllObjRefs(entry.type, entry.data, [&](const TDR& type, const uint32_t* ref) { return Retain(*connection, type, *ref); });
    }
    if (err)
        DBG_REPORT(kDPrintf, "MethRetainServerObjRefs:VisitAllObjRefs returned err " << err);
    return err;
}

MgErr ServerParamVectorRequest::Answer()
{
    const MgErr err = RetainRefs();
    return err ? err : ReturnRequest();
}

bool ServerParamVectorRequest::ExecuteSelf()
{
    if (!ResolveConnection())
        return false;
    MgErr err = PerformRequest();
    if (err == kDoneLaterErr)
        return true;
    const bool hasText = err;
    err = err ? err : Answer();
    if (err) {
        SetError(err);
        RespondWithError(hasText ? m_errorText : nullptr);
    }
    return false;
}

void ServerParamVectorRequest::AnsweredLater(const AsyncRef& async)
{
    const std::unique_ptr<ServerParamVectorRequest> ending(this);
    StdStringToPStr(async.eStr, m_errorText);
    const MgErr err = async.err ? async.err : Answer();
    if (!err)
        return;
    SetError(err);
    RespondWithError(async.err ? m_errorText : nullptr);
}
