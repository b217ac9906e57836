// Front panels that are shown on other machines.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"
#include <initializer_list>

class FPObserver;
class FPServerConnection;
class LoadInstrumentSource;
class RDProtocolGlobals;

class IRemotePanel {
public:
    virtual bool KQIsPublishingDataToRemoteClient(Gexon* unit) { return false; }
    virtual int32_t KQHasRemoteConnections(OrNull<Gexon*> unit, OrNull<int32_t*> panels, OrNull<int32_t*> embedded, OrNull<int32_t*> debug,
                                           OrNull<int32_t*> excluded)
    {
        for (int32_t* count : {panels, embedded, debug, excluded})
            if (count)
                *count = 0;
        return 0;
    }
    virtual FPServerConnection* RemoteController(Gexon* unit) { return nullptr; }
    virtual void SetRemoteKQState(OrNull<DataSpace*> dataSpace) {}
    virtual void FPDisconnectClientsOfKQ(Gexon* unit) {}

    // The observer that a unit's own panel has, and which may have control; null where there is none to attach.
    virtual FPObserver* NewLocalFPObserver(bool controls = false) { return nullptr; }
    virtual void DeleteAllFPObservers(Gexon* unit) {}
    virtual void HostShowsPanel(Gexon* unit, bool shows) {}  // a development host has opened or closed it

    // Whoever shows a panel gets the unit's file with it, also when another one lies in its place by then. Before the unit is loaded, which
    // changes what it reads; null: nobody may see it. Afterwards the copy is given away.
    virtual UHandle CopyImage(const LinkIdentity& unit, OrNull<LoadInstrumentSource*> source) { return nullptr; }
    virtual void KeepImage(const Gexon* unit, OrNull<UHandle> imageGivenAway) {}

    virtual void FPPUpdateFPControl(OrNull<DataSpace*> dataSpace, int32_t element) {}
    virtual void FPPUpdateFPDCO(OrNull<DataSpace*> dataSpace, int32_t element) {}
    virtual void FPPSendSignalFPActivity(Gexon* unit) {}  // to the panel that controls the unit
    virtual void FPPDrawSetKQReserved(Gexon* unit, Bool32 running) {}
    virtual void FPPCodeSetAllDfltMsg(DataSpace* dataSpace, Bool32 toDefault) {}
    virtual void FPPCheckFPAsyncRefs() {}
    virtual void FPServerClearChartHistoryXValues(OrNull<Gexon*> unit, int32_t element, int32_t chartIndex) {}
    virtual void FPPInitDisposeProtectedStripChartRec(DSHeader* header, int32_t chartOffset, Bool32 init) {}  // the code begins to write to it, or has ended
    virtual void UpdateAutoProbeVal(DSHeader* header, int32_t firstSignalOrNone, int32_t count) {}

    // A unit that compiled code calls opens its panel, or closes it. True: a client will queue the element once he has; it is null
    // where nothing waits. Flags: 8 if the call is logged.
    virtual bool OpenSubPanel(Gexon* unit, OrNull<QElement*> waiting, CalledPanelFlags panelWord) { return false; }
    virtual bool CloseSubPanel(Gexon* unit, OrNull<QElement*> waiting) { return false; }

    virtual MgErr PxCalleeCompile(Gexon* unit) { return 0; }  // gives a proxy callee its data space
    virtual void PxCalleeInitCodePtrsProc(DSHeader* header) {}        // and its procedures
    virtual bool GetInFinishDownload() { return false; }

    virtual void CleanUpFPPConnections() {}  // says goodbye to all clients who show panels
    virtual bool IsDebuggedRemotely(JQContext* context) { return false; }  // by a client that is connected
    virtual RDProtocolGlobals* CreateRDProtocolGlobals() { return nullptr; }
    virtual int32_t InitRDProtocolGlobals(RDProtocolGlobals* globals, JQContext* context, Bool32 listens) { return 0; }
    virtual void DisposeRDProtocolGlobals(RDProtocolGlobals* globals) {}
};
