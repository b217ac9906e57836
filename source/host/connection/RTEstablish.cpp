#include "host/connection/RTEstablish.h"
#include "config/ConfigManager.h"
#include "config/CPUInformation.h"
#include "config/OpSystemInfo.h"
#include "config/Settings.h"
#include "context/ContextIterators.h"
#include "core/DebugStream.h"
#include "core/MGAppInterface.h"
#include "core/memory/MemoryManager.h"
#include "diagnostics/AlwaysLogged.h"
#include "diagnostics/errors/ErrorTexts.h"
#include "diagnostics/errors/Language.h"
#include "exec/systems/PlatformCodes.h"
#include "host/connection/RTEmbConnection.h"
#include "host/connection/RTProtocol.h"
#include "net/DbgFmtAddr.h"
#include "net/NConn.h"
#include <memory>

static RTEstablishHeader NewHeader(HostRefusal result)
{
    RTEstablishHeader header = {};
    header.verifier = kRTVerifier;
    header.protocolVersion = kRTProtocolVersion;
    header.apiVersion = gMGApp->GetJQAPIVersion();
    header.result = result;
    return header;
}

// -- Refused connections

// A refusal that is being sent. If a socket is closed with unread data, the peer may lose what was just written, so the host's header is
// read first.
struct Rejection {
    RTEstablishHeader header;
    bool isWritten = false;
};

static void GoOnRejecting(std::unique_ptr<Rejection> rejection, uint32_t socket, MgErr err);

static void RejectHostConnectionCallback(NCEvt* event, uint32_t socket)
{
    GoOnRejecting(std::unique_ptr<Rejection>(reinterpret_cast<Rejection*>(event->refcon)), socket, event->err);
}

static void GoOnRejecting(std::unique_ptr<Rejection> rejection, uint32_t socket, MgErr err)
{
    constexpr int32_t kPatienceMs = 1000;
    if (!err && !rejection->isWritten) {
        rejection->isWritten = true;
        int32_t count = sizeof rejection->header;
        err = NCReadTimed(socket, &rejection->header, &count, kPatienceMs, RejectHostConnectionCallback, reinterpret_cast<uint32_t>(rejection.get()),
                          kReadAll);
        if (err == kInProgressErr)
            return void(rejection.release());
    }
    if (const MgErr closing = NCClose(socket))
        DBG_REPORT(kDPrintf, "mgErr = " << closing << " closing second FP connection");
}

void RejectHostConnection(uint32_t socket, HostRefusal reason)
{
    std::unique_ptr<Rejection> rejection(new (std::nothrow) Rejection{NewHeader(reason)});
    if (!rejection) {
        NCClose(socket);
        return;
    }
    int32_t count = sizeof rejection->header;
    const MgErr err =
        NCWriteTimed(socket, &rejection->header, &count, -1, RejectHostConnectionCallback, reinterpret_cast<uint32_t>(rejection.get()));
    err == kInProgressErr ? void(rejection.release()) : GoOnRejecting(std::move(rejection), socket, err);
}

// -- Accepted connections

static uint32_t CountUnits(const JQContext* context)
{
    uint32_t count = 0;
    for (TestSetIterator units(context); units; ++units)
        ++count;
    return count;
}

static RTEstablishHeader Reply(const JQContext* context, HostRefusal result)
{
    RTEstablishHeader reply = NewHeader(result);
    reply.cpu = kCPUPowerPC;
    reply.system = kOSVxWorks;
    reply.unitCount = CountUnits(context);
    reply.flags = 1;
    reply.language = GetJQLanguage();
    reply.cpuFeatures = uint8_t(GetDefCPUInfo()->FeatureFlags() >> 31);
    return reply;
}

static HostRefusal Judge(const RTEstablishHeader& host)
{
    HostRefusal result = kHostAccepted;
    if (host.verifier != kRTVerifier) {
        DBG_REPORT(kDPrintf, "FPProtoSrvrEstablishAction: verifier failed, value = " << DbgFmtHex(host.verifier));
        result |= kWrongVerifier;
    }
    if (host.protocolVersion != kRTProtocolVersion) {
        DBG_REPORT(kDPrintf, "FPProtoSrvrEstablishAction: protocol version failed, value = " << host.protocolVersion);
        result |= kWrongProtocolVersion;
    }
    return result;
}

static bool IsLittleEndian(const RTEstablishHeader& host)
{
    return IsKnownHostPlatformCode(GetPlatformCodeForTarget(JQAppOSTarget(host.system), JQAppCPUTarget(host.cpu)));
}

// Requests the texts of error codes that the settings name, unless this engine has its own.
static void RequestErrorList(RTProtocol* protocol)
{
    int32_t families = 0;
    if (!ReadSetting("RTDownloadErrors") || (GGetNumErrorFamilies(&families), families))
        return;
    UHandle list = DSNewHClr(sizeof(int32_t));
    if (!list)
        return;
    (void)CfgGetDefault(kCfgCPStr, "RTDownloadErrorList", list);
    MsgInfo message;
    RTMsgInfoInit(protocol->Context(), &message, kOpRequestErrorList, nullptr, protocol);
    message.SetData(list, true);
    (void)RTProtocolQueueMessage(protocol, message);
}

int32_t RTEmbConnection::EstablishAction(MgErr)
{
    RTProtocol* const protocol = Protocol();
    if (!JQContext::IsValidContext(Context()))
        return 0;
    const RTEstablishHeader host = EstablishHeader();
    const HostRefusal result = Judge(host);
    SetHostIsLittleEndian(IsLittleEndian(host));
    SendEstablishReply(Reply(Context(), result));
    if (!Protocol())
        return 0;
    if (result) {
        (void)protocol->CleanUpConnection(false);
        return 0;
    }
    protocol->hostHeader = host;
    protocol->closingCode = kNoErr;
    protocol->state = RTProtocol::kEstablished;
    {
        const AlwaysLogged event;
        DBG_REPORT(kDPrintf, DbgFmtAddr(Peer()) << " is the development host now");
    }
    if (std::exchange(protocol->isFirstHost, false))
        RequestErrorList(protocol);
    (void)protocol->SetJQRTHostIP(Peer().ip);
    return 1;
}
