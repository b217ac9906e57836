#include "panels/RemotePanelInterface.h"
#include "panels/serving/ClosePanel.h"
#include "panels/serving/SubPanels.h"
#include "panels/viewers/FPObserver.h"
#include "server/proxy/PxCallees.h"
#include <new>

namespace {

class RemotePanelInterface final : public IRemotePanel {
    FPObserver* NewLocalFPObserver(bool controls) override
    {
        auto* const observer = new (std::nothrow) LocalFPObserver;
        if (observer && controls)
            observer->SetFPObserverStatusInternal(FPObserver::kControls);
        return observer;
    }
    void DeleteAllFPObservers(Gexon* unit) override { ::DeleteAllFPObservers(unit); }

    void FPDisconnectClientsOfKQ(Gexon* unit) override { CloseRemotePanelsOfKQ(unit); }
    bool OpenSubPanel(Gexon* unit, QElement* waiting, uint32_t flags) override { return ::OpenSubPanel(unit, waiting, flags); }
    bool CloseSubPanel(Gexon* unit, QElement* waiting) override { return ::CloseSubPanel(unit, waiting); }
    void FPPCheckFPAsyncRefs() override
    {
        for (const FPServerConnectionPtr& connection : AllFPConnections())
            connection->questions.FinishThoseOfResets();
    }

    MgErr PxCalleeCompile(Gexon* unit) override { return ::PxCalleeCompile(unit); }
    void PxCalleeInitCodePtrsProc(DSHeader* header) override { ::PxCalleeInitCodePtrsProc(header); }
};

}  // namespace

IRemotePanel* GetRemotePanelInterface()
{
    static constinit RemotePanelInterface panels;
    return &panels;
}
