/*
 * Lets other code reach the panel functions through the abstract IRemotePanel. Many methods just
 * forward to a free function of the same name, where the leading :: is essential: without it the
 * method would call itself. Others combine a few calls, answer from the unit's viewers or go
 * through the open connections. The class declares no data members; what it reports comes from the
 * units, the connections and a global flag.
 */
#include "panels/RemotePanelInterface.h"
#include "panels/connection/RDListener.h"
#include "panels/messages/UnitMessages.h"
#include "panels/serving/ClosePanel.h"
#include "panels/serving/FPServerConnection.h"
#include "panels/serving/SubPanels.h"
#include "panels/units/UnitImages.h"
#include "panels/viewers/PanelMode.h"
#include "panels/viewers/PanelNews.h"
#include "panels/viewers/RemoteFPObserver.h"
#include "server/proxy/PxCallees.h"
#include "units/Gexon.h"
#include <new>

namespace {

class RemotePanelInterface final : public IRemotePanel {
    bool KQIsPublishingDataToRemoteClient(Gexon* unit) override
    {
        // Looked up only when there are no remote viewers, since with them the answer is already
        // true. A unit with neither remote viewers nor a local observer gives false.
        const FPObserver* const local = unit->m_remoteViewers ? nullptr : GetLocalFPObserver(unit);
        return unit->m_remoteViewers || (local && local->IsPublishingDataToRemoteObserver());
    }
    int32_t KQHasRemoteConnections(OrNull<Gexon*> unit, OrNull<int32_t*> panels, OrNull<int32_t*> embedded, OrNull<int32_t*> debug,
                                   OrNull<int32_t*> excluded) override
    {
        const ViewerKinds kinds = unit ? KindsOfViewers(unit) : ViewerKinds();
        const bool isShown = unit && unit->m_remoteViewers;  // the client may show a clone of the unit
        // A unit with remote viewers, none of them debuggers, counts as shown in a panel even if
        // kinds.panelClients is false, so *panels becomes 1. Once a debugger is among them,
        // panelClients alone decides. The embedded and excluded answers are always 0.
        const std::pair<int32_t*, bool> answers[] = {
            {panels, kinds.panelClients || (isShown && !kinds.debuggers)}, {embedded, false}, {debug, kinds.debuggers}, {excluded, false}};
        for (const auto& [answer, is] : answers)
            if (answer)
                *answer = is;
        // This can be true while *panels is 0, for example when a debugger is the only viewer.
        return isShown;
    }
    void SetRemoteKQState(OrNull<DataSpace*> dataSpace) override { ::SetRemoteKQState(dataSpace); }
    void FPDisconnectClientsOfKQ(Gexon* unit) override { CloseRemotePanelsOfKQ(unit); }

    FPObserver* NewLocalFPObserver(bool controls) override
    {
        // Gives null when memory is short, instead of throwing, so callers must check the result.
        auto* const observer = new (std::nothrow) LocalFPObserver;
        if (observer && controls)
            observer->SetFPObserverStatusInternal(FPObserver::kControls);
        return observer;
    }
    void DeleteAllFPObservers(Gexon* unit) override
    {
        ForgetKQImage(unit);
        ::DeleteAllFPObservers(unit);
    }
    UHandle CopyImage(const LinkIdentity& unit, OrNull<LoadInstrumentSource*> source) override { return CopyKQImage(unit, source); }
    void KeepImage(const Gexon* unit, OrNull<UHandle> imageGivenAway) override { KeepKQImage(unit, imageGivenAway); }
    void HostShowsPanel(Gexon* unit, bool shows) override { ::HostShowsPanel(unit, shows); }

    void FPPUpdateFPControl(OrNull<DataSpace*> dataSpace, int32_t element) override { ::FPPUpdateFPControl(dataSpace, element); }
    void FPPUpdateFPDCO(OrNull<DataSpace*> dataSpace, int32_t element) override { ::FPPUpdateFPDCO(dataSpace, element); }
    void FPPDrawSetKQReserved(Gexon* unit, Bool32 running) override { ::FPPDrawSetKQReserved(unit, running); }
    void FPServerClearChartHistoryXValues(OrNull<Gexon*> unit, int32_t element, int32_t chartIndex) override
    {
        ::FPServerClearChartHistoryXValues(unit, element, chartIndex);
    }

    void FPPInitDisposeProtectedStripChartRec(DSHeader* header, int32_t chartOffset, Bool32 init) override
    {
        ::FPPInitDisposeProtectedStripChartRec(header, chartOffset, init);
    }

    void UpdateAutoProbeVal(DSHeader* header, int32_t firstSignalOrNone, int32_t count) override
    {
        // The header is dereferenced here, so it must not be null.
        SendProbeValues(*header, firstSignalOrNone, count);
    }
    bool OpenSubPanel(Gexon* unit, OrNull<QElement*> waiting, uint32_t panelWord) override
    {
        return ::OpenSubPanel(unit, waiting, panelWord);
    }
    bool CloseSubPanel(Gexon* unit, OrNull<QElement*> waiting) override { return ::CloseSubPanel(unit, waiting); }
    void FPPCheckFPAsyncRefs() override
    {
        for (const FPServerConnectionPtr& connection : AllFPConnections())
            connection->questions.FinishThoseOfResets();
    }

    void CleanUpFPPConnections() override
    {
        // Connections of debuggers stay open; the others are closed with kNoErr.
        for (const FPServerConnectionPtr& connection : AllFPConnections())
            if (!connection->Debugs())
                connection->Close(kNoErr);
    }
    bool IsDebuggedRemotely(JQContext* context) override { return ::IsDebuggedRemotely(context); }
    RDProtocolGlobals* CreateRDProtocolGlobals() override { return RDProtocolGlobals::New(); }
    // Needs globals that came from CreateRDProtocolGlobals. DisposeRDProtocolGlobals ends them
    // with UnInit, so callers must not delete them as well.
    int32_t InitRDProtocolGlobals(RDProtocolGlobals* globals, JQContext* context, Bool32 listens) override { return globals->Init(context, listens); }
    void DisposeRDProtocolGlobals(RDProtocolGlobals* globals) override { globals->UnInit(); }

    bool GetInFinishDownload() override { return gInFinishDownload; }

    MgErr PxCalleeCompile(Gexon* unit) override { return ::PxCalleeCompile(unit); }
    void PxCalleeInitCodePtrsProc(DSHeader* header) override { ::PxCalleeInitCodePtrsProc(header); }
};

}  // namespace

IRemotePanel* GetRemotePanelInterface()
{
    // Constant initialization makes the object ready before any code runs, so that even
    // constructors of other globals can ask for it.
    static constinit RemotePanelInterface panels;
    return &panels;
}
