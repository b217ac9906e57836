// Commands about objects that the host has sent: units, libraries, and all that belongs to them.
#include "components/IAppServerExec.h"
#include "components/PostWork.h"
#include "components/IProbeRuntime.h"
#include "components/IRemotePanel.h"
#include "context/ContextApi.h"
#include "context/ContextIterators.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/outside/NestedCall.h"
#include "exec/systems/BackgroundExec.h"
#include "host/commands/ClosedUnits.h"
#include "host/commands/HostCommand.h"
#include "host/commands/StopInTime.h"
#include "host/downloads/DownloadSession.h"
#include "libraries/JQLibrary.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/FlaggedObjects.h"
#include "linker/graph/LinkTable.h"
#include "server/refs/KQRef.h"
#include "text/streams/InputBuf.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataReader.h"
#include "units/graph/KQLinkObj.h"
#include "units/KQDisposal.h"
#include "units/PostedClosings.h"
#include "units/testset/TestSetCleanup.h"
#include <algorithm>

// -- One object

static void CloseProbe(Gexon* probe)
{
    Component<IProbeRuntime>::Get().UnhookProbe(probe, IProbeRuntime::kTimeToEndMs);  // the host may attach it to another wire
    LetGoOfClients(probe);
    probe->MarkAndPurge(0, 1);
}

// Closes a unit. The host waits for no answer, but is told if the unit can't be closed yet.
static void CloseUnit(HostCommand& command)
{
    LinkObj* const object = command.Object();
    if (object && !object->InheritsFrom(kAnyKQLinkObjType))
        DBG_REPORT(kDWarn, "DoCloseInstrument on " << object->GetType());
    Gexon* const unit = command.Unit();
    if (!command.Space())
        return;
    LetGoOfHost(&command.Connection(), unit);
    if (Component<IProbeRuntime>::Get().IsSmartProbe(unit) || unit->Kind() == kProbeKQ)
        CloseProbe(unit);
    else if (const MgErr err = CloseInTime(command.Object())) {
        const DownLoadableWatcher stays(command.Object());
        AnswerHost(command.Connection(), {.opCode = kOpCloseInstrumentFailed, .answers = command.Header().sequence, .hostChannel = command.Header().hostChannel,
                                          .object = stays, .error = err});
        if (stays.Get())
            CloseOnceItEnds(stays.Get());
    }
    CloseWhatMayGoNow();
}

static void CloseLibrary(HostCommand& command)
{
    LinkObj* const object = command.Object();
    if (!object)
        return;
    if (!object->InheritsFrom(JQLibrary::kType))
        DBG_REPORT(kDWarn, "DoCloseJQLib on " << object->GetType() << "!");
    (void)CloseChannel(&command.Connection(), command.Header().targetChannel);
    DBG_REPORT(kDPrintf, "Closing " << object->Identity());
    object->MarkAndPurge(0, 1);
}

static void AttachLibrary(HostCommand& command)
{
    const std::span<const uint8_t> data = command.Counted();
    MemInputBuf buffer(data.data(), data.size());
    JQDataReader reader(&buffer, gJQAPIVersion, command.Context(), GetNonSwappingEndianizer(), 0);
    MgErr err = kNoErr;
    const LinkIdentity identity = LinkIdentity::LinkIdentityUnflatten(&err, &reader, nullptr, command.Context());
    auto* const library = err ? nullptr : static_cast<DownLoadableLinkObj*>(LinkObjFindByName(identity, JQLibrary::kType));
    const uint32_t hostChannel = command.Header().hostChannel;
    DBG_REPORT(kDPrintf, "JQLibrary " << identity << ": attaching, remote channelID = " << hostChannel);
    if (!err)
        err = library ? command.NameChannel(library, "FinishAttachJQLib") : kNotInMemoryErr;
    if (!library)
        DBG_REPORT(kDPrintf, "JQLibrary " << identity << ": not in memory");
    command.Answer(library, hostChannel, err);
}

// -- Whole applications

static bool IsPoly(const Gexon* unit) { return unit->Kind() == kPolyKQ; }

