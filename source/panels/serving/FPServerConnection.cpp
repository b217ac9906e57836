#include "panels/serving/FPServerConnection.h"
#include "components/IProbeRuntime.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/Surely.h"
#include "core/times/Uptime.h"
#include "debugger/KQDebugger.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/PanelData.h"
#include "instruments/TagExchange.h"
#include "net/DbgFmtAddr.h"
#include "panels/commands/ClientCommand.h"
#include "panels/messages/FPPacketBuilder.h"
#include "panels/serving/DebuggedUnits.h"
#include "panels/serving/PanelClones.h"
#include "panels/viewers/PanelMode.h"
#include "panels/viewers/RemoteFPObserver.h"
#include "server/refs/KQRef.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"
#include "units/testset/TestSet.h"
#include <algorithm>
#include <utility>

FPServerConnection::FPServerConnection(ProtocolGlobals& globals, uint32_t conn, const NCAddr& peer, bool debugs)
    : FPConnection(globals, conn, peer, debugs), m_channel(conn)
{
}

FPServerConnection::~FPServerConnection()
{
    OccurWaitDispose(&m_restTimer);
    OccurWaitDispose(&m_inactivityTimer);
}

template <void (FPServerConnection::*kWork)()> void FPServerConnection::OnTimer(void* number)
{
    if (const FPServerConnectionPtr connection = HeldFPConnection(reinterpret_cast<uint32_t>(number)))
        (connection.get()->*kWork)();
}

JQContext* FPServerConnection::GetJQContext() const { return GetProtocolGlobals().GetContext(); }

// -- Messages

// Returns the client that controls the unit's panel; null if no client does.
static const FPServerConnection* RemoteControllerOf(OrNull<const Gexon*> unit)
{
    const FPObserver* const observer = unit ? FindControllingFPObserver(unit) : nullptr;
    return observer ? observer->GetConnection() : nullptr;
}

bool FPServerConnection::MaySendCommand(const FPCommandInfo& command) const
{
    if (command.Needs(kFPDebugs) && !Debugs())
        return false;
    if (!command.Needs(kFPServesUnit))
        return true;
    if (!units.Find(Header().serverRef))
        // The unit has just been unloaded, and a debugger waits for the answer.
        return command.Needs(kFPDebugs) && !UnitOfRefnum(Header().serverRef);
    return !command.Needs(kFPControls) || RemoteControllerOf(UnitOfRefnum(Header().serverRef)) == this;
}

// Refuses a command. A client that has sent a unit gets an answer, because it waits for one.
void FPServerConnection::Refuse(const FPCommandInfo& command)
{
    DBG_REPORT(kDPrintf, "A panel client may not send " << command.name);
    if (command.number == kFPLoadProbe || command.number == kFPLoadProbeAgain)
        (void)SendPacket(std::move(FPMsgInfo(kFPLoadProbeReply).Answering(Header(), kArgErr)));
}

void FPServerConnection::CommandAction()
{
    const FPCommandInfo* const info = FindFPCommand(Header().opCode);
    if (!info) {
        DBG_REPORT(kDWarnInternal, "StandardizePacket: unrecognized op-code.");
        return;
    }
    const auto held = shared_from_this();
    ClientCommand command{*this, Header(), Data()};
    if (!MaySendCommand(*info))
        Refuse(*info);
    else if (!info->Needs(kFPLoaded) || command.Space())
        info->run(command);
}

// Sends the current value again, because the client would go on showing the one that was refused.
void FPServerConnection::HasRefused()
{
    if (Header().opCode == kFPSetControlValues && units.Find(Header().serverRef))
        (void)SendPacket(std::move(FPMsgInfo(kFPControlValue, Header().serverRef).Saying(FPValueWords{Header().Words<FPValueWords>().element})));
}

constexpr uint32_t kLongText = 64 << 20;

