#include "remotecall/ServerParamVectorRequest.h"
#include "remotecall/TheirObjects.h"
#include "components/IAppServerExec.h"
#include "core/DebugStream.h"
#include "net/AccessQuestions.h"
#include "server/JQTargetRef.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "types/kinds/refnums/TDRefnum.h"
#include "types/kinds/RefVisitor.h"

void ServerParamVectorRequest::ReadAddressee(TCPPacketInflateHelper& reader)
{
    const bool isNew = GetPeerVersion() > kLastOldTypeDescriptorsVersion;
    m_ref = m_addressee != Addressee::kApp || isNew ? reader.ReadLong() : 0;
    if (m_addressee == Addressee::kApp)
        m_classId = kClassApplication;
    else
        m_classId = m_addressee != Addressee::kUnit || isNew ? int32_t(reader.ReadLong()) : int32_t(kClassUnit);
    SetError(CheckAddressee());
}

MgErr ServerParamVectorRequest::CheckAddressee() const
{
    const auto connection = ResolveConnection();
    const auto holds = [&](ServerConnection::RefKind kind) { return connection && connection->Holds(kind, m_ref); };
    switch (m_addressee) {
    case Addressee::kApp: return !m_ref || holds(ServerConnection::kAppRefs) ? kNoErr : kBadAppRefErr;
    case Addressee::kUnit: return holds(ServerConnection::kKQRefs) ? kNoErr : kBadKQRefErr;
    case Addressee::kTarget: return holds(ServerConnection::kTargetRefs) ? kNoErr : kBadObjRefErr;
    case Addressee::kProject: return kNoErr;  // projects aren't served
    default: return holds(ServerConnection::kObjRefs) ? kNoErr : kBadObjRefErr;
    }
}

uint32_t ServerParamVectorRequest::Ref() const
{
    if (m_ref || m_addressee != Addressee::kApp)
        return m_ref;
    const auto connection = ResolveConnection();
    return connection ? connection->GetAppRefnum() : 0;
}

Caller ServerParamVectorRequest::Client()
{
    const auto connection = ResolveConnection();
    return {.mayBeHost = m_mayBeHost.value_or(false), .machine = connection ? connection->Peer().ip : 0, .cameBy = Context(), .refnums = this};
}

static int32_t ClassOf(const TDR& refnum) { return TDRJQObjDAZu(TDRRefnum(refnum).GetDAZu()).GetClassID(); }

// Checks the references among the parameters: as with the addressee, the client must have received them from this engine. Unknown
// references inside variants are no error, and are set to 0.
MgErr ServerParamVectorRequest::CheckRefs(ServerConnection& connection)
{
    MgErr err = kNoErr;
    for (int32_t i = 0; i < m_vector.Count() && !err; i++) {
        const JQObjParamRec& entry = m_vector.Entries()[i];
        if (!entry.data || entry.flags & kParamIsRead)
            continue;
        err = VisitAllObjRefs(entry.type, entry.data,
                              [&](const TDR& type, const uint32_t* ref) { return connection.Received(type, *ref) ? kNoErr : kBadObjRefErr; });
        (void)VisitAllObjRefs(entry.type, entry.data, [&](const TDR& type, uint32_t* ref) { return *ref = connection.Received(type, *ref), kNoErr; },
                              kAlsoInVariants);
    }
    return err;
}

void ServerParamVectorRequest::ReadVector(TCPPacketInflateHelper& reader, ParamVector::Kind kind, int32_t countOrAny,
                                          const ParamVector::TypeOf& typeOf)
{
    const auto connection = ResolveConnection();
    if (!connection)
        return SetError(kConnClosedErr), reader.SkipRest();
    reader.ExchangeRefnums(connection.get());
    const TheirObjects objects(reader);
    const MgErr err = m_vector.Read(reader, connection->sentTypes, kind, GetPeerVersion(), countOrAny, countOrAny, typeOf);
    SetError(err ? err : CheckRefs(*connection));
    if (Error())
        reader.SkipRest();
}

uint32_t ServerParamVectorRequest::Received(const TDR& refnumType, uint32_t refnum)
{
    const auto connection = ResolveConnection();
    return connection ? connection->Received(refnumType, refnum) : 0;
}

uint32_t ServerParamVectorRequest::Sent(const TDR& refnumType, uint32_t refnum)
{
    const auto connection = ResolveConnection();
    return connection ? connection->Sent(refnumType, refnum) : 0;
}

