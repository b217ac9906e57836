#include "remotecall/RequestVector.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "data/space/TempDatum.h"
#include "objects/JQObjClasses.h"
#include "remotecall/ConnInfo.h"
#include "remotecall/TheirObjects.h"
#include "server/members/Members.h"
#include "server/refs/KQRef.h"
#include "server/running/RunKQMethod.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/DataVersion.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include <optional>

// -- A renamed property: older peers know it by another number and with another type

constexpr uint32_t kRenamedProperty = 0x0633203D, kFormerNumber = 0x06332001;

static bool IsRenamed(const JQObjParamRec& entry, uint32_t peerVersion)
{
    constexpr uint32_t kSince = 0x09006021;
    return NumberOf(entry) == kRenamedProperty && VersionShouldMutate(peerVersion, kSince);
}
static const TDR& FormerTypeWritten() { return GetOldTDTableEntryHack(5); }
static const TDR& FormerTypeRead() { return GetOldTDTableEntryHack(403); }

// -- The request

namespace {

class RequestWriter {
public:
    RequestWriter(const MemberRequest& request, uint32_t peerVersion, TCPServerParamPacket& packet)
        : m_request(request), m_peerVersion(peerVersion), m_packet(packet) {}

    MgErr PutAll()
    {
        if (m_request.message != MemberRequest::kWithoutHeader)
            WriteMessageHeader(m_packet, kNoErr, m_request.message, m_request.uniqueID);
        PutAddressee();
        m_packet.PutLong(m_request.count);
        MgErr err = kNoErr;
        for (uint32_t i = 0; i < m_request.count && !err; i++)
            err = PutEntry(i);
        if (!m_request.isMethod)
            m_packet.PutLong(m_request.options.Word());
        return err;
    }

private:
    bool KnowsFlags() const { return m_peerVersion >= kFirstWithFlags; }
    bool IsPlugIn() const
    {
        const TSMessage message = m_request.message;
        return message == kTSObjAttrVectorSendForPlugInObject || message == kTSObjDoMethodSendForPlugInObject || message == kTSObjDoExternalMethodSend;
    }

    void PutAddressee()
    {
        const bool isApp = m_request.classId == kClassApplication;
        if (KnowsFlags() || !isApp)
            m_packet.PutLong(m_request.ref);
        if (!isApp && (KnowsFlags() || !JQObjClassInherits(m_request.classId, kClassUnit)))
            m_packet.PutLong(uint32_t(m_request.classId));
        if (!m_request.isMethod)
            return;
        m_packet.PutLong(uint32_t(m_request.method));
        if (HasMethodOwnFlags(IsPlugIn(), m_request.classId, m_request.method, m_peerVersion))
            PutOwnFlags(m_request.ownFlags);
    }

    void PutOwnFlags(uint64_t flags)
    {
        if (m_peerVersion >= kFirstWithLongOwnFlags)
            m_packet.PutQuad(flags);
        else
            m_packet.PutLong(uint32_t(flags));
    }

    void PutDescriptor(OrNull<const ParamDescriptor*> descriptor)
    {
        m_packet.PutLong(descriptor != nullptr);
        if (!descriptor)
            return;
        for (const char* const text : descriptor->texts) {
            uint8_t counted[256];
            CToPStr(text ? text : "", counted);
            m_packet.PutPStr(counted);
        }
        for (const uint16_t number : descriptor->numbers)
            m_packet.PutLong(uint32_t(int32_t(int16_t(number))));
    }

    void PutProperty(const JQObjParamRec& entry)
    {
        if (!(entry.flags & kParamHasPath)) {
            m_packet.PutLong(IsRenamed(entry, m_peerVersion) ? kFormerNumber : entry.id);
            return;
        }
        m_packet.PutLong(~0u);
        for (uint32_t i = 0; i <= entry.path[0]; i++)
            m_packet.PutLong(entry.path[i]);
    }

