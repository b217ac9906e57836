#include "host/notices/Notifications.h"
#include "components/IContextProfiler.h"
#include "components/IRemotePanel.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/ThThread.h"
#include "exec/charts/StripChart.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/mirror/RemoteKQObj.h"
#include "exec/panel/DCOTransfer.h"
#include "exec/panel/PanelData.h"
#include "exec/systems/ExecQ.h"
#include "host/connection/Channels.h"
#include "host/connection/RTEmbConnection.h"
#include "host/connection/RTRChannel.h"
#include "linker/graph/LinkFlags.h"
#include "net/NetErrors.h"
#include "panels/asking/RemoteDialogs.h"
#include "panels/viewers/FPObserver.h"
#include "text/strings/StringUtils.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"
#include "units/testset/TreeMarks.h"
#include <algorithm>
#include <cstring>

// -- Which host is told

namespace {

enum Needs { kHost, kChannel, kOpenWindow };  // a host is connected; it also knows the unit; it also shows the unit's panel

// Returns null if no host needs messages about the unit of that data space.
RTProtocol* HostOf(DataSpace* dataSpace, Needs needs)
{
    RTProtocol* protocol = nullptr;
    RTConnection* connection = nullptr;
    if (!GetActiveProtocolForDS(dataSpace, &protocol, &connection) || !protocol->RTProtoServer())
        return nullptr;
    const bool hasChannel = needs == kHost || LinkObjOfDataSpace(dataSpace)->GetEjqChannel();
    return hasChannel && (needs != kOpenWindow || dataSpace->Header()->windowOpen) ? protocol : nullptr;
}

class UnitMessage {
public:
    UnitMessage(DataSpace* dataSpace, RTOpCode opCode, Needs needs) : m_protocol(HostOf(dataSpace, needs))
    {
        if (m_protocol)
            RTMsgInfoInitForDS(m_protocol->Context(), &m_message, opCode, dataSpace, m_protocol);
    }

    bool HasHost() const { return m_protocol; }
    RTProtocol* Protocol() const { return m_protocol; }
    MsgInfo& Message() { return m_message; }
    UnitMessage& With(std::initializer_list<uint32_t> args)
    {
        std::copy(args.begin(), args.end(), m_message.args);
        return *this;
    }
    MgErr Send() { return HasHost() ? RTProtocolQueueMessage(m_protocol, m_message) : kNoErr; }
    // Queues the message and sends it at once if called on the main thread. Otherwise the main loop sends it as soon as it can.
    MgErr SendNow()
    {
        const MgErr err = Send();
        if (HasHost() && !err && ThIsStartUpThread())
            RTProtocolWriteQueuedMessages(m_protocol);
        return err;
    }

private:
    RTProtocol* const m_protocol;
    MsgInfo m_message;
};

Gexon* UnitOf(const DataSpace* dataSpace) { return dataSpace->Header()->unit; }

}  // namespace

// -- Units

MgErr RJQKQStateInfo(DataSpace* dataSpace)
{
    return dataSpace ? UnitMessage(dataSpace, kOpKQStateInfo, kChannel).Send() : kArgErr;
}

MgErr RJQSendAppState(DataSpace* dataSpace)
{
    if (!dataSpace)
        return kArgErr;
    Gexon* const top = UnitOf(dataSpace);
    if (!HostOf(dataSpace, kChannel))
        return kNoErr;
    if (top->m_callees.Count() == 0)
        return RJQKQStateInfo(dataSpace);
    return CodeOf([&]() -> MgErr {
        const AutoLinkObjFlags mark(1, AutoLinkObjFlags::kTransient);
        (void)MarkTreeMembers(top, {.bits = mark.Mask()});
        MgErr err = kNoErr;
        for (Gexon* unit = top->GetContext()->FirstKQ(); unit && !err; unit = unit->m_testSet.next)
            if (unit->m_linkObj && unit->m_linkObj->HasFlags(mark.Mask()) && unit->m_execution.dataBlock)
                err = RJQKQStateInfo(unit->m_execution.dataBlock);
        return err;
    });
}