// Returns how long the values of a panel can be. Only types of variable size allow long messages from a client.
static uint64_t LongestValuesOf(OrNull<DataSpace*> dataSpace)
{
    DSHeader* const header = dataSpace ? dataSpace->Header() : nullptr;
    uint64_t size = 0;
    for (int32_t i = 0; header && i < header->fpElementCount; i++)
        if (const OperateValue value = OperateValueOf(header, i))
            size += value.type.IsFlatDataFixedSize() ? 2 * uint32_t(value.type.DataSize()) : kLongText;
    return std::min<uint64_t>(size, kLongText);
}

uint32_t FPServerConnection::LongestBody() const
{
    constexpr uint32_t kFromStranger = 4096, kShort = 64 << 10, kUnit = 256 << 20;
    if (!IsEstablished())
        return kFromStranger;
    if (Debugs())
        return kUnit;
    if (Header().opCode == kFPAttrVectorReply && RemoteControllerOf(UnitOfRefnum(Header().serverRef)) == this)
        return kLongText;  // a program waits for this answer, which can be as long as what it has asked for
    uint64_t values = 0;
    if (Header().length > kShort)
        (void)units.Any([&](const ServedUnit& unit) {
            if (RemoteControllerOf(UnitOfRefnum(unit.ref)) == this)
                values = std::max(values, LongestValuesOf(TargetDSOfRefnum(unit.ref)));
            return false;
        });
    return uint32_t(kShort + values);
}

void FPServerConnection::FillMessage(FPMsgInfo& message)
{
    FPPacketBuilder packet(*this, message);
    if (const FPPacketKind* const kind = FindFPPacketKind(message.opCode))
        kind->build(packet);
    if (message.opCode == kFPControlValue) {
        std::erase_if(m_sentValues, [&](const SentValue& sent) { return sent.ref == message.serverRef && sent.element == message.Element(); });
        m_sentValues.push_back({NextSequence(), message.serverRef, message.Element()});
    }
    if (message.call)
        attributeCalls.Renumber(message.call, NextSequence());
}

void FPServerConnection::TakeAcknowledgement(uint32_t sequence)
{
    std::erase_if(m_sentValues, [=](const SentValue& sent) { return int32_t(sequence - sent.sequence) >= 0; });
    AcknowledgedUpTo(sequence);
}

void FPServerConnection::HasSetValue(const PanelViewer& viewer, int32_t element)
{
    constexpr int32_t kRestMs = 1000;
    const auto isIt = [&](const auto& each) { return each.element == element; };
    std::erase_if(m_doubtful, [&](const DoubtfulValue& each) { return each.serverRef == viewer.serverRef && isIt(each); });
    if (std::ranges::none_of(m_sentValues, [&](const SentValue& sent) { return sent.ref == viewer.serverRef && isIt(sent); }))
        return;
    if (const MgErr err = CodeOf([&] { m_doubtful.push_back({viewer.serverRef, viewer.clientRef, element}); }))
        EndSoon(err);
    else if (OccurWaitStart(&m_restTimer, kRestMs))
        TellWhatIsShown();
}

void FPServerConnection::TellWhatIsShown()
{
    for (const DoubtfulValue& each : std::exchange(m_doubtful, {}))
        if (units.Find(each.serverRef))
            (void)SendPacket(std::move(FPMsgInfo(kFPControlValue, each.serverRef, each.clientRef).Saying(FPValueWords{each.element})));
}

// -- Traffic

// Counts a message in the traffic of its unit if the client shows that unit. Signs of life aren't counted.
void FPServerConnection::LogNetTraffic(const Passed& message)
{
    constexpr int32_t kAboutConnections[] = {0,  1,  2,  3,  12, 15, 16, 17, 24, 29, 31, 40, 41, 42,  43,
                                             44, 56, 59, 60, 61, 62, 63, 65, 77, 81, 82, 105, 121, 122};
    if (!GetProtocolGlobals().countsTraffic || message.opCode == kFPKeepAlive || message.opCode == kFPKeepAliveReply)
        return;
    const bool isAboutUnit = !std::ranges::count(kAboutConnections, message.opCode);
    const Gexon* const unit = isAboutUnit ? UnitOfRefnum(message.serverRef) : nullptr;
    RemoteFPObserver* const observer = unit ? FindRemoteFPObserver(unit, this) : nullptr;
    if (isAboutUnit && !observer)
        return;
    ClientTraffic& rings = observer ? observer->traffic : traffic;
    (message.wasSent ? rings.sent : rings.received).Add(message.bytes, UptimeInSecs());
}