template <class Visit> MgErr ServerParamVectorRequest::VisitOutputs(Visit visit)
{
    MgErr err = kNoErr;
    for (int32_t i = 0; i < m_vector.Count() && !err; i++) {
        const JQObjParamRec& entry = m_vector.Entries()[i];
        if (entry.data && entry.flags & kParamIsRead && HandsOutRefs(entry))
            err = VisitAllObjRefs(entry.type, entry.data,
                                  [&](const TDR& type, uint32_t* ref) { return visit(ServerConnection::KindOf(ClassOf(type)), ref); });
    }
    return err;
}

// -- References in the reply. A client gets a reference only if its application admits the client

const JQContext* ServerParamVectorRequest::NextToAsk(const ServerConnection& connection)
{
    const JQContext* next = nullptr;
    (void)VisitOutputs([&](ServerConnection::RefKind kind, const uint32_t* ref) {
        const JQContext* const application = ApplicationOf(ServerConnection::ContextOf(kind, *ref));
        if (application && application != ApplicationOf(connection.Context()) && !std::ranges::count(m_admissions, application, &Admission::application))
            next = application;
        return kNoErr;
    });
    return next;
}

bool ServerParamVectorRequest::IsAdmitted(ServerConnection::RefKind kind, uint32_t ref) const
{
    const auto found = std::ranges::find(m_admissions, ApplicationOf(ServerConnection::ContextOf(kind, ref)), &Admission::application);
    return found == m_admissions.end() || found->isAllowed;
}

MgErr ServerParamVectorRequest::RetainRefs(ServerConnection& connection)
{
    bool hasRefused = false;
    const MgErr err = VisitOutputs([&](ServerConnection::RefKind kind, uint32_t* ref) {
        const MgErr err = connection.Add(kind, *ref);
        if (!err && !IsAdmitted(kind, *ref)) {
            connection.GiveBack(kind, std::exchange(*ref, 0));
            hasRefused = true;
        }
        return err;
    });
    if (err)
        DBG_REPORT(kDPrintf, "MethRetainServerObjRefs:VisitAllObjRefs returned err " << err);
    return err ? err : hasRefused ? WithoutRefs() : kNoErr;
}

MgErr ServerParamVectorRequest::Answer()
{
    const auto connection = ResolveConnection();
    if (!connection)
        return VisitOutputs([](ServerConnection::RefKind kind, const uint32_t* ref) { return ServerConnection::ReleaseRef(kind, *ref), kNoErr; });
    while (const JQContext* const application = NextToAsk(*connection)) {
        m_admissions.reserve(m_admissions.size() + 1);
        const size_t known = m_admissions.size();
        m_waits = false;
        AskWhetherAppAdmits(application, connection->Peer().ip, [=, this](bool isAllowed) {
            m_admissions.push_back({application, isAllowed});
            if (m_waits)
                GoOnLater(CodeOf([this] { return Answer(); }));
        });
        if (m_admissions.size() == known) {
            m_waits = true;
            return kInProgressErr;
        }
    }
    const MgErr err = RetainRefs(*connection);
    return err ? err : ReturnRequest();
}

void ServerParamVectorRequest::GoOnLater(MgErr err)
{
    if (err == kInProgressErr)
        return;
    const std::unique_ptr<ServerParamVectorRequest> ending(this);
    if (!err)
        return;
    SetError(err);
    RespondWithError(m_outcome.errorText);
}

bool ServerParamVectorRequest::KnowsWhetherHost(const ServerConnection& connection)
{
    if (m_mayBeHost || !DependsOnHost())
        return true;
    m_waits = false;
    AskWhetherHostMayConnect(connection.Peer().ip, [this](bool isAllowed) {
        m_mayBeHost = isAllowed;
        if (m_waits)
            Post(std::unique_ptr<TCPServerRequestHandler>(this));
    });
    m_waits = !m_mayBeHost;
    return !m_waits;
}

bool ServerParamVectorRequest::ExecuteSelf()
{
    const auto connection = ResolveConnection();
    if (!connection)
        return false;
    if (!KnowsWhetherHost(*connection))
        return true;
    // Large values take long, and the client wouldn't get them. Others are asked as before: a target, or the host that shows a panel, may
    // refuse a method without its outputs.
    if (!connection->CanSend() && (m_addressee == Addressee::kApp || m_addressee == Addressee::kUnit))
        m_vector.DropOutputs();
    MgErr err = PerformRequest();
    if (err == kInProgressErr)
        return true;
    const bool hasText = err;
    err = err ? err : Answer();
    if (err == kInProgressErr)
        return true;
    if (err) {
        SetError(err);
        RespondWithError(hasText ? m_outcome.errorText : nullptr);
    }
    return false;
}

void ServerParamVectorRequest::AnsweredLater(const AsyncRef& async)
{
    StdStringToPStr(async.eStr, m_outcome.errorText);
    GoOnLater(async.err ? async.err : CodeOf([this] { return Answer(); }));
}
