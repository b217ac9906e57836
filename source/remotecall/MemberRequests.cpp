// Requests of clients that read and write properties, and call methods, of the application, its units, their objects and targets.
#include "components/IJQMain.h"
#include "objects/JQObjClasses.h"
#include "remotecall/ServerRequests.h"
#include "remotecall/ServerLog.h"
#include "remotecall/ServerParamVectorRequest.h"
#include "server/JQTargetRef.h"
#include "server/refs/KQRef.h"
#include "server/members/Members.h"
#include "server/objects/JQObjRef.h"
#include <algorithm>

namespace {

bool IsAtRootLevel() { return Component<IJQMain>::Get().WIsAtRootLevel(); }

// The messages' names in logs, in the order of the addressees.
constexpr TSMessage kPropertyMessages[] = {kTSAppAttrVectorSend, kTSKQAttrVectorSend, kTSObjAttrVectorSend, kTSObjAttrVectorSend,
                                           kTSObjAttrVectorSend, kTSProjAttrVectorSend, kTSJQTargetAttrVectorSend};
constexpr TSMessage kMethodMessages[] = {kTSAppDoMethodSend, kTSKQDoMethodSend, kTSObjDoMethodSend, kTSObjDoMethodSendForPlugInObject,
                                         kTSObjDoExternalMethodSend, kTSProjMethSend, kTSJQTargetMethSend};

class ServerPropRequest final : public ServerParamVectorRequest {
public:
    using ServerParamVectorRequest::ServerParamVectorRequest;

private:
    void InflateFromFlat() override
    {
        constexpr uint32_t kLastWithoutOptions = 0x06001FFF;
        TCPPacketInflateHelper reader(Context(), Body());
        ReadAddressee(reader);
        if (Error())
            return reader.SkipRest();
        const auto kind = HaveOwnFlags(HasOwnFlags(), m_classId) ? ParamVector::kPropertiesWithOwnFlags : ParamVector::kProperties;
        ReadVector(reader, kind, -1, [&](const JQObjParamRec& entry, int32_t i) -> const TDR& {
            const PropertyFacts property = FindProperty(m_classId, entry);
            m_flags.resize(size_t(i) + 1);
            m_flags.back() = FlagsOf(property, entry);
            return property.TypeFor(entry.flags & kParamIsRead);
        });
        if (!Error() && GetPeerVersion() > kLastWithoutOptions)
            m_options = PropMethOptions(reader.ReadLong() & ~uint32_t(PropMethOptions::kLocalCaller));
    }

    bool CanExecuteImmediatelySelf() const override
    {
        const auto disturbs = [&](const JQObjParamRec& entry) { return !(entry.flags & kParamIsRead) && Has(entry, kNeedsRootLevel); };
        return IsAtRootLevel() || std::none_of(m_vector.Entries(), m_vector.Entries() + m_vector.Count(), disturbs);
    }

    bool DependsOnHost() const override
    {
        return std::any_of(m_vector.Entries(), m_vector.Entries() + m_vector.Count(),
                           [&](const JQObjParamRec& entry) { return !(entry.flags & kParamIsRead) && Has(entry, kOnlyFromHosts); });
    }

    MgErr PerformRequest() override
    {
        if (To() != Addressee::kUnit)  // clients read a unit's properties again and again, which would fill the log
            TSrvrLog(kLogServer, TSMessageName(kPropertyMessages[int32_t(To())]), "nAttrs=%ld", long(m_vector.Count()));
        const MgErr err = ReadAndWrite();
        return err == kInProgressErr ? AnswerLater(m_outcome.async) : err;
    }

    MgErr ReadAndWrite()
    {
        const PropertyCall call{{m_vector.Entries(), size_t(m_vector.Count())}, Client(), m_options};
        switch (To()) {
        case Addressee::kApp: return JQAppRefAttrVector(Ref(), call, &m_outcome);
        case Addressee::kUnit: return KQRefAttrVector(Ref(), call, &m_outcome);
        case Addressee::kProject: return kArgErr;
        case Addressee::kTarget: return JQTargetRefAttrVectorEntry(Ref(), m_classId, call, &m_outcome);
        default: return JQObjRefAttrVector(Ref(), m_classId, call, &m_outcome);
        }
    }

    bool Has(const JQObjParamRec& entry, MemberFlags flag) const
    {
        const auto i = size_t(&entry - m_vector.Entries());
        return i < m_flags.size() && m_flags[i] & flag;
    }
    bool HandsOutRefs(const JQObjParamRec& entry) const override { return Has(entry, kHandsOutRefs); }

    MgErr ReturnRequest() override
    {
        TCPServerParamPacket packet;
        const ParamVector::Outcome outcome{m_outcome.failingIndex, m_outcome.error, m_outcome.errorText};
        const MgErr err = packet.SetNParams(uint32_t(m_vector.Count()));
        return err ? err : Respond(packet, [&](const ServerConnection& connection) {
            m_vector.Put(packet, connection.PeerVersion(), &outcome, HasOwnFlags());
        });
    }

