#include "panels/PanelServer.h"
#include "context/ContextHelpers.h"
#include "context/JQContext.h"
#include "host/connection/RTEmbConnection.h"
#include "net/NCAddr.h"
#include "panels/ConnectionReports.h"
#include "panels/connection/FPProtocolGlobals.h"
#include "panels/connection/RDListener.h"
#include "panels/serving/ClosePanel.h"
#include "panels/serving/FPServerConnection.h"
#include "panels/viewers/RemoteFPObserver.h"
#include "server/objects/JQObjRef.h"

namespace {

RDProtocolGlobals* StateOf(const JQContext* context) { return context->RemoteDebug() ? context->RemoteDebug()->GetState() : nullptr; }

class PanelServer final : public IPanelServer {
    // This engine is only a server: it displays no panels of other engines.
    MgErr ConnectionStatus(bool servers, UHandle* records) override { return servers ? FPGetConnectionStatus(records) : kNoErr; }
    MgErr ConnectionsOf(const Gexon* unit, UHandle* records, int32_t* active) override { return KQConnectionStatus(unit, records, active); }
    MgErr NetLoad(bool servers, uint32_t startSecondsSince1904, UHandle* records) override
    {
        return servers ? FPGetNetLoadData(startSecondsSince1904, records) : kNoErr;
    }

    MgErr EndPanelOf(Gexon* unit, uint32_t ip, uint16_t port) override
    {
        NCAddr client{};
        client.ip = ip;
        client.port = port;
        return CloseRemotePanelForClient(unit, client);
    }

    void ClosePanelOfController(OrNull<Gexon*> unit) override { CloseRemotePanelOfController(unit); }

    bool CountsTraffic() override { return gFP.countsTraffic; }
    void CountTraffic(bool counts) override { gFP.countsTraffic = counts; }

    bool IsDebuggerOn(const JQContext* context) override { return StateOf(context) && StateOf(context)->IsOn(); }
    MgErr SetDebuggerOn(JQContext* context, bool on) override
    {
        RDProtocolGlobals* const state = StateOf(context);
        if (!state)
            return kNotSupportedErr;
        return on ? state->TurnOn() : (state->TurnOff(), kNoErr);
    }
    std::string DebuggerText(const JQContext* context) override { return StateOf(context) ? StateOf(context)->ServiceName() : std::string(); }

    std::vector<IPanelObserver*> ObserversOf(OrNull<const Gexon*> unit) override
    {
        std::vector<IPanelObserver*> observers;
        for (FPObserver* const observer : unit ? FPObserversOf(unit) : std::vector<FPObserver*>())
            if (IPanelObserver* const asks = observer->AsksForObjects())
                observers.push_back(asks);
        return observers;
    }
    void ObjectRefEnds(const JQObjRef& ref) override
    {
        for (const FPServerConnectionPtr& connection : AllFPConnections())
            (void)connection->objects.Delete(ref.SelfRef());
        ForgetObjectAtHosts(ref.SelfRef());
    }
};

}  // namespace

IPanelServer* GetPanelServer()
{
    static constinit PanelServer server;
    return &server;
}