namespace {

// The objects of an application that the host closes. Viewers and clients of units that stay loaded aren't told.
class ClosedApplication {
public:
    ClosedApplication(LinkObj* top, const HostCommand& command) : m_top(top)
    {
        top->MarkApp(m_closes, m_marks.Flag(2));
        if (!command.Data().empty())
            for (TestSetIterator unit(command.Context()); unit; ++unit)
                if (IsPoly(*unit) && (*unit)->m_linkObj)
                    (*unit)->m_linkObj->MarkApp(m_closes, m_marks.Flag(2));
        m_objects = WatchFlagged(m_closes);
        if (Gexon* const unit = UnitOf(top))
            ForgetClosings(unit);  // a posted closing holds the unit
        MarkAll(m_stays, m_visited, &ClosedApplication::Stays);
        (void)LinkObj::MarkAppRefers(top, m_visited, m_visited);
        MarkAll(m_opened, m_opened, &ClosedApplication::IsOpenForPrograms);
    }
    // Stops the units that will be closed, and clones of them that clients run.
    MgErr Stop(const JQContext* context) const
    {
        std::vector<const Gexon*> units;
        for (const LinkObjWatcher& each : m_objects)
            if (const Gexon* const unit = UnitOf(each.Get()); unit && unit->GetContext() == context && Ends(unit))
                units.push_back(unit);
        return StopInTime(RunsOf(units), context);
    }
    void Close(RTConnection& host)
    {
        const AutoCloseOperation operation(AutoCloseOperation::kDirect);
        for (const LinkObjWatcher& each : m_objects)
            if (Gexon* const unit = UnitOf(each.Get()); unit && !each.Get()->HasFlags(m_stays)) {
                ForgetClosings(unit);
                each.Get()->HasFlags(m_opened) ? CloseForHost(host, unit) : LetGoOfViewersAndClients(unit);
            }
        for (const LinkObjWatcher& each : m_objects)  // what is open remains until it has no more references
            if (each.Get() && each.Get()->InheritsFrom(DownLoadableLinkObj::kType) && !each.Get()->HasFlags(m_stays))
                each.Get()->MarkAndPurge(0, 1);
    }

private:
    // Marks the units for which the test is true, and all that these need. What stays may have started or opened others, so it asks again.
    void MarkAll(LinkObjFlags mark, LinkObjFlags visited, bool (ClosedApplication::*test)(const Gexon*) const)
    {
        for (bool marksMore = true; std::exchange(marksMore, false);)
            for (const LinkObjWatcher& each : m_objects)
                if (const Gexon* const unit = UnitOf(each.Get()); unit && !each.Get()->HasFlags(m_stays | mark) && (this->*test)(unit))
                    marksMore |= each.Get()->MarkApp(mark, visited) > 0;
    }
    // Tells the host that the unit is closed, although it remains loaded: the host gets no more values of it.
    static void CloseForHost(RTConnection& host, Gexon* unit)
    {
        auto* const object = static_cast<DownLoadableLinkObj*>(unit->m_linkObj);
        if (host.Protocol() && object->GetEjqChannel()) {
            MsgInfo message;
            RTMsgInfoInit(nullptr, &message, kOpInstrumentClosed, object, host.Protocol());
            message.linkObj.Watch(nullptr);  // the message names the channel that is closed here
            (void)RTProtocolQueueMessage(host.Protocol(), message);
        }
        LetGoOfHost(&host, unit);
    }
    bool Stays(const Gexon* unit) const
    {
        return IsNeededByOthers(unit, m_closes) || (unit->m_linkObj == m_top ? IsHeld(unit) : !KQIsProbe(unit) && IsInUse(unit));
    }
    // Returns whether the object is one that goes.
    bool Goes(OrNull<const LinkObj*> object) const { return object && object->HasFlags(m_closes) && !object->HasFlags(m_stays | m_opened); }
    // Returns whether a program that doesn't go has opened the unit, or a client if mayBeClient is set. Those that go release it only after their end.
    bool HasOtherOpener(const Gexon* unit, bool mayBeClient) const
    {
        return std::ranges::any_of(RefsOfKQ(unit), [=, this](uint32_t number) {
            const KQRef* const ref = ResolveKQRef(number);
            const LinkObj* const opener = ref ? LinkObjFindByName(ref->openedBy, kAnyKQLinkObjType) : nullptr;
            return ref && !(ref->refFlags & kKQRefUncounted) && (opener ? !Goes(opener) : mayBeClient);
        });
    }
    bool IsOpenForOthers(const Gexon* unit) const { return unit->m_remoteViewers || HasOtherOpener(unit, true); }
    // A unit that needs the closed program doesn't count, since the host could no longer close that one.
    bool IsOpenForPrograms(const Gexon* unit) const { return !unit->m_linkObj->HasFlags(m_visited) && HasOtherOpener(unit, false); }
    // Returns whether the unit runs by itself, and no program that goes has started that. If it doesn't run, returns whether somebody else has
    // opened it, and not the host.
    bool IsInUse(const Gexon* unit) const
    {
        std::vector<DataSpace*> runs = RunsOf({unit});
        std::erase_if(runs, [](const DataSpace* each) { return !RunsItself(each->Header()->unit); });
        if (runs.empty())
            return !static_cast<DownLoadableLinkObj*>(unit->m_linkObj)->GetEjqChannel() && IsOpenForOthers(unit);
        return std::ranges::any_of(runs, [this](const DataSpace* each) {
            const auto goes = [this](const LinkIdentity& starter) { return Goes(LinkObjFindByName(starter, kAnyKQLinkObjType)); };
            return std::ranges::none_of(each->Header()->unit->m_startedBy, goes);
        });
    }
    // The closed program itself may have to stay because a unit that stays refers back to it. Its run ends all the same.
    bool Ends(const Gexon* unit) const
    {
        const bool stays = unit->m_linkObj == m_top ? IsNeededByOthers(unit, m_closes) : unit->m_linkObj->HasFlags(m_stays);
        return unit->Kind() != kProbeKQ && !stays && !IsHeld(unit);
    }

