// What happens when the development host goes: its units run on without it.
#include "components/IContextProfiler.h"
#include "components/IProbeRuntime.h"
#include "context/ContextApi.h"
#include "context/ContextIterators.h"
#include "core/DebugStream.h"
#include "core/Surely.h"
#include "core/times/SplitTimer.h"
#include "debugger/EachDataSpace.h"
#include "exec/dataspace/DataSpace.h"
#include "host/commands/ClosedUnits.h"
#include "host/commands/HostCommand.h"
#include "host/commands/StopInTime.h"
#include "host/connection/Channels.h"
#include "host/connection/RTEmbConnection.h"
#include "host/notices/StatechartDebug.h"
#include "instruments/TagExchange.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/FlaggedObjects.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"
#include "units/KQDisposal.h"
#include <utility>

// What the host has deployed runs, and can be run, without it. A deployment that breaks off leaves nothing: the next one would take
// what is there for its own.
static void KeepAttachedUnits(const JQContext* context, bool wasDeploying)
{
    const uint64_t isNotKept = kSentAsProbe | (wasDeploying ? DownLoadableLinkObj::kDownloaded : 0);
    for (TestSetIterator units(context); units; ++units) {
        Gexon& unit = **units;
        auto* const object = static_cast<KQLinkObj*>(unit.m_linkObj);
        if (object && object->GetEjqChannel() && unit.m_execution.dataBlock && !KQIsProbe(&unit) && !object->HasFlags(isNotKept))
            unit.m_flags5 |= kKQKeptForHost;
    }
}

static Gexon* FindProbeOfHost(const DataSpace* dataSpace)
{
    auto* probe = static_cast<Gexon*>(dataSpace->Header()->probeUnits);
    while (probe && !(probe->m_linkObj && probe->m_linkObj->HasFlags(kSentAsProbe)))
        probe = probe->m_probe.next;
    return probe;
}

// Those of a remote debugger stay.
static void RemoveProbes(const JQContext* context)
{
    const AutoCloseOperation operation(AutoCloseOperation::kDirect);  // they go at its end
    ForEachDataSpace(context, [](const DataSpace* each) {
        while (Gexon* const probe = FindProbeOfHost(each)) {
            Component<IProbeRuntime>::Get().UnhookProbe(probe);
            (void)probe->MarkAndPurge(0, 1);
        }
    });
}

// Those who have one of its units open would keep it for the next deployment, which brings another one.
static void LetGoOfUnfinishedUnits(const JQContext* context)
{
    for (const LinkObjWatcher& watcher : WatchFlagged(DownLoadableLinkObj::kDownloaded)) {
        Gexon* const unit = UnitOf(watcher.Get());
        if (!unit || unit->GetContext() != context || IsHeld(unit) || IsCalledByOthers(unit, DownLoadableLinkObj::kDownloaded))
            continue;
        for (DataSpace* const run : RunsOf({unit}))
            (void)ContextResetKQ(run, 0);
        LetGoOfViewersAndClients(unit);
        if (watcher.Get())
            CloseOnceItEnds(static_cast<DownLoadableLinkObj*>(watcher.Get()));
    }
}

void ReleaseDownloadedObjects(const JQContext* context)
{
    const AutoCloseOperation operation(AutoCloseOperation::kDirect);
    for (const LinkObjWatcher& watcher : WatchFlagged(DownLoadableLinkObj::kDownloaded | kSentAsProbe)) {
        auto* const object = static_cast<DownLoadableLinkObj*>(watcher.Get());
        if (!object || !object->InheritsFrom(DownLoadableLinkObj::kType) || object->Identity().GetContext() != context)
            continue;
        object->ClearFlags(DownLoadableLinkObj::kDownloaded);
        if (!object->GetEjqChannel())  // else the host says when
            object->Purge(0, 1);
    }
}

void RTConnection::Detach()
{
    (void)CloseSocket();
    m_protocol = nullptr;
}

// Each step happens, or the next host would be kept out.
MgErr RTProtocol::CleanUpConnection(bool reportLost)
{
    if (m_cleaningUp || !m_connection)
        return kNoErr;
    m_cleaningUp = true;
    const bool wasDeploying = m_deploying;
    if (wasDeploying)
        SetDeploying(false);
    closingCode = kConnClosedErr;
    state = kCreated;
    (void)SetJQRTHostIP(0);
    if (reportLost)
        DBG_REPORT(kDPrintf, "The connection to the development host is lost");
    download = nullptr;  // also when the next host is there by then
    const auto connection = m_connection;
    const bool hasContext = JQContext::IsValidContext(m_context);
    Surely([&] { ForgetTagListsOf(connection->Peer()); });
    Surely([&] { DisconnectStatechartDebugSessions(m_context); });
    Surely([&] { hasContext ? KeepAttachedUnits(m_context, wasDeploying) : void(); });
    Surely([&] { CloseAllConnChannels(connection.get()); });
    Surely([&] { connection->Detach(); });
    ForgetConnection();  // from here on nobody waits for it any more
    Surely([&] { ResumeWaitingElements(*connection); });
    RTEmbConnection& host = static_cast<RTEmbConnection&>(*connection);
    host.objects.UnresolveAll();  // for who still holds the connection
    Surely([&] { host.attributeCalls.SignalAll(kConnClosedErr); });
    Surely([&] { host.FinishDialogs(); });
    Surely([&] { Component<IContextProfiler>::Get().SetProfilerState(false, m_context); });
    Surely([&] { hasContext ? RemoveProbes(m_context) : void(); });
    Surely([&] { hasContext && wasDeploying ? LetGoOfUnfinishedUnits(m_context) : void(); });
    Surely([&] { hasContext ? ReleaseDownloadedObjects(m_context) : void(); });
    (void)channels.Dispose();
    m_cleaningUp = false;
    return kNoErr;
}

namespace {

struct Closing {
    RTProtocol* protocol;
    SplitTimer patience{500};  // a host that no longer reads would keep the main loop
};

}  // namespace

// Else the goodbye couldn't be sent, and the host has gone. Reading doesn't notice that, perhaps: the next command is read once the
// main loop has done what was posted before, and an engine that ends does nothing of that any more.
static bool IsSayingGoodbye(RTProtocol* protocol)
{
    const auto connection = protocol->HasHost() ? HeldConnection(protocol) : nullptr;
    return connection && (connection->IsWriting() || connection->Queue().Count());
}

static MgErr IsConnectionClosed(void* argument, bool* done)
{
    const auto& closing = *static_cast<const Closing*>(argument);
    *done = !RTProtocolIsListed(closing.protocol) || !IsSayingGoodbye(closing.protocol) || !closing.patience.HasTimeLeft();
    return kNoErr;
}

static void Wait(RTProtocol* protocol)
{
    Closing closing{protocol};
    (void)RTProtocolWaitUntil(protocol->Context(), IsConnectionClosed, &closing);
}

MgErr RTProtocolDisconnect(RTProtocol* protocol, bool reportLost)
{
    if (protocol->HasHost()) {
        DBG_REPORT(kDPrintf, "Disconnecting..");
        MsgInfo message;
        RTMsgInfoInit(protocol->Context(), &message, kOpDisconnect, nullptr, protocol);
        if (!RTProtocolQueueMessage(protocol, message))
            Wait(protocol);
    }
    return RTProtocolIsListed(protocol) ? protocol->CleanUpConnection(reportLost) : kNoErr;
}
