#include "panels/serving/ClosePanel.h"
#include "units/Gexon.h"

static bool CloseFor(FPServerConnection& connection, const Gexon* unit)
{
    const uint32_t ref = connection.units.ServerRefnumOfKQ(unit);
    if (!ref)
        return false;
    (void)connection.SendPacket(FPMsgInfo(kFPKQClosed, ref));
    (void)connection.CloseKQForConnection(ref, true);
    return true;
}

void CloseRemotePanelsOfKQ(Gexon* unit)
{
    for (const FPServerConnectionPtr& connection : AllFPConnections()) {
        const std::vector<Gexon*> clones = unit->m_clones ? std::vector<Gexon*>(unit->m_clones->begin(), unit->m_clones->end()) : std::vector<Gexon*>();
        for (const Gexon* clone : clones)
            CloseFor(*connection, clone);
        CloseFor(*connection, unit);
    }
}

MgErr CloseRemotePanelForClient(Gexon* unit, const NCAddr& client)
{
    const FPServerConnectionPtr connection = FindServerConnectionByAddress(client);
    return connection && CloseFor(*connection, unit) ? MgErr(kNoErr) : kArgErr;
}