    MgErr PutEntry(uint32_t i)
    {
        const JQObjParamRec& entry = m_request.entries[i];
        const bool hasDescriptor = KnowsFlags() && entry.flags & kParamHasOwnFlagsAndDescriptor;
        m_packet.PutLong(KnowsFlags() || IsPlugIn() ? entry.flags : entry.flags & kParamIsRead);
        if (HaveOwnFlags(IsPlugIn(), m_request.classId) || hasDescriptor)
            PutOwnFlags(uint64_t(entry.ownFlagsHigh) << 32 | entry.ownFlagsLow);
        if (hasDescriptor)
            PutDescriptor(static_cast<const ParamDescriptor*>(entry.descriptor));
        if (!m_request.isMethod)
            PutProperty(entry);
        m_packet.PutLong(m_packet.GetParamSize(i));
        int32_t size = 0;
        const MgErr err = PutValue(entry, i, &size);
        m_packet.SetParamSize(i, size);
        return err;
    }

    // Writes the type, and the value unless it is to be read.
    MgErr PutValue(const JQObjParamRec& entry, uint32_t i, int32_t* size)
    {
        const bool isRenamed = !m_request.isMethod && IsRenamed(entry, m_peerVersion);
        const TDR& own = m_request.isMethod ? TypeOfParameter(FindMethod(m_request.classId, uint32_t(m_request.method)), entry, int32_t(i))
                                            : TypeOfProperty(m_request.classId, entry);
        const TDR& type = isRenamed ? FormerTypeWritten() : own;
        const bool isResult = m_request.isMethod && i == 0;  // many methods have no result
        if (!type && !isResult)
            DBG_REPORT(kDWarnInternal, "CliFlattenParamVector: no parmTdr for sel=" << NumberOf(entry) << ", methSel=" << m_request.method << ", i=" << int32_t(i));
        if (!type || !entry.data)
            return kNoErr;
        *size = m_packet.PutTypeDescriptor(type, m_peerVersion);
        if (entry.flags & kParamIsRead) {
            *size += m_packet.Align2();
            return kNoErr;
        }
        TempDatum converted;
        const void* value = entry.data;
        if (isRenamed) {
            converted.Init(type);
            value = converted.GetData();
            if (const MgErr err = value ? own.CopyDataConvert(type, entry.data, converted.GetData(), 0) : kMemErr)
                return err;
        }
        *size += m_packet.PutData(value, type, m_peerVersion);
        return kNoErr;
    }

    const MemberRequest& m_request;
    const uint32_t m_peerVersion;
    TCPServerParamPacket& m_packet;
};

}  // namespace

MgErr CliFlattenParamVector(const MemberRequest& request, uint32_t peerVersion, TCPServerParamPacket* packet)
{
    MgErr valueErr = kNoErr;
    if (const MgErr err = packet->SetNParams(request.count))
        return err;
    const MgErr err = packet->Build([&] { valueErr = RequestWriter(request, peerVersion, *packet).PutAll(); });
    return err ? err : valueErr;
}

MgErr FlattenAttrVectorForConnection(const MemberRequest& request, uint32_t cookie, uint8_t** block, uint32_t* size)
{
    *block = nullptr;
    *size = 0;
    TCPServerParamPacket packet;
    const ConnInfoPtr connection = FindConnection(cookie);
    if (const MgErr err = CodeOf([&] { return CliFlattenParamVector(request, GetPeerProtocolVersion(connection.get()), &packet); }))
        return err;
    *size = packet.GetSize();
    *block = packet.ReleasePacket();
    return kNoErr;
}

// -- The reply

ReplyReader::ReplyReader(const AsyncRef& request, ConnInfo& reply)
    : TCPPacketInflateHelper(request.apro->GetContext(), reply.Body(), reply.Body() ? -1 : 0)
{
    ExchangeRefnums(&reply);
}

namespace {

class EntryReader {
public:
    explicit EntryReader(const MemberReply& reply) : m_reply(reply), m_reader(reply.reader) {}

