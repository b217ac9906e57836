// Requests of clients that open units by reference.
#include "components/IJQMain.h"
#include "core/memory/AutoDeletor.h"
#include "core/Surely.h"
#include "files/paths/PathFunctions.h"
#include "remotecall/ServerLog.h"
#include "remotecall/ServerRequests.h"
#include "remotecall/TCPPacketInflateHelper.h"
#include "server/refs/KQRef.h"
#include "text/strings/StringUtils.h"
#include "units/Gexon.h"

namespace {

class GetKQRefRequest final : public TCPServerRequestHandler {
public:
    explicit GetKQRefRequest(const ServerRequestSource& source) : TCPServerRequestHandler(source, kTSGetKQRefReturn) {}

private:
    void InflateFromFlat() override
    {
        constexpr uint32_t kLastWithoutApp = 0x09012014;
        constexpr auto kOptions = KQRefOptions(0x7F);
        TCPPacketInflateHelper reader(Context(), Body());
        const uint32_t version = GetPeerVersion();
        m_appRef = version > kLastWithoutApp ? reader.ReadLong() : 0;
        m_options = KQRefOptions(reader.ReadLong() & kOptions);
        if (const uint32_t size = reader.ReadLong()) {
            const PathRef* read = size <= uint32_t(reader.Left()) ? reader.ReadPath(int32_t(size)) : nullptr;
            m_path = PathRef(read);
            delete read;
        } else {
            ReadName(reader, version);
        }
        reader.SkipToEven();
        ReadType(reader, version);
        if (!Error() && reader.HasFailed())
            SetError(kFailureErr);
        if (Error())
            return reader.SkipRest();
        if (reader.Left() >= int32_t(sizeof(uint32_t)))
            *m_password.Slot() = reader.ReadLStrHandle();
    }

    void ReadName(TCPPacketInflateHelper& reader, uint32_t version)
    {
        if (version <= kLastOldTypeDescriptorsVersion) {
            const AutoDSPtr<uint8_t*> text(reader.ReadPStr());
            SetError(m_name.FromString(text ? StdStringFromPStr(text) : std::string()));
        } else {
            const AutoDSHandle<LStrHandle> text(reader.ReadLStrHandle());
            SetError(m_name.FromString(StdStringFromLStr(text)));
        }
    }

    void ReadType(TCPPacketInflateHelper& reader, uint32_t version)
    {
        const bool isShort = version <= kLastOldTypeDescriptorsVersion;
        if (isShort ? reader.ReadWord(false) : reader.ReadLong(false)) {
            m_type = reader.ReadTypeDescriptor(true, version, nullptr);
            if (!m_type)
                SetError(kFailureErr);
        } else {
            reader.Skip(isShort ? sizeof(uint16_t) : sizeof(uint32_t));
        }
    }

    bool HasName() const { return !m_name.GetLastPart().empty(); }

    bool CanExecuteImmediatelySelf() const override
    {
        if (Component<IJQMain>::Get().WIsAtRootLevel())
            return true;
        return HasName() && !m_type.IsFunction() && !m_type.IsJQObjStrictKQRef();
    }

    MgErr Open(const ServerConnection& connection, uint32_t appRef, uint32_t* ref, PStr text) const
    {
        const auto isConnected = [](const void* client) { return static_cast<const ServerConnection*>(client)->IsOpen(); };
        const KQRefRequest request = {.type = m_type, .options = m_options, .password = m_password, .errorText = text,
                                      .client = {.cameBy = Context(), .isAwaited = isConnected, .waiter = &connection}};
        if (m_path.IsValid())
            return KQRefGetByPath(appRef, &m_path, request, ref);
        return HasName() ? KQRefGetByName(appRef, m_name, request, ref) : kFailureErr;
    }

    void Log(MgErr err, uint32_t ref) const
    {
        const std::string what = HasName() ? "name=\"" + m_name.GetLastPart() + "\""
                                           : m_path.IsValid() ? "path=\"" + m_path.ToString(PathRef::kStringDisplay) + "\"" : "no name or path???";
        TSrvrLog(kLogServer, TSMessageName(kTSGetKQRefSend), "err=%ld; kqRef=0x%08lx;\\n\t\t%s; pwd=0x%lx", long(err),
                 static_cast<unsigned long>(ref), what.c_str(), static_cast<unsigned long>(reinterpret_cast<uintptr_t>(m_password.Get())));
    }

    bool ExecuteSelf() override
    {
        const auto connection = ResolveConnection();
        if (!connection)
            return false;
        uint8_t text[256] = {};
        uint32_t ref = 0;
        const bool isKnown = !m_appRef || connection->Holds(ServerConnection::kAppRefs, m_appRef);
        MgErr err = isKnown ? Open(*connection, m_appRef ? m_appRef : connection->GetAppRefnum(), &ref, text) : kBadAppRefErr;
        err = err ? err : connection->AddKQRef(ref);
        if (!connection->IsOpen()) {  // the client has disconnected while the unit was being reserved
            if (ref)
                connection->GiveBack(ServerConnection::kKQRefs, ref);
            return false;
        }
        if (TSShouldLog(kLogServer))
            Surely([&] { Log(err, ref); });
        err = err ? err : Reply(ref);
        if (!err)
            return false;
        if (ref)
            connection->GiveBack(ServerConnection::kKQRefs, ref);
        SetError(err);
        RespondWithError(text);
        return false;
    }

    MgErr Reply(uint32_t ref)
    {
        const Gexon* const unit = TargetKQ(ref);
        if (!unit)
            return kFailureErr;
        TCPServerPacket packet;
        return Respond(packet, [&](const ServerConnection&) {
            packet.PutLong(ref);
            packet.PutLong(unit->IsReentrant());
        });
    }

    uint32_t m_appRef = 0;
    KQRefOptions m_options = kKQRefPlain;
    PathRef m_path{PathRef::kNotAPath};
    QualifiedName m_name;
    TDR m_type;
    AutoDSHandle<LStrHandle> m_password;
};

// Refuses requests to find objects or to cast references: only development systems serve them.
class RefusedRequest final : public TCPServerRequestHandler {
public:
    RefusedRequest(const ServerRequestSource& source, TSMessage reply) : TCPServerRequestHandler(source, reply) {}

private:
    void InflateFromFlat() override {}
    bool CanExecuteImmediatelySelf() const override { return true; }
    bool ExecuteSelf() override
    {
        static constexpr uint8_t kNoText[] = {0};
        SetError(kNotSupportedErr);
        RespondWithError(kNoText);
        return false;
    }
};

}  // namespace

RequestPtr NewGetKQRefRequest(const ServerRequestSource& source) { return std::make_unique<GetKQRefRequest>(source); }
RequestPtr NewRefusedRequest(const ServerRequestSource& source, TSMessage reply) { return std::make_unique<RefusedRequest>(source, reply); }
