#include "panels/serving/ClosePanel.h"
#include "panels/serving/FPServerConnection.h"
#include "panels/viewers/PanelControl.h"
#include "units/Gexon.h"

// Closes the unit for one client, which may have it under two numbers if it opened the unit just as a call showed it.
static bool CloseFor(FPServerConnection& connection, const Gexon* unit)
{
    bool any = false;
    while (const uint32_t ref = connection.units.ServerRefnumOfKQ(unit)) {
        (void)connection.SendPacket(FPMsgInfo(kFPKQClosed, ref));
        (void)connection.CloseKQForConnection(ref, true);
        any = true;
    }
    return any;
}

static bool CloseAllFor(FPServerConnection& connection, const Gexon* unit)
{
    bool any = false;
    for (const Gexon* each : WithClones(unit))
        any |= CloseFor(connection, each);
    return any;
}

// Keeps the unit from being purged meanwhile: releasing the last client's reference would close it, and the caller is closing it already.
void CloseRemotePanelsOfKQ(Gexon* unit)
{
    unit->SetPurgeability(false);
    for (const auto connections : {AllFPConnections, HiddenFPConnections})
        for (const FPServerConnectionPtr& connection : connections())
            CloseAllFor(*connection, unit);
    unit->SetPurgeability(true);
}

MgErr CloseRemotePanelForClient(Gexon* unit, const NCAddr& client)
{
    for (const FPServerConnectionPtr& connection : AllFPConnections())
        if (NCAddrEqual(&connection->Peer(), &client) && CloseAllFor(*connection, unit))
            return kNoErr;
    return kArgErr;
}

void CloseRemotePanelOfController(OrNull<Gexon*> unit)
{
    const RemoteFPObserver* const observer = KQIsControlledByRemoteClient(unit);
    const FPServerConnectionPtr connection = observer ? HeldFPConnection(observer->AsViewer().connection) : nullptr;
    if (!connection)
        return;
    const uint32_t ref = observer->GetKQRefS();
    (void)connection->SendPacket(FPMsgInfo(kFPPanelClosed, ref));
    if (!connection->Debugs())  // a debugger keeps the unit
        (void)connection->CloseKQForConnection(ref, true);
}
