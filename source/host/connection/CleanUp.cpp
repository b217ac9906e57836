// Cleans up when the development host disconnects: its units continue without it.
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
#include "host/downloads/DownloadSession.h"
#include "host/notices/StatechartDebug.h"
#include "instruments/TagExchange.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/FlaggedObjects.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"
#include "units/KQDisposal.h"
#include <utility>

// Keeps the units that the host has deployed: they continue to run, and can be run, without it. An unfinished deployment is removed,
// because the next one would take its units for its own.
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

// Removes the host's probes. Those of a remote debugger stay.
static void RemoveProbes(const JQContext* context)
{
    const AutoCloseOperation operation(AutoCloseOperation::kDirect);  // the probes are unloaded when the operation ends
    ForEachDataSpace(context, [](const DataSpace* each) {
        while (Gexon* const probe = FindProbeOfHost(each)) {
            Component<IProbeRuntime>::Get().UnhookProbe(probe);
            (void)probe->MarkAndPurge(0, 1);
        }
    });
}

// Stops the units of an unfinished deployment. The next deployment brings new ones, and first closes those that are still there.
static std::vector<LinkObjWatcher> StopUnfinishedUnits(const JQContext* context)
{
    std::vector<LinkObjWatcher> stopped;
    for (const LinkObjWatcher& watcher : WatchFlagged(DownLoadableLinkObj::kDownloaded)) {
        Gexon* const unit = UnitOf(watcher.Get());
        if (!unit || unit->GetContext() != context || IsHeld(unit) || IsNeededByOthers(unit, DownLoadableLinkObj::kDownloaded))
            continue;
        for (DataSpace* const run : RunsOf({unit}))
            (void)ContextResetKQ(run, 0);
        CloseOnceItEnds(static_cast<DownLoadableLinkObj*>(watcher.Get()));
        stopped.push_back(watcher);
    }
    return stopped;
}

// Returns the objects that hosts have sent, which no longer remain loaded for their sake.
static std::vector<LinkObjWatcher> TakeDownloadedObjects(const JQContext* context)
{
    std::vector<LinkObjWatcher> objects = WatchFlagged(DownLoadableLinkObj::kDownloaded | kSentAsProbe);
    std::erase_if(objects, [=](const LinkObjWatcher& each) {
        return !each.Get()->InheritsFrom(DownLoadableLinkObj::kType) || each.Get()->Identity().GetContext() != context;
    });
    for (const LinkObjWatcher& each : objects)
        each.Get()->ClearFlags(DownLoadableLinkObj::kDownloaded);
    return objects;
}

static void Release(const std::vector<LinkObjWatcher>& objects)
{
    const AutoCloseOperation operation(AutoCloseOperation::kDirect);
    for (const LinkObjWatcher& each : objects) {
        auto* const object = static_cast<DownLoadableLinkObj*>(each.Get());
        if (object && !object->GetEjqChannel())  // otherwise the host decides when to close it
            object->Purge(0, 1);
    }
}

void ReleaseDownloadedObjects(const JQContext* context) { Release(TakeDownloadedObjects(context)); }

// Removes what the host has sent. Units of an unfinished deployment are also closed for their viewers and clients, which would otherwise keep them
// loaded. That can take as long as a client's run, and the next host may send other objects meanwhile. So the objects are chosen before.
static void RemoveSentObjects(const JQContext* context, bool wasDeploying)
{
    std::vector<LinkObjWatcher> unfinished;
    if (wasDeploying)
        Surely([&] { unfinished = StopUnfinishedUnits(context); });
    const std::vector<LinkObjWatcher> sent = TakeDownloadedObjects(context);
    for (const LinkObjWatcher& each : unfinished)
        if (Gexon* const unit = UnitOf(each.Get()))
            Surely([=] { LetGoOfViewersAndClients(unit); });
    Release(sent);
}

void RTConnection::Detach()
{
    (void)CloseSocket();
    m_protocol = nullptr;
}

// Cleans up after the host. Each step is done even if another one fails, because the next host couldn't connect otherwise.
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
    const auto connection = m_connection;
    if (const auto session = std::exchange(download, nullptr))  // ends the download even if the next host is connected by then
        Surely([&] { LogCutDownload(static_cast<RTEmbConnection&>(*connection), *session); });
    JQContext* const context = m_context;
    const auto cleanUpUnits = [=](auto work) { Surely([&] { JQContext::IsValidContext(context) ? work(context) : void(); }); };
    Surely([&] { ForgetTagListsOf(connection->Peer()); });
    Surely([&] { DisconnectStatechartDebugSessions(m_context); });
    cleanUpUnits([=](JQContext* units) { KeepAttachedUnits(units, wasDeploying); });
    Surely([&] { CloseAllConnChannels(connection.get()); });
    Surely([&] { connection->Detach(); });
    ForgetConnection();  // threads that wait for the host's answers stop waiting here
    Surely([&] { ResumeWaitingElements(*connection); });
    RTEmbConnection& host = static_cast<RTEmbConnection&>(*connection);
    host.objects.UnresolveAll();  // other threads may still hold the connection
    Surely([&] { host.attributeCalls.SignalAll(kConnClosedErr); });
    Surely([&] { host.FinishDialogs(); });
    (void)channels.Dispose();
    m_cleaningUp = false;  // what follows may wait for programs that end. Meanwhile the next host may come, and go
    Surely([&] { Component<IContextProfiler>::Get().SetProfilerState(false, context); });
    cleanUpUnits(RemoveProbes);
    cleanUpUnits([=](JQContext* units) { RemoveSentObjects(units, wasDeploying); });
    return kNoErr;
}

namespace {

struct Closing {
    RTProtocol* protocol;
    SplitTimer patience{500};  // a host that no longer reads must not block the main loop
};

}  // namespace

// Returns whether the goodbye is still being sent. If it isn't, it was sent, or the host has disconnected. The reader may not notice that:
// it reads the next command only after the main loop has done all posted work, which an engine that is ending no longer does.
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