static void ForgetUnit(Gexon* unit)
{
    RTProtocol* const protocol = unit->GetContext() ? unit->GetContext()->GetRTProtocol() : nullptr;
    if (auto* const connection = protocol ? static_cast<RTEmbConnection*>(protocol->ListedConnection()) : nullptr)
        connection->extraDCOInfo.Remove(unit);
}

MgErr RJQCloseInstrument(LinkObj* object)
{
    if (!object)
        return kArgErr;
    const bool isUnit = object->InheritsFrom(kAnyKQLinkObjType);
    if (Gexon* const unit = isUnit ? GetKQFromLinkObj(object) : nullptr)
        ForgetUnit(unit);
    RTProtocol* protocol = nullptr;
    RTConnection* connection = nullptr;
    auto* const known = object->InheritsFrom(DownLoadableLinkObj::kType) ? static_cast<DownLoadableLinkObj*>(object) : nullptr;
    if (!known || !known->GetEjqChannel() || !GetActiveProtocolForLinkObj(known, &protocol, &connection) || !protocol->RTProtoServer())
        return kNoErr;
    MsgInfo message;
    RTMsgInfoInit(protocol->Context(), &message, isUnit ? kOpInstrumentClosed : kOpJQLibClosed, known, protocol);
    ChanInfo* channel = nullptr;
    if (LookupChannel(protocol, message.targetChannel, &channel))
        channel->linkObj.Watch(nullptr);  // the channel must not refer to an object that is being unloaded
    return RTProtocolQueueMessage(protocol, message);
}

MgErr SendHiliteFlags(DataSpace* dataSpace)
{
    return dataSpace ? UnitMessage(dataSpace, kOpRJQRetHiliteFlags, kHost).Send() : kArgErr;
}

MgErr SendProfileData(JQContext* context)
{
    RTProtocol* const protocol = context ? context->GetRTProtocol() : nullptr;
    if (!protocol)
        return kNotConnectedErr;
    MsgInfo message;
    RTMsgInfoInit(context, &message, kOpRJQRetProfileData, nullptr, protocol);
    message.error = Component<IContextProfiler>::Get().CollectProfileData(context);
    return RTProtocolQueueMessage(protocol, message);
}

// -- Panels

MgErr UpdateFPObserverExistence(Gexon* unit)
{
    const FPObserver* const local = GetLocalFPObserver(unit);
    DataSpace* const dataSpace = unit->m_execution.dataBlock;
    if (!local || !dataSpace)
        return kNoErr;
    int32_t panels = 0;
    (void)Component<IRemotePanel>::Get().KQHasRemoteConnections(unit, &panels, nullptr, nullptr, nullptr);
    return UnitMessage(dataSpace, kOpUpdateFPObserverStatus, kChannel).With({uint32_t(local->GetStatus()), uint32_t(panels)}).Send();
}

MgErr RJQUpdateFPDCO(DataSpace* dataSpace, int32_t element)
{
    if (!dataSpace)
        return kArgErr;
    if (RemoteKQObjReady(UnitOf(dataSpace)))
        return kNoErr;
    return UnitMessage(dataSpace, kOpScheduleUpdateDCODisplay, kOpenWindow).With({uint32_t(element)}).Send();
}

MgErr UpdateAutoProbeVal(DataSpace* dataSpace, int32_t signal)
{
    return dataSpace ? UnitMessage(dataSpace, kOpAutoProbeVal, kOpenWindow).With({uint32_t(signal)}).Send() : kArgErr;
}

MgErr SendInvalAfterProbesButton(DataSpace* dataSpace, Bool32 areOn)
{
    return dataSpace ? UnitMessage(dataSpace, kOpInvalAfterProbesButton, kChannel).With({0, uint32_t(areOn)}).Send()
                     : kArgErr;
}

// Only queues the message, and the main loop sends it: the caller may be in the middle of loading or removing the unit, which a lost
// connection would disturb.
MgErr HJQInitDisposeProtectedStripChartRec(DSHeader* header, int32_t chartOffset, Bool32 init)
{
    if (!header)
        return kArgErr;
    UnitMessage message(header->owner, kOpInitDisposeProtectedStripChartRec, kHost);
    if (!message.HasHost())
        return kNoErr;
    const std::optional<ChartName> name = NameOfChart(header, chartOffset);
    return name ? message.With({uint32_t(name->element), uint32_t(name->chart), uint32_t(init)}).Send() : kArgErr;
}