    void ReadFlags(const JQObjParamRec& entry) { Expect((m_reader.ReadLong() ^ entry.flags) & kParamIsRead, 0); }

    void ReadProperty(const JQObjParamRec& entry)
    {
        constexpr uint32_t kLastThatMayDiffer = 0x08601FFF;
        const uint32_t number = m_reader.ReadLong();
        if (number == ~0u && entry.flags & kParamHasPath)
            for (uint32_t i = 0; i <= entry.path[0]; i++)
                Expect(m_reader.ReadLong(), entry.path[i], "Bad returned property list");
        else if (m_reply.peerVersion > kLastThatMayDiffer)
            Expect(number, IsRenamed(entry, m_reply.peerVersion) ? kFormerNumber : NumberOf(entry));
    }

    void ReadValue(const JQObjParamRec& entry, const TDR& type, bool isProperty, bool handsOutRefs)
    {
        const uint32_t size = m_reader.ReadLong();
        if (size > uint32_t(m_reader.Left()))
            OrThrow(kFailureErr);
        if (size && entry.flags & kParamIsRead && entry.data) {
            const bool hasObjects = handsOutRefs && m_reply.makeLocal;
            std::optional<TheirObjects> objects;
            if (hasObjects)
                objects.emplace(m_reader);
            TakeValue(entry.data, type, size, isProperty && IsRenamed(entry, m_reply.peerVersion));
            if (const MgErr err = hasObjects ? VisitAllObjRefs(type, entry.data, m_reply.makeLocal, kAlsoInVariants) : kNoErr)
                DBG_REPORT(kDPrintf, "VisitAllObjRefs returned err " << err);
        }
        m_reader.Skip(size);
    }

    std::string text;

private:
    void Expect(uint32_t read, uint32_t wanted, const char* otherwise = "")
    {
        if (read == wanted && !m_reader.HasFailed())
            return;
        text = otherwise;
        OrThrow(kFailureErr);
    }

    void TakeValue(void* data, const TDR& type, uint32_t size, bool isRenamed)
    {
        uint32_t typeSize = 0;
        const TDR received = m_reader.ReadTypeDescriptor(false, m_reply.peerVersion, &typeSize);
        if (!received || typeSize > size || !type || (!isRenamed && !IsLaidOutAs(received, type)))
            OrThrow(kFailureErr);
        const auto unflatten = [&](const TDR& wanted, void* datum) {
            const MgErr err = m_reader.UnFlattenData(wanted, datum, m_reply.peerVersion, int32_t(typeSize), int32_t(size - typeSize), m_reader.Context(), false);
            if (err)  // a value that was read in part may hold reference numbers of the other side
                (void)VisitAllObjRefs(wanted, datum, [](const TDR&, uint32_t* ref) { return *ref = 0, kNoErr; }, kAlsoInVariants);
            OrThrow(err);
        };
        if (!isRenamed)
            return unflatten(type, data);
        TempDatum former;
        former.Init(FormerTypeRead());
        OrThrow(former.GetData() ? kNoErr : kMemErr);
        unflatten(FormerTypeRead(), former.GetData());
        OrThrow(FormerTypeRead().CopyDataConvert(type, former.GetData(), data, 0));
    }

    const MemberReply& m_reply;
    TCPPacketInflateHelper& m_reader;
};

// Reads the reply. After an error the rest of it is skipped.
template <class Read> MgErr ReadGuarded(const MemberReply& reply, Read read)
{
    MgErr err = CodeOf(read);
    if (!err && reply.reader.HasFailed())
        err = kFailureErr;
    if (err)
        reply.reader.Skip(uint32_t(reply.reader.Left()));
    return err;
}

template <class Read> void ReadMessage(ConnInfo& connection, const AsyncRef& request, Read read)
{
    ReplyReader reader(request, connection);
    read(MemberReply{reader, connection.PeerVersion(), connection.GetProxifyingProc(request)});
}

}  // namespace

