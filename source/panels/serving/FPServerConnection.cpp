#include "panels/serving/FPServerConnection.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/Surely.h"
#include "core/times/Clock.h"
#include "panels/commands/ClientCommand.h"
#include "panels/messages/FPPacketBuilder.h"
#include "panels/viewers/FPObserver.h"
#include "server/KQRef.h"
#include "units/Gexon.h"
#include <algorithm>

constexpr MgErr kNoSuchUnitErr = 1026;

FPServerConnection::FPServerConnection(ProtocolGlobals& globals, uint32_t number, const NCAddr& peer, bool debugs)
    : FPConnection(globals, number, peer, debugs), m_channel(number), m_lastRead(MilliSecs())
{
}

FPServerConnection::~FPServerConnection() { OccurWaitDispose(&m_inactivityTimer); }

JQContext* FPServerConnection::GetJQContext() const { return gMyComputerJQContext; }

// -- Messages

// Who has the control of a unit's panel, if he is a client.
static const FPServerConnection* RemoteControllerOf(const Gexon* unit)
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
        return false;
    return !command.Needs(kFPControls) || RemoteControllerOf(UnitOfRefnum(Header().serverRef)) == this;
}

void FPServerConnection::CommandAction()
{
    const FPCommandInfo* const info = FindFPCommand(Header().opCode);
    if (!info) {
        DBG_REPORT(kDWarn, "StandardizePacket: unrecognized op-code.");
        return;
    }
    const auto held = shared_from_this();
    ClientCommand command{*this, Header(), Data()};
    const ClientCommandKind* const kind = FindClientCommandKind(info->number);
    if (!MaySendCommand(*info))
        DBG_REPORT(kDPrintf, "A panel client may not send " << info->name);
    else if (kind && (!kind->needsSpace || command.Space()))
        kind->run(command);
}

void FPServerConnection::FillMessage(FPMsgInfo& message)
{
    FPPacketBuilder packet(*this, message);
    if (const FPPacketKind* const kind = FindFPPacketKind(message.opCode))
        kind->build(packet);
}

// -- Who says nothing any more

void FPServerConnection::HasRead() { m_lastRead = MilliSecs(); }

void FPServerConnection::Establish(const std::string& clientName)
{
    m_clientName = clientName;
    SetEstablished();
    if (!gFP.checksInactivity || Debugs())
        return;
    const OccurProc check = [](void* number) {
        if (const FPServerConnectionPtr connection = HeldFPConnection(reinterpret_cast<uint32_t>(number)))
            connection->CheckInactivity();
    };
    if (!OccurWaitCreate(&m_inactivityTimer, check, reinterpret_cast<void*>(Number())))
        (void)OccurWaitStart(&m_inactivityTimer, int32_t(gFP.pingInterval));
}

void FPServerConnection::CheckInactivity()
{
    const uint32_t silence = MilliSecs() - m_lastRead;
    (void)OccurWaitStart(&m_inactivityTimer, int32_t(gFP.pingInterval));
    if (silence > gFP.inactivityLimit)
        Close(kNoErr);  // the second time it ends, if he doesn't take the goodbye either
    else if (silence > gFP.pingInterval)
        (void)SendPacket(FPMsgInfo(kFPKeepAlive));
}

// -- The end

void FPServerConnection::Release(const ServedUnit& unit)
{
    const KQRef* const ref = ResolveKQRef(unit.ref);
    if (!ref) {
        DBG_REPORT(kDPrintf, "FPServerConnection::CloseSelf: could not resolve KQ ref");
        return;
    }
    if (Gexon* const shown = UnitOfRefnum(unit.ref))
        Surely([&] { (void)shown->m_execution.RemoveRChannel(&m_channel); });
    Surely([&] { return KQRefRelease(unit.ref); });
}

MgErr FPServerConnection::CloseKQForConnection(uint32_t ref)
{
    const ServedUnit* const found = units.Find(ref);
    if (!found)
        return kNoSuchUnitErr;
    const ServedUnit unit = *found;
    units.Remove(ref);
    Release(unit);
    return kNoErr;
}

void FPServerConnection::End(MgErr why)
{
    if (!IsOpen())
        return;
    DBG_REPORT(kDPrintf, "The connection of a panel client ends, err=" << why);
    const auto held = shared_from_this();
    OccurWaitCancel(&m_inactivityTimer);
    ForgetFPConnection(Number());
    Surely([&] { return CloseSocket(); });
    units.TakeAll([&](const ServedUnit& unit) { Release(unit); });
    Surely([&] { attributeCalls.SignalAll(kConnClosedErr); });
    objects.Clear();
}