// Sends the reset, then an update of the value: the host's reset would also remove the points of an update that was queued before.
MgErr SendClearChartHistory(DataSpace* dataSpace, int32_t element, int32_t chart)
{
    const MgErr err = UnitMessage(dataSpace, kOpClearChartHistory, kOpenWindow).With({uint32_t(element), uint32_t(chart)}).Send();
    return err ? err : UnitMessage(dataSpace, kOpScheduleUpdateDCODisplay, kOpenWindow).With({uint32_t(element)}).Send();
}

// -- Opening and closing panels for programs

static MgErr RequestPanel(RTOpCode opCode, DataSpace* dataSpace, uint32_t word, OrNull<QElement*> clump, int32_t wait, bool* isHeld)
{
    const RTPendingSync waiting = clump ? RTPendingSync{int32_t(clump->index), clump->dataSpace->owner} : RTPendingSync{0, dataSpace};
    UnitMessage message(dataSpace, opCode, kHost);
    DownLoadableLinkObj* const object = message.HasHost() ? LinkObjOfDataSpace(waiting.dataSpace) : nullptr;
    const uint32_t hostChannel = object ? LookupHostChannel(message.Protocol(), object) : 0;
    const auto connection = hostChannel ? HeldConnection(message.Protocol()) : nullptr;
    if (!connection)
        return kNoErr;
    if (wait && clump)  // parked before the message is sent, because the host may answer at once
        if (const MgErr err = CodeOf([&] { *isHeld = ParkElement(message.Protocol(), waiting); }))
            return err;
    const MgErr err = message.With({word, hostChannel, uint32_t(waiting.element), uint32_t(wait)}).SendNow();
    if (*isHeld && err)
        (void)ResumeWaitingElement(*connection, waiting);  // the message wasn't sent, so the host won't let the clump continue
    return err;
}

static MgErr SendPanelRequest(RTOpCode opCode, DataSpace* dataSpace, uint32_t word, OrNull<QElement*> clump, bool wait)
{
    bool isHeld = false;
    const MgErr err = RequestPanel(opCode, dataSpace, word, clump, wait, &isHeld);
    if (!isHeld && wait > 0 && clump)
        EnQRunQ(clump);
    return err;
}

static bool HasProtocol(OrNull<const DataSpace*> dataSpace)
{
    const JQContext* const context = dataSpace ? DSGetKQContext(dataSpace->Header()) : nullptr;
    return context && context->GetRTProtocol();
}

MgErr SendExecOpenFP(DataSpace* dataSpace, uint32_t panelWord, OrNull<QElement*> clump, bool wait)
{
    const MgErr err = SendPanelRequest(kOpExecOpenFP, dataSpace, panelWord, clump, wait);
    return err || HasProtocol(dataSpace) ? err : kNotConnectedErr;
}

MgErr SendExecCloseFP(DataSpace* dataSpace, uint32_t panelWord, OrNull<QElement*> clump, bool wait)
{
    return SendPanelRequest(kOpExecCloseFP, dataSpace, panelWord, clump, wait);
}

// -- Questions

namespace {

struct Alert {
    RTOpCode opCode;
    int32_t textKind;
    const void* text;
    TwoButtons buttons;
    uint32_t word1, word2;
};

}  // namespace

static RTProtocol* ProtocolForAlerts()
{
    RTProtocol* const protocol = gMyComputerJQContext ? gMyComputerJQContext->GetRTProtocol() : nullptr;
    return protocol && protocol->RTProtoServer() ? protocol : nullptr;
}

static MgErr Write(const Alert& alert, OrNull<RTProtocol*> protocol, MsgInfo* message)
{
    constexpr int kSecondLabel = 260, kStandard = 516;
    RTMsgInfoInit(gMyComputerJQContext, message, alert.opCode, nullptr, protocol);
    if (const MgErr err = MsgInfoSetStringData(message, alert.textKind, alert.text, alert.buttons.first, alert.word1, alert.word2))
        return err;
    if (alert.opCode != kOpTwoButtonAlert)
        return kNoErr;
    if (const ConstPStr second = alert.buttons.second)
        std::memcpy(message->bytes + kSecondLabel, second, size_t(second[0]) + 1);
    std::memcpy(message->bytes + kStandard, &alert.buttons.standard, sizeof alert.buttons.standard);
    return kNoErr;
}