void PropAsyncRef::Read(const MemberReply& reply)
{
    EntryReader entries(reply);
    TCPPacketInflateHelper& reader = reply.reader;
    err = ReadGuarded(reply, [&] {
        OrThrow(reader.ReadLong() == nEnt && nEnt ? kNoErr : kArgErr);
        erri = reader.ReadLong();
        ierr = MgErr(reader.ReadLong());
        for (uint32_t i = 0; i < nEnt; i++) {
            entries.ReadFlags(pVec[i]);
            entries.ReadProperty(pVec[i]);
            entries.ReadValue(pVec[i], TypeOfProperty(clas, pVec[i]), true, GetEntryPropFlags(clas, pVec[i]) & kHandsOutRefs);
        }
        if (reply.peerVersion >= kFirstWithFlags)
            if (const AutoDSPtr<uint8_t*> text(reader.ReadPStr()); text)
                entries.text = StdStringFromPStr(text);
        return kNoErr;
    });
    eStr = entries.text;
}

// Marks the reference if the peer releases it when the unit's run ends: then it is released here, too.
void ProxyAppMethAsyncRef::NoteAutoRelease() const
{
    constexpr int32_t kReleases = 2;
    if (msel != kRunMethod || nPar <= kReleases || !pVec[kReleases].data || !*static_cast<const uint8_t*>(pVec[kReleases].data))
        return;
    const ThMutexHolder holder(gKQRefMutex);
    if (KQRef* const unit = ResolveKQRef(kqRefnum))
        unit->kqroFlags |= kKqroAutoRelease;
    else
        DBG_REPORT(kDWarnInternal, "ProxyAppMethAsyncRef::Finish : Why do we have a callback but not a kqro?");
}

void ProxyAppMethAsyncRef::Read(const MemberReply& reply)
{
    NoteAutoRelease();
    EntryReader entries(reply);
    const auto count = int32_t(reply.reader.Left() ? reply.reader.ReadLong() : 0);
    if (count <= 0)
        return;
    const MethodFacts method = FindMethod(clas, uint32_t(msel));
    err = ReadGuarded(reply, [&] {
        OrThrow(count == nPar ? kNoErr : kArgErr);
        for (int32_t i = 0; i < count; i++) {
            entries.ReadFlags(pVec[i]);
            entries.ReadValue(pVec[i], TypeOfParameter(method, pVec[i], i), false, method.flags & kHandsOutRefs);
        }
        return kNoErr;
    });
}

// -- Answers, which can come over this protocol or another

void PropAsyncRef::ReadReply(ConnInfo* connection) { ReadMessage(*connection, *this, [this](const MemberReply& reply) { Read(reply); }); }
void ProxyAppMethAsyncRef::ReadReply(ConnInfo* connection) { ReadMessage(*connection, *this, [this](const MemberReply& reply) { Read(reply); }); }

void PropAsyncRef::FinishWith(const MemberReply& reply)
{
    if (IsAwaited())
        Read(reply);
    Finish(err, eStr, nullptr);
}

void ProxyAppMethAsyncRef::FinishWith(const MemberReply& reply)
{
    if (IsAwaited())
        Read(reply);
    Finish(err, eStr, nullptr);
}

void PropAsyncRef::DBPrint(const char* prefix) const
{
    AsyncRef::DBPrint(prefix);
    DBG_REPORT(kDPrintf, "... (PropAsyncRef continued)\n\t\tcbak=" << reinterpret_cast<const void*>(cbak) << "; erri=" << erri << "; ierr=" << ierr
                                                                   << "\n\t\tnEnt=" << nEnt << "; pVec=" << static_cast<const void*>(pVec));
}

void ProxyAppMethAsyncRef::DBPrint(const char* prefix) const
{
    MethAsyncRef::DBPrint(prefix);
    DBG_REPORT(kDPrintf, "... (ProxyAppMethAsyncRef continued)\n\t\towKQ=" << static_cast<const void*>(owKQ));
}
