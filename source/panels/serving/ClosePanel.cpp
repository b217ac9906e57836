#include "panels/serving/ClosePanel.h"
#include "panels/serving/FPServerConnection.h"
#include "panels/viewers/PanelControl.h"
#include "units/Gexon.h"

// He may have it by two numbers, when he opened what was just being called.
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

// The last client's reference would close a unit that somebody is closing already.
void CloseRemotePanelsOfKQ(Gexon* unit)
{
    unit->SetPurgeability(false);
    for (const FPServerConnectionPtr& connection : AllFPConnections())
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
    if (!connection->Debugs())  // who goes on with the unit
        (void)connection->CloseKQForConnection(ref, true);
}
