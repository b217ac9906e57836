// Commands about units that the host has attached to or downloaded.
#include "context/ContextApi.h"
#include "context/ContextIterators.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/times/Clock.h"
#include "debugger/KQDebugger.h"
#include "exec/calls/CallChain.h"
#include "exec/calls/ResetList.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "components/IProbeRuntime.h"
#include "components/PostWork.h"
#include "components/IRemotePanel.h"
#include "host/commands/HostCommand.h"
#include "host/notices/EmbeddedFPObserver.h"
#include "host/notices/Notifications.h"
#include "host/notices/StatechartDebug.h"
#include "panels/units/ProbeValue.h"
#include "panels/units/UnitState.h"
#include "panels/updates/ExtraDCOInfo.h"
#include "panels/viewers/PanelControl.h"
#include "text/streams/InputBuf.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataReader.h"
#include "units/KQDataSpace.h"
#include "units/clones/KQClones.h"
#include "units/graph/KQLinkObj.h"
#include "units/testset/TestSet.h"
#include <memory>

// -- Attaching

// Finds a unit by name. A clone has the name that the host was told with the clone's state.
static Gexon* FindUnit(const std::string& name, JQContext* context)
{
    QualifiedName parts;
    if (name.empty() || parts.FromString(name))
        return nullptr;
    if (Gexon* const unit = FindKQByName(parts, context))
        return unit;
    for (TestSetIterator units(context); units; ++units)
        if ((*units)->m_identity.GetDelimitedName() == name)
            return *units;
    return nullptr;
}

static void Attach(HostCommand& command)
{
    const std::span<const uint8_t> text = command.CountedText();
    const std::string name(text.begin(), text.end());
    const uint32_t hostChannel = command.Header().hostChannel;
    DBG_REPORT(kDPrintf, "KQ " << name.c_str() << ": attaching, remote channelID = " << hostChannel);
    Gexon* const unit = FindUnit(name, command.Context());
    auto* const object = unit ? static_cast<DownLoadableLinkObj*>(unit->m_linkObj) : nullptr;
    MgErr err = object ? command.NameChannel(object, "FinishAttach") : kNotInMemoryErr;
    if (!object)
        DBG_REPORT(kDPrintf, "KQ " << name.c_str() << ": not in memory");
    if (!err && !unit->m_execution.ObservedByRChannel(command.Protocol()->RemoteChannel()))
        err = unit->m_execution.AddRChannel(command.Protocol()->RemoteChannel());
    if (!err) {
        ObservePanelForHost(unit);
        unit->m_flags5 &= ~kKQKeptForHost;
    }
    command.Answer(object, hostChannel, err);
}

// -- State

static void SetState(HostCommand& command)
{
    if (command.Space())
        SetUnitState(command.Unit(), KQInstrState(command.Header().args[0]), KQExecState(command.Header().args[1]));
    command.Acknowledge();
}

static void SuspendCalls(DSHeader* header, uint8_t on)
{
    header->suspendOnCall = on;
    DSRecalcNeedsDebugCheck(header);
}

// Flags that only this engine can decide: whether a unit fits what it uses, and how it is called. A unit that doesn't fit would run if the
// host set them.
constexpr KQPersistFlags1 kDecidedHere = (kKQErrors & ~kKQEditorErrors) | kKQAnyReentrant | kKQSharedClones | kKQPreallocates | kKQSubroutine |
                                         kKQAnyTypedef;

static void SetFlags(HostCommand& command)
{
    const bool on = command.Header().args[0];
    const KQPersistFlags1 mask = KQPersistFlags1(command.Header().args[1]) & ~kDecidedHere;
    if (command.Space()) {
        KeepOwnStateOf(command.Unit());
        KQPersistFlags1& flags = command.Unit()->m_persistFlags1;
        flags = on ? flags | mask : flags & ~mask;
        if (mask & kKQSuspendOnCall)
            SuspendCalls(command.Space()->Header(), on);
        if (mask & (kKQShowsPanelWhenCalled | kKQClosesPanelAfterCall))
            UpdatePanelFlags(command.Unit());
    }
    command.Acknowledge();
}

static void SetSuspend(HostCommand& command)
{
    if (command.Space())
        SuspendCalls(command.Space()->Header(), reinterpret_cast<const uint8_t*>(&command.Header())[49]);
    command.Acknowledge();
}

