// Clients read and write properties, and call methods, of the application, its units, their objects and targets.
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

// As logs call them, by whom they are for.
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
            return;
        const auto kind = HaveOwnFlags(HasOwnFlags(), m_classId) ? ParamVector::kPropertiesWithOwnFlags : ParamVector::kProperties;
        ReadVector(reader, kind, -1, [&](const JQObjParamRec& entry, int32_t i) -> const TDR& {
            const PropertyFacts property = FindProperty(m_classId, entry);
            m_flags.resize(size_t(i) + 1);
            m_flags.back() = FlagsOf(property, entry);
            return entry.flags & kParamHasPath ? GNullTD() : property.TypeFor(entry.flags & kParamIsRead);
        });
        if (!Error() && GetPeerVersion() > kLastWithoutOptions)
            m_options = PropMethOptions(reader.ReadLong() & ~uint32_t(PropMethOptions::kLocalCaller));
    }

    bool CanExecuteImmediatelySelf() const override
    {
        const auto disturbs = [&](const JQObjParamRec& entry) { return !(entry.flags & kParamIsRead) && Has(entry, kNeedsRootLevel); };
        return IsAtRootLevel() || std::none_of(m_vector.Entries(), m_vector.Entries() + m_vector.Count(), disturbs);
    }

    MgErr PerformRequest() override
    {
        if (To() != Addressee::kUnit)  // clients read those again and again: they would fill the log
            TSrvrLog(kLogServer, TSMessageName(kPropertyMessages[int32_t(To())]), "nAttrs=%ld", long(m_vector.Count()));
        const MgErr err = ReadAndWrite();
        return err == kInProgressErr ? AnswerLater(m_outcome.async) : err;
    }

    MgErr ReadAndWrite()
    {
        switch (To()) {
        case Addressee::kApp: return JQAppRefAttrVector(Ref(), Properties(), m_options, &m_outcome);
        case Addressee::kUnit: return KQRefAttrVector(Ref(), Properties(), m_options, &m_outcome);
        case Addressee::kProject: return kArgErr;
        case Addressee::kTarget: return AskTarget();
        default: return JQObjRefAttrVector(Ref(), m_classId, Properties(), m_options, &m_outcome);
        }
    }

    MgErr AskTarget()
    {
        KQRefAttrPB block;
        block.classId = m_classId;
        block.ref = Ref();
        block.count = uint32_t(m_vector.Count());
        block.properties = m_vector.Entries();
        const MgErr err = JQTargetRefAttrVectorEntry(&block, m_options, m_outcome.errorText, &m_outcome.async);
        m_outcome.error = block.entryError;
        m_outcome.failingIndex = block.failingIndex;
        return err;
    }

    PropertyVector Properties() { return {m_vector.Entries(), size_t(m_vector.Count())}; }
    bool Has(const JQObjParamRec& entry, uint32_t flag) const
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
    std::vector<uint64_t> m_flags;  // of the properties that have a value, by their place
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
            return;
        if (!FindMethodOwner(m_classId, uint32_t(m_method)) && !HasOwnFlags())
            return SetError(kNoMethod);
        m_info = FindMethod(m_classId, uint32_t(m_method));
        const bool isOurs = !m_info.types.empty() && m_info.notCalled == kIsDone;  // else any number of any type
        const int32_t expected = isOurs ? int32_t(m_info.types.size()) : -1;
        const auto kind = HaveOwnFlags(HasOwnFlags(), m_classId) ? ParamVector::kParametersWithOwnFlags : ParamVector::kParameters;
        ReadVector(reader, kind, expected,
                   [&](const JQObjParamRec&, int32_t i) -> const TDR& { return isOurs ? m_info.TypeOf(i) : GNullTD(); });
        if (m_info.flags & kHandsOutRefs)
            DropUnwantedOutputs();
    }

    // A reference that the client doesn't read would stay open until he leaves.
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

    MgErr PerformRequest() override
    {
        Log();
        MethAsyncRef* async = nullptr;
        const MgErr err = Call(&async);
        return err == kInProgressErr ? AnswerLater(async) : err;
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

    MgErr Call(MethAsyncRef** async)
    {
        const PropMethOptions none;
        const int32_t count = m_vector.Count();
        JQObjParamRec* const parameters = m_vector.Entries();
        switch (To()) {
        case Addressee::kApp:
            return JQAppRefDoMethod(Ref(), Context(), m_method, count, parameters, none, m_outcome.errorText, async, ResolveConnection().get());
        case Addressee::kUnit: return KQRefDoMethod(Ref(), Context(), m_method, count, parameters, none, m_outcome.errorText, async, nullptr);
        case Addressee::kProject: return kArgErr;
        case Addressee::kTarget: {
            KQRefMethPB block;
            block.classId = m_classId;
            block.ref = Ref();
            block.method = m_method;
            block.count = count;
            block.parameters = parameters;
            return JQTargetRefDoMethodEntry(&block, none, m_outcome.errorText, async);
        }
        default: {
            const uint32_t kind = To() == Addressee::kObject ? 0 : To() == Addressee::kPlugInObject ? 4 : 8;
            const JQMethCallRec call{kind, m_method, uint32_t(m_ownFlags >> 32), uint32_t(m_ownFlags), count, parameters};
            return JQObjRefDoMethod(Ref(), Context(), m_classId, call, none, m_outcome.errorText, async, nullptr);
        }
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

std::unique_ptr<TCPServerRequestHandler> NewPropertyRequest(const ServerRequestSource& source, uint32_t reply, Addressee addressee)
{
    return std::make_unique<ServerPropRequest>(source, reply, addressee);
}

std::unique_ptr<TCPServerRequestHandler> NewMethodRequest(const ServerRequestSource& source, uint32_t reply, Addressee addressee)
{
    return std::make_unique<ServerMethRequest>(source, reply, addressee);
}
