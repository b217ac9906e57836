// What happens when the development host goes: the units that it loaded end, the others run on without it.
#include "config/ConfigManager.h"
#include "core/DebugStream.h"
#include "core/times/SplitTimer.h"
#include "exec/profiling/KQProfile.h"
#include "host/Channels.h"
#include "host/ObjectReferences.h"
#include "host/StatechartDebug.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/LinkTable.h"
#include "linker/units/DownLoadableLinkObj.h"
#include <utility>

void ReleaseDownloadedObjects(const JQContext* context)
{
    const AutoCloseOperation operation(true, true, true, 0, nullptr);
    for (const LinkObjWatcher& watcher : WatchLinkObjs(DownLoadableLinkObj::kType)) {
        LinkObj* const object = watcher.Get();
        if (!object || object->Identity().GetContext() != context || !object->HasFlags(DownLoadableLinkObj::kDownloaded))
            continue;
        object->ClearFlags(DownLoadableLinkObj::kDownloaded);
        object->Purge(0, 1);
    }
}

void RTConnection::End()
{
    (void)CloseSocket();
    m_protocol = nullptr;
}

MgErr RTProtocol::CleanUpConnection(bool reportLost)
{
    if (m_cleaningUp || !m_connection)
        return kNoErr;
    m_cleaningUp = true;
    if (m_deploying)
        SetDeploying(false);
    closingCode = kConnClosedErr;
    state = kCreated;
    (void)SetJQRTHostIP(0);
    if (reportLost)
        DBG_REPORT(kDPrintf, "The connection to the development host is lost");
    download = nullptr;
    DisconnectAllStatechartDebugSessions();
    CloseAllConnChannels(m_connection.get());
    m_connection->End();
    EJQObjRefMapping().UnresolveAll();
    const auto connection = m_connection;
    ForgetConnection();  // from here on nobody waits for it any more
    ResumeAllWaitingElements(*connection);
    gKQProfile.mode = 0;
    if (JQContext::IsValidContext(m_context))
        ReleaseDownloadedObjects(m_context);
    (void)channels.Dispose();
    m_cleaningUp = false;
    return kNoErr;
}

namespace {

struct Closing {
    const RTProtocol* protocol;
    SplitTimer patience{5000};  // a host that no longer reads would keep the engine from stopping
};

}  // namespace

static MgErr IsConnectionClosed(void* argument, bool* done)
{
    const auto& closing = *static_cast<const Closing*>(argument);
    *done = !RTProtocolIsListed(closing.protocol) || !closing.protocol->HasHost() || !closing.patience.HasTimeLeft();
    return kNoErr;
}

static void Wait(RTProtocol* protocol)
{
    Closing closing{protocol};
    (void)RTProtocolWaitUntil(protocol->Context(), IsConnectionClosed, &closing);
}

MgErr RTProtocolDisconnect(RTProtocol* protocol, bool reportLost)
{
    DBG_REPORT(kDPrintf, "Disconnecting..");
    if (protocol->HasHost()) {
        MsgInfo message;
        RTMsgInfoInit(protocol->Context(), &message, kOpDisconnect, nullptr, protocol);
        if (!RTProtocolQueueMessage(protocol, message))
            Wait(protocol);
    }
    return RTProtocolIsListed(protocol) ? protocol->CleanUpConnection(reportLost) : kNoErr;
}

MgErr RTProtocolShutdown(JQContext* context)
{
    RTProtocol* const protocol = context ? context->GetRTProtocol() : nullptr;
    if (!protocol)
        return kNoErr;
    protocol->CloseListener();
    return protocol->CleanUpConnection(false);
}