static void SetAfterProbes(HostCommand& command)
{
    command.Acknowledge(command.Space() ? SetAfterProbesOf(command.Unit(), KQInstrState(command.Header().args[0])) : kBadKQRefErr);
}

static void SetAllDefaults(HostCommand& command)
{
    if (const MgErr err = CodeSetAllDfltsMsg(command.Space(), int32_t(command.Header().args[0])))
        DBG_REPORT(kDPrintf, "A unit's values can't be set to their defaults, err=" << err);
}

static void ClearChart(HostCommand& command)
{
    ClearChartHistory(command.Space(), int32_t(command.Header().args[0]), int32_t(command.Header().args[1]));
}

static void TakePanelControl(HostCommand& command)
{
    constexpr uint32_t kUntilSomebodyAsks = 4;
    if (FPObserver* const local = GetLocalFPObserver(command.Unit()))
        local->SetFPObserverStatusInternal(FPObserver::kWaitsForControl);
    ReassignPanelControl(command.Unit(), command.Header().args[0] != kUntilSomebodyAsks, kTellsClient);
}

// -- Resets run on the main loop after the command, because they may have to send messages to the host

namespace {

struct PostedReset {
    Gexon* Unit() const
    {
        LinkObj* const object = answer.object.Get();
        return object && object->InheritsFrom(kAnyKQLinkObjType) ? GetKQFromLinkObj(object) : nullptr;
    }

    std::shared_ptr<RTConnection> connection;
    bool tellsError;  // the answer has the error of the reset itself
    RTAnswer answer = {};
    DataSpace* stopped = nullptr;
    uint32_t start = 0;  // of the stop
};

}  // namespace

static MgErr Reset(PostedReset& reset)
{
    DataSpace* const dataSpace = reset.Unit() ? reset.Unit()->m_execution.DataBlock() : nullptr;
    if (!dataSpace) {
        DBG_REPORT(kDPrintf, "Reset Fails, Remote ref = " << reset.answer.hostChannel << " not in memory");
        return kArgErr;
    }
    const auto hasAttached = [](DataSpace* program) {
        const DownLoadableLinkObj* const object = LinkObjOfDataSpace(program);
        return object && object->GetEjqChannel();
    };
    reset.stopped = reset.tellsError ? WhatToStop(dataSpace, hasAttached) : dataSpace;
    reset.start = MilliSecs();
    const MgErr err = ContextResetKQ(reset.stopped, 0);
    return reset.tellsError ? err : kNoErr;
}

static bool WaitsForEnd(const PostedReset* reset) { return reset->stopped && IsWorthWaitingFor(reset->stopped, reset->start); }

static void AnswerReset(std::unique_ptr<PostedReset> reset)
{
    AnswerHost(*reset->connection, reset->answer);
    if (Gexon* const unit = reset->Unit())
        (void)RJQKQStateInfo(unit->m_execution.DataBlock());
}

// Resets the unit and answers in any case, because the host waits. The unit may be unloaded by the reset.
static void ResetPosted(std::unique_ptr<PostedReset> reset)
{
    reset->answer.error = CodeOf([&] { return Reset(*reset); });
    // If nothing runs any more, the answer isn't posted: answers to later commands could come before it.
    if (!WaitsForEnd(reset.get()) || PostWork<AnswerReset, WaitsForEnd>({}, std::move(reset)))
        AnswerReset(std::move(reset));
}

static void PostReset(HostCommand& command, bool tellsError)
{
    const auto connection = std::static_pointer_cast<RTConnection>(command.Connection().shared_from_this());
    auto reset = std::make_unique<PostedReset>(connection, tellsError);
    reset->answer = command.AnswerLater();
    reset->answer.object.Watch(command.Object());
    if (const MgErr err = PostWork<ResetPosted>({}, std::move(reset)))
        command.Acknowledge(err);
}

static void ResetUnit(HostCommand& command) { PostReset(command, true); }
static void ResetSpace(HostCommand& command) { PostReset(command, false); }

static void ResetNow(HostCommand& command) { command.Acknowledge(command.Space() ? ContextResetKQ(command.Space(), 0) : kBadKQRefErr); }

// -- Elements that waited for the host