    PropMethOptions m_options;
    std::vector<uint64_t> m_flags;  // one for each property that has a value, in the order of the properties
};

class ServerMethRequest final : public ServerParamVectorRequest {
public:
    using ServerParamVectorRequest::ServerParamVectorRequest;

private:
    void InflateFromFlat() override
    {
        TCPPacketInflateHelper reader(Context(), Body());
        ReadAddressee(reader);
        m_method = int32_t(reader.ReadLong());
        if (HasMethodOwnFlags(HasOwnFlags(), m_classId, m_method, GetPeerVersion()))
            m_ownFlags = GetPeerVersion() >= kFirstWithLongOwnFlags ? reader.ReadQuad() : reader.ReadLong();
        if (Error())
            return reader.SkipRest();
        if (!FindMethodOwner(m_classId, uint32_t(m_method)) && !HasOwnFlags())
            return SetError(kNoMethod), reader.SkipRest();
        m_info = FindMethod(m_classId, uint32_t(m_method));
        // Methods that this engine doesn't carry out take any number of parameters, of any type.
        const bool isOurs = !m_info.types.empty() && m_info.notCalled == kIsDone;
        const int32_t expected = isOurs ? int32_t(m_info.types.size()) : -1;
        const auto kind = HaveOwnFlags(HasOwnFlags(), m_classId) ? ParamVector::kParametersWithOwnFlags : ParamVector::kParameters;
        ReadVector(reader, kind, expected,
                   [&](const JQObjParamRec&, int32_t i) -> const TDR& { return isOurs ? m_info.TypeOf(i) : GNullTD(); });
        if (m_info.flags & kHandsOutRefs)
            DropUnwantedOutputs();
    }

    // Drops references that the client doesn't read. They would stay open until it disconnects.
    void DropUnwantedOutputs()
    {
        for (int32_t i = 0; i < m_vector.Count(); i++)
            if (m_info.IsOutput(i) && !(m_vector.Entries()[i].flags & kParamIsRead))
                m_vector.DropValue(i);
    }

    bool CanExecuteImmediatelySelf() const override
    {
        if (To() != Addressee::kApp && m_info.flags & kAlwaysPosted)
            return false;
        return IsAtRootLevel() || !(m_info.flags & kNeedsRootLevel);
    }

    bool DependsOnHost() const override { return m_info.flags & (kOnlyFromHosts | kMoreFromHosts); }

    MgErr PerformRequest() override
    {
        Log();
        MethodOutcome outcome;
        const MgErr err = Call(&outcome);
        PStrCpy(m_outcome.errorText, outcome.errorText);
        return err == kInProgressErr ? AnswerLater(outcome.async) : err;
    }

    void Log() const
    {
        const char* const title = TSMessageName(kMethodMessages[int32_t(To())]);
        if (To() == Addressee::kProject || To() == Addressee::kTarget)
            return;
        if (To() == Addressee::kApp)
            return TSrvrLog(kLogServer, title, "nAttrs=%ld", long(m_vector.Count()));
        const char* const format = To() == Addressee::kUnit ? "kqRef=0x%08lx; meth=%d (%s)" : "jqObjRef=0x%08lx; meth=%d (%s)";
        TSrvrLog(kLogServer, title, format, static_cast<unsigned long>(Ref()), m_method, *m_info.name ? m_info.name : "unknown method selector");
    }

    MgErr Call(MethodOutcome* outcome)
    {
        const uint32_t kind = To() == Addressee::kPlugInObject ? 4 : To() == Addressee::kExternalObject ? 8 : 0;
        const JQMethCallRec call{kind, m_method, uint32_t(m_ownFlags >> 32), uint32_t(m_ownFlags), m_vector.Count(), m_vector.Entries(), Client()};
        switch (To()) {
        case Addressee::kApp: return JQAppRefDoMethod(Ref(), call, outcome);
        case Addressee::kUnit: return KQRefDoMethod(Ref(), call, outcome);
        case Addressee::kProject: return kArgErr;
        case Addressee::kTarget: return JQTargetRefDoMethodEntry(Ref(), m_classId, call, outcome);
        default: return JQObjRefDoMethod(Ref(), m_classId, call, outcome);
        }
    }

    bool HandsOutRefs(const JQObjParamRec&) const override { return m_info.flags & kHandsOutRefs; }
    MgErr WithoutRefs() const override { return kForbiddenErr; }

    MgErr ReturnRequest() override
    {
        TCPServerParamPacket packet;
        const MgErr err = packet.SetNParams(uint32_t(m_vector.Count()));
        return err ? err : Respond(packet, [&](const ServerConnection& connection) {
            m_vector.Put(packet, connection.PeerVersion(), nullptr, HasOwnFlags());
        });
    }

    int32_t m_method = -1;
    MethodFacts m_info{};
    uint64_t m_ownFlags = 0;
};

}  // namespace

std::unique_ptr<TCPServerRequestHandler> NewPropertyRequest(const ServerRequestSource& source, TSMessage reply, Addressee addressee)
{
    return std::make_unique<ServerPropRequest>(source, reply, addressee);
}

std::unique_ptr<TCPServerRequestHandler> NewMethodRequest(const ServerRequestSource& source, TSMessage reply, Addressee addressee)
{
    return std::make_unique<ServerMethRequest>(source, reply, addressee);
}
