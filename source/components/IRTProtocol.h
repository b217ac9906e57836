// The protocol through which a development host downloads, runs and debugs units.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"

class LoadInstrumentSource;
class RTProtocol;
class TargetExecBehavior;

class IRTProtocol {
public:
    // For a context that a development host may debug; null: contexts get the engine's own behaviour.
    virtual TargetExecBehavior* CreateRTEmbExecBehavior() { return nullptr; }
    virtual bool RTProtocol_IsRemoteRTExecEngine(OrNull<RTProtocol*> protocol) { return false; }

    virtual int32_t PostRJQDocMod(DownLoadableLinkObj* object) { return 0; }
    virtual void RJQSendAppState(DataSpace* dataSpace) {}
    virtual void RJQCloseInstrument(OrNull<LinkObj*> object) {}
    virtual void RJQKQStateInfo(DataSpace* dataSpace) {}
    virtual void EJQUpdateFPObserverExistence(Gexon* unit) {}
    virtual LoadInstrumentSource* GetRTDownloadKQRf() { return nullptr; }  // of the unit being downloaded; null: there is none

    virtual bool HasDownloadSession(OrNull<JQContext*> context) { return false; }
    virtual bool DownLoadableLinkObj_ShouldDownload(const LinkIdentity& identity) { return false; }
    virtual bool GetDownloadedSignature(const LinkIdentity& identity, uint8_t signature[16]) { return false; }  // false: it hasn't come from the host
    virtual DownLoadableLinkObj* DownLoadableLinkObj_Download(int32_t* error, const LinkIdentity& identity)
    {
        *error = kNotFoundErr;
        return nullptr;
    }

    virtual bool IsRemoteExecution(OrNull<DSHeader*> dataSpace) { return false; }
    virtual bool RecentProtocolActivity() { return false; }
    virtual bool IsFPProtoServer(OrNull<JQContext*> context) { return false; }
    virtual int32_t RJQUQSynchronize(OrNull<DataSpace*> dataSpace, int32_t clumpIndex) { return 0; }
    virtual void RJQUpdateFPDCO(DataSpace* dataSpace, int32_t element) {}
    virtual void EJQClearChartHistoryXValue(OrNull<DataSpace*> dataSpace, int32_t element, int32_t chartIndex) {}
    virtual void SendClearChartHistory(DataSpace* dataSpace, int32_t element, int32_t chartIndex) {}  // it has been emptied here
    virtual void HJQInitDisposeProtectedStripChartRec(DSHeader* header, int32_t chartOffset, Bool32 init) {}  // the code begins to write to it, or has ended
    virtual void UpdateAutoProbeVal(OrNull<DSHeader*> header, int32_t firstSignalOrNone, int32_t count) {}  // of the wires that a highlighted node has brought

    // The host opens or closes the panel of the element's unit. True: the element is queued once he has, or at once if he can't.
    virtual bool SendExecOpenFP(DataSpace* dataSpace, CalledPanelFlags panelWord, OrNull<QElement*> clump) { return false; }
    virtual bool SendExecCloseFP(DataSpace* dataSpace, OrNull<QElement*> clump) { return false; }
    virtual void ResumeStoppedClumps() {}  // which wait for a host: he may never answer, or only when the main thread has time for him
};