static void GoOn(HostCommand& command)
{
    const auto index = int32_t(command.Header().args[5]);
    MgErr err = kNoElementErr;
    if (DataSpace* const dataSpace = index > 0 ? command.Space() : nullptr)
        err = ResumeWaitingElement(command.Connection(), {index, dataSpace}) ? kNoErr : kCorruptErr;
    if (err == kCorruptErr)
        DBG_REPORT(kDWarn, "DoEnQRunQ: element not found");
    command.Answer(nullptr, command.Header().hostChannel, err);
}

static void Synchronized(HostCommand& command)
{
    if (!ResumeWaitingElement(command.Connection(), {int32_t(command.Header().args[0]), command.Space()}))
        DBG_REPORT(kDWarn, "RTEmbConnection::CommandAction: kOpUQSynchronize: element not found");
}

// -- Probes, statecharts, clones

static void SendProbeValue(HostCommand& command) { command.Acknowledge(kNoErr, command.Header().args[0]); }

static void RunSmartProbe(HostCommand& command)
{
    const auto probe = int32_t(command.Header().args[0]);
    command.Acknowledge(!command.Space() ? kBadKQRefErr : probe <= 0 ? kArgErr : Component<IProbeRuntime>::Get().RunSmartProbe(command.Space(), probe));
}

static void DoStatechart(HostCommand& command)
{
    const std::span<const uint8_t> session = command.CountedText();
    const AutoDSHandle<LStrHandle> name(NewLStrFromStdString({session.begin(), session.end()}));
    HandleStatechartRTOp(command.Unit(), name, command.Header().opCode);
}

static MgErr MergeClones(Gexon* unit, std::span<const uint8_t> data, OrNull<const JQContext*> context)
{
    MemInputBuf buffer(data.data(), data.size());
    JQDataReader reader(&buffer, gJQAPIVersion, context, GetNonSwappingEndianizer(), 0);
    std::unique_ptr<KQNameMapList> map;
    const MgErr err = UnflattenNameMap(&map, &reader, unit->m_identity);
    return err ? err : MergeNameMapFromHost(std::move(map), unit);
}

static void UpdateClones(HostCommand& command)
{
    MgErr err = kNoErr;
    if (Gexon* const unit = command.Unit())
        err = MergeClones(unit, command.Counted(), command.Context());
    else
        DBG_REPORT(kDWarn, "No LinkObj on channel " << command.Header().targetChannel << " for FinishUpdateCloneMap");
    if (err)
        DBG_REPORT(kDWarn, "Failed to merge clone name map for " << command.Unit()->m_identity);
    command.Acknowledge(err);
}

std::span<const HostCommandKind> CommandsForUnits()
{
    static constexpr HostCommandKind kKinds[] = {
        {kOpAttach, Attach, kOpAttachAck},
        {kOpDoResetCommand, ResetUnit, kOpDoResetCommandAck, true},
        {kOpUpdateCloneMap, UpdateClones, kOpUpdateCloneMapAck},
        {kOpSetKQState, SetState, kOpSetInstrStateAck},
        {kOpEnQRunQ, GoOn, kOpEnQRunQAck},
        {kOpResetKQ, ResetNow, kOpResetKQAck},
        {kOpSetAfterProbesState, SetAfterProbes, kOpSetAfterProbesStateAck},
        {kOpSetOrClearKQFlags, SetFlags, kOpSetOrClearKQFlagsEJQ},
        {kOpSetkqSuspendFlag, SetSuspend, kOpSetkqSuspendFlagAck},
        {kOpDoReset, ResetSpace, kOpDoResetAck, true},
        {kOpCodeSetAllDfltMsg, SetAllDefaults, kNoOp, true},
        {kOpHJQReqHiliteFlags, [](HostCommand& command) { (void)SendHiliteFlags(command.Space()); }, kNoOp, true},
        {kOpClearChartHistory, ClearChart, kNoOp, true},
        {kOpControlKQ, TakePanelControl, kNoOp, true},
        {kOpSignalFPActivity, [](HostCommand& command) { command.Unit()->m_execution.SignalFPActivity(); }, kNoOp, true},
        {kOpGetAPData, SendProbeValue, kOpGetAPDataAck},
        {kOpRunSmartProbe, RunSmartProbe, kOpRunSmartProbeAck},
        {kOpStatechartFireRTExec, DoStatechart, kNoOp, true},
        {kOpStatechartConnectSess, DoStatechart, kNoOp, true},
        {kOpStatechartDisconnectSess, DoStatechart, kNoOp, true},
        {kOpUQSynchronize, Synchronized, kNoOp, true},
    };
    return kKinds;
}
