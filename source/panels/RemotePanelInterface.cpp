#include "panels/RemotePanelInterface.h"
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

    MgErr PxCalleeCompile(Gexon* unit) override { return ::PxCalleeCompile(unit); }
    void PxCalleeInitCodePtrsProc(DSHeader* header) override { ::PxCalleeInitCodePtrsProc(header); }
};

}  // namespace

IRemotePanel* GetRemotePanelInterface()
{
    static constinit RemotePanelInterface panels;
    return &panels;
}
