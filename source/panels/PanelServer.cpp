#include "panels/PanelServer.h"
#include "net/NCAddr.h"
#include "panels/serving/ClosePanel.h"
#include "text/strings/StringUtils.h"

namespace {

class PanelServer final : public IPanelServer {
    MgErr EndPanelOf(Gexon* unit, const std::string& host, uint16_t port) override
    {
        uint8_t name[256];
        NCAddr client{};
        StdStringToPStr(host, name);
        if (const MgErr err = NCStrToIPs(name, &client.ip))
            return err;
        client.port = port;
        return CloseRemotePanelForClient(unit, client);
    }
};

}  // namespace

IPanelServer* GetPanelServer()
{
    static constinit PanelServer server;
    return &server;
}
