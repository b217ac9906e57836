// Front panels that are displayed on other machines.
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

    // Makes the observer for a unit's own panel; `controls` lets it have control. Null if there is none.
    virtual FPObserver* NewLocalFPObserver(bool controls = false) { return nullptr; }
    virtual void DeleteAllFPObservers(Gexon* unit) {}
    virtual void HostShowsPanel(Gexon* unit, bool shows) {}  // a development host has opened or closed the panel

    // Clients that display a panel receive the unit's file, even if another file has replaced it since. CopyImage
    // copies the file; call it before loading the unit, which changes the data read. It returns null if no client
    // may see the unit. Afterwards give the copy to KeepImage.
    virtual UHandle CopyImage(const LinkIdentity& unit, OrNull<LoadInstrumentSource*> source) { return nullptr; }
    virtual void KeepImage(const Gexon* unit, OrNull<UHandle> imageGivenAway) {}

    virtual void FPPUpdateFPControl(OrNull<DataSpace*> dataSpace, int32_t element) {}
    virtual void FPPUpdateFPDCO(OrNull<DataSpace*> dataSpace, int32_t element) {}
    virtual void FPPSendSignalFPActivity(Gexon* unit) {}  // sent to the panel that controls the unit
    virtual void FPPDrawSetKQReserved(Gexon* unit, Bool32 running) {}
    virtual void FPPCodeSetAllDfltMsg(DataSpace* dataSpace, Bool32 toDefault) {}
    virtual void FPPCheckFPAsyncRefs() {}
    virtual void FPServerClearChartHistoryXValues(OrNull<Gexon*> unit, int32_t element, int32_t chartIndex) {}
    // The code begins to write to the record, or has finished.
    virtual void FPPInitDisposeProtectedStripChartRec(DSHeader* header, int32_t chartOffset, Bool32 init) {}
    virtual void UpdateAutoProbeVal(DSHeader* header, int32_t firstSignalOrNone, int32_t count) {}

    // Open or close the panel of a unit that compiled code calls. If they return true, a client queues the waiting
    // element when it has done so; `waiting` is null if nothing waits. panelWord is 8 if the call is logged.
    virtual bool OpenSubPanel(Gexon* unit, OrNull<QElement*> waiting, uint32_t panelWord) { return false; }
    virtual bool CloseSubPanel(Gexon* unit, OrNull<QElement*> waiting) { return false; }

    virtual MgErr PxCalleeCompile(Gexon* unit) { return 0; }  // makes the data space of a proxy callee
    virtual void PxCalleeInitCodePtrsProc(DSHeader* header) {}        // sets the procedures of a proxy callee
    virtual bool GetInFinishDownload() { return false; }

    virtual void CleanUpFPPConnections() {}  // disconnects all clients that display panels, and tells them so
    virtual bool IsDebuggedRemotely(JQContext* context) { return false; }  // true if a connected client debugs it
    virtual RDProtocolGlobals* CreateRDProtocolGlobals() { return nullptr; }
    virtual int32_t InitRDProtocolGlobals(RDProtocolGlobals* globals, JQContext* context, Bool32 listens) { return 0; }
    virtual void DisposeRDProtocolGlobals(RDProtocolGlobals* globals) {}
};