template <class SendMessage> static MgErr Send(const Alert& alert, SendMessage send)
{
    RTProtocol* const protocol = ProtocolForAlerts();
    if (!protocol)
        return kNoErr;
    if (!protocol->HasHost())
        return kNotConnectedErr;
    return CodeOf([&] {
        MsgInfo message;
        const MgErr err = Write(alert, protocol, &message);
        return err ? err : send(protocol, message);
    });
}

// Sends the alert without waiting: the main thread doesn't need to know when the user has closed it.
MgErr SendOneButtonAlert(int32_t kind, OrNull<const void*> text, OrNull<ConstPStr> label, uint32_t x, uint32_t y)
{
    return Send({kOpOneButtonAlert, kind, text, {label, nullptr, 0}, x, y}, [](RTProtocol* protocol, const MsgInfo& message) {
        return ThIsStartUpThread() ? RTProtocolQueueMessage(protocol, message)
                                   : MakeSyncCall(gMyComputerJQContext, message, kOpOneButtonAlertAck, nullptr);
    });
}

int32_t SendTwoButtonAlert(int32_t kind, OrNull<const void*> text, const TwoButtons& buttons, uint32_t x, uint32_t y)
{
    int32_t answer = 0;
    const MgErr err = Send({kOpTwoButtonAlert, kind, text, buttons, x, y}, [&](RTProtocol*, const MsgInfo& message) {
        return MakeSyncCall(gMyComputerJQContext, message, kOpTwoButtonAlertAck, nullptr, sizeof answer, &answer);
    });
    return err ? 0 : answer;
}

static MgErr Ask(RTEmbConnection& host, const RemoteDialog& dialog)
{
    constexpr int32_t kHandle = 48;
    constexpr uint32_t kCentred = 32767, kFirstIsStandard = 1;
    const Alert alert{dialog.asks ? kOpTwoButtonAlert : kOpOneButtonAlert, kHandle, dialog.message, {dialog.first, dialog.second, kFirstIsStandard},
                      kCentred, kCentred};
    MsgInfo message;
    if (const MgErr err = Write(alert, host.Protocol(), &message))
        return err;
    host.dialogs.emplace(message.sequence, NewDialogAnswer(nullptr, dialog));
    const MgErr err = RTProtocolQueueMessage(host.Protocol(), message, &host);
    if (err)
        host.dialogs.erase(message.sequence);  // the caller still owns the waiting clump
    return err;
}

RemoteDialogState ShowDialogOnHost(const RemoteDialog& dialog)
{
    RTProtocol* const protocol = ProtocolForAlerts();
    const auto connection = protocol && protocol->HasHost() ? HeldConnection(protocol) : nullptr;
    if (!connection)
        return kNoRemotePanel;
    const MgErr err = CodeOf([&] { return Ask(static_cast<RTEmbConnection&>(*connection), dialog); });
    if (!err)
        return kDialogSent;
    DBG_REPORT(kDWarn, "A dialog can't be shown on the host, err=" << err);
    return kDialogNotSent;
}

// -- Statecharts

MgErr SendStatechartMessage(DataSpace* dataSpace, StatechartNotice opCode, const std::string& name, uint32_t word1, uint32_t word2, bool* sentInOut)
{
    constexpr int kWords = 256 / sizeof(uint32_t);
    if (!dataSpace)
        return kArgErr;
    UnitMessage message(dataSpace, opCode, kHost);
    if (!message.HasHost())
        return kNoErr;
    if (const MgErr err = ConvertStdStringToPStr(name, message.Message().bytes))
        return err;
    message.Message().args[kWords] = word1;
    message.Message().args[kWords + 1] = word2;
    const MgErr err = message.Send();
    *sentInOut = *sentInOut || !err;
    return err;
}