    const AutoLinkObjFlags m_marks{5, AutoLinkObjFlags::kTransient};  // taken together, because releasing flags searches all loaded objects
    // m_closes marks the application's objects; m_stays those that stay for others, and all that these need.
    const LinkObjFlags m_closes = m_marks.Flag(0), m_stays = m_marks.Flag(1);
    // m_opened marks what other programs have opened, and all that this needs; m_visited what stays, and then also what needs the closed program.
    const LinkObjFlags m_opened = m_marks.Flag(4), m_visited = m_marks.Flag(3);
    const LinkObj* const m_top;  // may be deleted while Stop waits
    std::vector<LinkObjWatcher> m_objects;
};

}  // namespace

static void CloseApplication(HostCommand& command)
{
    DownLoadableLinkObj* object = command.Object();
    if (!object)
        object = FindDownloadedLinkObjByHostChannel(command.Header().hostChannel, command.Context());
    const DownLoadableWatcher watcher(object);
    const Gexon* const unit = UnitOf(object);
    MgErr err = object && !(unit && unit->Kind() == kProbeKQ) ? kNoErr : kNotInMemoryErr;
    if (!err) {
        const LinkIdentity identity = object->Identity();
        ClosedApplication application(object, command);
        err = application.Stop(command.Context());
        if (!err)
            application.Close(command.Connection());
        if (!err && LinkObjFindByName(identity, kLinkBaseType)) {
            DBG_REPORT(kDWarn, "FinishDocMod: Couldn't close LinkObj required to be closed");
            err = kWrongStateErr;
        }
    }
    command.Answer(watcher.Get(), command.Header().hostChannel, err);
}

// Stops calls for which outside code waits. Returns false if there are none.
static bool StopCallsOf(const Gexon* proxyCaller)
{
    bool any = false;
    for (DataSpace* each = proxyCaller->m_execution.dataBlock; each; each = each->Header()->nextClone)
        if (Component<IAppServerExec>::Get().ProxyCallerAsyncRef_InSyncGo(each->Header()->proxyCallerRef)) {
            ContextResetDataSpace(each, 0);
            any = true;
        }
    return any;
}

// Stops all units without waiting for their end, which the removal does. Returns whether outside code was calling any.
static bool StopAll(JQContext* context)
{
    bool anyCalls = false;
    for (TestSetIterator unit(context); unit; ++unit) {
        (*unit)->m_flags5 &= ~kKQKeptForHost;
        if ((*unit)->Kind() == kPxCallerKQ)
            anyCalls |= StopCallsOf(*unit);
        else if ((*unit)->m_execution.CanReset() && (*unit)->m_execution.DataBlock())
            (void)ContextResetKQ((*unit)->m_execution.DataBlock(), 0);
    }
    return anyCalls;
}

static MgErr StopAllInTime(JQContext* context)
{
    (void)StopAll(context);
    return WaitForStopped(context);
}

// Returns whether all units may be removed. They are removed even if the host has disconnected, because the next host would take them for
// its own; but not once the next host is connected, which may have sent units already.
static bool MayRemoveAll(const RTConnection& connection)
{
    const RTProtocol* const protocol = JQContext::IsValidContext(connection.Context()) ? connection.Context()->GetRTProtocol() : nullptr;
    const RTConnection* const host = protocol ? protocol->ListedConnection() : nullptr;
    return protocol && (!host || host == &connection);
}

static MgErr StopAndRemoveAll(const RTConnection& connection)
{
    if (!MayRemoveAll(connection))
        return kNoErr;
    JQContext* const context = connection.Context();
    const RemovalOfAll opensNoUnits(context);
    if (const MgErr err = StopAllInTime(context))
        return err;
    if (MayRemoveAll(connection)) {
        (void)CleanUpTestSet(0, 1, context, false);
        if (context->FirstKQ())
            DBG_REPORT(kDWarn, "RTEmbConnection::CommandAction: kOpCleanUpTestSet: CloseAllLinkObjs did not clean up all KQs");
    }
    return kNoErr;
}

