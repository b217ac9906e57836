#include "panels/RemotePanelInterface.h"
#include "panels/FPObserver.h"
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
};

}  // namespace

IRemotePanel* GetRemotePanelInterface()
{
    static constinit RemotePanelInterface panels;
    return &panels;
}