// -- Inactive clients

void FPServerConnection::HasRead()
{
    m_silentMs = 0;
    m_isAsleep = false;
}

void FPServerConnection::Establish(const std::string& clientNameOrNone)
{
    m_clientName = clientNameOrNone;
    SetEstablished();
    void* const number = reinterpret_cast<void*>(Number());
    // Without the timer the client is told at once.
    (void)OccurWaitCreate(&m_restTimer, OnTimer<&FPServerConnection::TellWhatIsShown>, number);
    if (!gFP.checksInactivity || !gFP.pingInterval || Debugs())
        return;
    if (!OccurWaitCreate(&m_inactivityTimer, OnTimer<&FPServerConnection::CheckInactivity>, number))
        (void)OccurWaitStart(&m_inactivityTimer, int32_t(gFP.pingInterval));
}

void FPServerConnection::CheckInactivity()
{
    constexpr uint32_t kToReadSecs = 30, kAwaitedMs = 2500;
    // The client can answer a ping or a question only when it has read what is sent ahead of that. If it reads no more, its PC may be asleep.
    if (IsWriting() && UptimeInSecs() - LastProgress() <= (m_isAwaited ? kToReadSecs : 2 * gFP.pingInterval / 1000))
        m_silentMs = 0;
    const bool wasAwaited = m_isAwaited;
    m_isAwaited = !m_isAsleep && !(questions.IsEmpty() && attributeCalls.IsEmpty());
    const uint32_t next = m_isAwaited ? std::min(kAwaitedMs, gFP.pingInterval) : gFP.pingInterval;
    // The clock would also count the time for which the engine itself was paused, and couldn't read what the client said.
    const uint64_t silence = m_silentMs;
    m_silentMs += next;
    (void)OccurWaitStart(&m_inactivityTimer, int32_t(next));
    if (wasAwaited && m_isAwaited && silence >= 2 * next)
        GoOnWithoutAnswers();
    if (IsStalled())
        End(kNetTimeoutErr);
    // Leaves the client time to answer a ping.
    else if (gFP.inactivityLimit && silence >= std::max(gFP.inactivityLimit, 2 * gFP.pingInterval))
        Close(kNoErr);  // a second call ends the connection, if the client doesn't read the goodbye either
    else if (silence >= next)
        (void)SendPacket(FPMsgInfo(kFPKeepAlive));
}

void FPServerConnection::AwaitAnswer()
{
    if (std::exchange(m_isAwaited, true))
        return;
    m_silentMs = 0;
    (void)OccurWaitStart(&m_inactivityTimer, 0);  // from then on it checks more often
}

void FPServerConnection::GoOnWithoutAnswers()
{
    m_isAsleep = true;
    questions.FinishThoseOfCalls();
    Surely([&] { attributeCalls.SignalAll(kNoErr); });  // as without a client that has control
}

// -- The end

// A debugger can also have opened the panel by a change of the unit, as a development host does.
static void CloseForDebugger(FPServerConnection& connection, Gexon* unit)
{
    const auto* const object = static_cast<const KQLinkObj*>(unit->m_linkObj);
    if (!object || !object->GetEjqChannel())  // no development host has the unit open
        SetShownByHost(unit, false);
    (void)ShowToDebugger(connection, unit, false);
}