static void RemoveAll(RTConnection& connection, RTAnswer answer)
{
    answer.error = CodeOf([&] { return StopAndRemoveAll(connection); });  // the host waits for the answer, also if memory was short
    if (connection.Protocol())
        connection.Protocol()->hierarchyWord = 0;
    AnswerHost(connection, answer);
}

// Stops all units. Returns whether the main thread is still in the middle of calling or running one of them.
static bool IsInsideOfAny(JQContext* context) { return (StopAll(context) && Component<INestedCalls>::Get().IsInside()) || SetAside::IsAnyIn(context); }

namespace {

// A removal that waits for the outermost loop. The main thread may never reach it: a unit that it gets ready doesn't have to end.
struct PostedRemoval {
    std::shared_ptr<RTConnection> connection;
    RTAnswer answer;
    bool isInside = false;  // of one of the units, so a loop inside of a call is none of the outermost kind
    uint32_t since = MilliSecs();

    bool MayBegin() const { return Component<IJQMain>::Get().WIsAtRootLevel() && !(isInside && Component<INestedCalls>::Get().IsInside()); }
    bool HasTime() const { return !connection->Protocol() || MilliSecs() - since < kPatienceOfHostsMs; }  // a host that has gone doesn't wait
};

}  // namespace

static int32_t MustWait(const PostedRemoval* removal) { return !removal->MayBegin() && removal->HasTime(); }

// Removes all units, or posts itself again if the main thread is inside one of them, which it may have entered since the host's request.
static void Remove(std::unique_ptr<PostedRemoval> removal)
{
    const std::shared_ptr<RTConnection> connection = removal->connection;
    RTAnswer answer = removal->answer;
    const bool mayRemove = MayRemoveAll(*connection), mayBegin = removal->MayBegin();
    answer.error = CodeOf([&]() -> MgErr {
        if (!mayBegin)
            return mayRemove ? NameWhatDoesntEnd(connection->Context()) : kNoErr;
        removal->isInside = mayRemove && IsInsideOfAny(connection->Context());
        return removal->isInside ? PostWork<Remove, MustWait>({}, std::move(removal)) : kNoErr;
    });
    if (answer.error || !mayBegin)
        AnswerHost(*connection, answer);
    else if (removal)  // otherwise it was posted again
        RemoveAll(*connection, answer);
}

static void CleanUp(HostCommand& command)
{
    GiveUpDownload(command.Connection());
    const RTAnswer answer = {.opCode = kOpCleanedUpTestSet, .answers = command.Header().sequence};
    const bool isInside = IsInsideOfAny(command.Context());
    if (!isInside && Component<IJQMain>::Get().WIsAtRootLevel())
        RemoveAll(command.Connection(), answer);
    else
        OrThrow(PostWork<Remove, MustWait>({}, std::make_unique<PostedRemoval>(
            std::static_pointer_cast<RTConnection>(command.Connection().shared_from_this()), answer, isInside)));
    (void)command.AnswerLater();  // RemoveAll sends the answer, or has done so already
}

static void ReportHierarchy(HostCommand& command)
{
    bool& isOn = command.Connection().reportsHierarchy;
    isOn = !isOn;
    if (isOn)
        command.AcknowledgeBare();
}

// -- Deployments: objects that are sent remain loaded at least until the deployment ends

static void BeginDeployment(HostCommand& command)
{
    GiveUpDownload(command.Connection());
    if (command.Protocol()->IsDeploying())
        DBG_REPORT(kDWarnInternal, "Deployment started without ending previous one!");
    command.Protocol()->SetDeploying(true);
    CloseWhatMayGoNow();  // otherwise an old unit would remain in place of the one that the host sends
}

static void EndDeployment(HostCommand& command)
{
    if (!command.Protocol()->IsDeploying())
        DBG_REPORT(kDWarnInternal, "Deployment ended that was never started!");
    GiveUpDownload(command.Connection());
    command.Protocol()->SetDeploying(false);
    ReleaseDownloadedObjects(command.Context());
}

std::span<const HostCommandKind> CommandsForObjects()
{
    static constexpr HostCommandKind kKinds[] = {
        {kOpCloseInstrument, CloseUnit},
        {kOpReportHierInfo, ReportHierarchy, kOpJQHierInfo},
        {kOpCloseApp, CloseApplication, kOpCloseAppAck},
        {kOpCleanUpTestSet, CleanUp, kOpCleanedUpTestSet},
        {kOpCloseJQLib, CloseLibrary},
        {kOpAttachJQLib, AttachLibrary, kOpAttachJQLibAck},
        {kOpDocMod, CloseApplication, kOpCloseAppAck},
        {kOpBeginDeployment, BeginDeployment},
        {kOpEndDeployment, EndDeployment},
    };
    return kKinds;
}