// Removes the client's numbers for objects of the unit's panel. Those for other units are put back at the end of the list.
static void ForgetObjectsOf(const Gexon* unit, RJQObjectReferenceMapping& objects)
{
    const auto dataSpace = reinterpret_cast<uint32_t>(unit->m_execution.dataBlock);
    JQObjReferenceInfo info{};
    for (int32_t left = objects.NElts(); left > 0 && !objects.GetNext(&info); left--)
        if (info.dataSpace != dataSpace)
            (void)objects.Add(info);
}

// Removes all that the client has displayed or changed in the unit.
static void LetGo(FPServerConnection& connection, Gexon* unit)
{
    if (connection.Debugs())
        Surely([&] { CloseForDebugger(connection, unit); });
    Surely([&] { RemoveRemoteFPObserver(unit, connection); });
    LeaveRemotePanelMode(unit);  // the client may have opened the panel without ever showing it
    Surely([&] { (void)unit->m_execution.RemoveRChannel(&connection.GetRChannel()); });
    if (auto* const debugger = connection.Debugs() ? dynamic_cast<KQDebugger*>(unit->m_debugger.Get()) : nullptr)
        Surely([&] { debugger->ObserverHasGone(&connection.GetRChannel()); });
    connection.extraDCOInfo.Remove(unit);
    Surely([&] { ForgetObjectsOf(unit, connection.objects); });
    Surely([&] { connection.attributeCalls.SignalAll(kConnClosedErr, unit); });
}

MgErr FPServerConnection::Serve(const ServedUnit& unit)
{
    const MgErr err = units.Add(unit);
    if (!err)
        ExpectValues(unit.elementCount);
    return err;
}

void FPServerConnection::Release(const ServedUnit& unit, bool now)
{
    ExpectValues(-unit.elementCount);
    if (unit.isFromImage)
        Component<IProbeRuntime>::Get().UnhookProbe(unit.unit, IProbeRuntime::kTimeToEndMs);  // the debugger may attach it to another wire
    LetGo(*this, unit.unit);
    questions.FinishAll(unit.unit);  // also lets a call continue that waits for a panel which the client has refused
    if (!ResolveKQRef(unit.ref))
        DBG_REPORT(kDPrintf, "FPServerConnection::CloseSelf: could not resolve KQ ref");  // the unit is being unloaded
    else if (unit.hasClone)
        GiveBackPanelClone(unit.ref, now);
    else
        Surely([&] { return KQRefRelease(unit.ref); });
    if (unit.isFromImage && !now && IsValidKQ(unit.unit))  // the run that a probe has watched may still reserve its unit
        Surely([&] { (void)unit.unit->MarkAndPurge(0, 1); });
}

MgErr FPServerConnection::CloseKQForConnection(uint32_t ref, bool now)
{
    const ServedUnit* const found = units.Find(ref);
    if (!found)
        return kBadKQRefErr;
    const ServedUnit unit = *found;
    units.Remove(ref);
    if (lastUnit == ref)
        LastUnitWontCome(*this, unit);
    Release(unit, now);
    return kNoErr;
}

void FPServerConnection::End(MgErr why)
{
    if (!IsOpen())
        return;
    const char* const who = Debugs() ? "The remote debugger at " : "The panel client at ";
    if (why == kConnClosedErr)
        DBG_REPORT(kDPrintf, who << DbgFmtAddr(Peer()) << " has gone");
    else
        DBG_REPORT(kDPrintf, who << DbgFmtAddr(Peer()) << " is disconnected, err=" << why);
    const auto held = shared_from_this();
    OccurWaitCancel(&m_inactivityTimer);
    OccurWaitCancel(&m_restTimer);
    HideFPConnection(Number());
    Surely([&] { return CloseSocket(); });  // also handles what others have sent meanwhile, such as a host's order to remove all units
    units.TakeAll([&](const ServedUnit& unit) { Release(unit, false); });
    ForgetFPConnection(Number());
    questions.FinishAll();
    Surely([&] { attributeCalls.SignalAll(kConnClosedErr); });
    objects.Clear();
    ForgetTagListsOf(Peer());
}
