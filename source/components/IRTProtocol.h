// The protocol through which a development host downloads, runs and debugs units.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"

class LoadInstrumentSource;
class RTProtocol;
class TargetExecBehavior;

class IRTProtocol {
public:
    // Makes the behaviour of a context that a development host may debug. Null: contexts use the engine's own
    // behaviour.
    virtual TargetExecBehavior* CreateRTEmbExecBehavior() { return nullptr; }
    virtual bool RTProtocol_IsRemoteRTExecEngine(OrNull<RTProtocol*> protocol) { return false; }

    virtual int32_t PostRJQDocMod(DownLoadableLinkObj* object) { return 0; }
    virtual void RJQSendAppState(DataSpace* dataSpace) {}
    virtual void RJQCloseInstrument(OrNull<LinkObj*> object) {}
    virtual void RJQKQStateInfo(DataSpace* dataSpace) {}
    virtual void EJQUpdateFPObserverExistence(Gexon* unit) {}
    virtual LoadInstrumentSource* GetRTDownloadKQRf() { return nullptr; }  // for the unit that is being downloaded; null if there is none

    virtual bool HasDownloadSession(OrNull<JQContext*> context) { return false; }
    virtual bool DownLoadableLinkObj_ShouldDownload(const LinkIdentity& identity) { return false; }
    // Returns false if the unit didn't come from the host.
    virtual bool GetDownloadedSignature(const LinkIdentity& identity, uint8_t signature[16]) { return false; }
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
    // Call after clearing the history here.
    virtual void SendClearChartHistory(DataSpace* dataSpace, int32_t element, int32_t chartIndex) {}
    // The code begins to write to the record, or has finished.
    virtual void HJQInitDisposeProtectedStripChartRec(DSHeader* header, int32_t chartOffset, Bool32 init) {}
    // For the wires that a highlighted node has written.
    virtual void UpdateAutoProbeVal(OrNull<DSHeader*> header, int32_t firstSignalOrNone, int32_t count) {}

    // Ask the host to open or close the panel of the element's unit. If they return true, the element is queued
    // when the host has done so, or at once if it can't. panelWord is 8 if the call is logged.
    virtual bool SendExecOpenFP(DataSpace* dataSpace, uint32_t panelWord, OrNull<QElement*> clump) { return false; }
    virtual bool SendExecCloseFP(DataSpace* dataSpace, OrNull<QElement*> clump) { return false; }
    // Resumes clumps that wait for a host but shall stop: the host may never answer, or only when the main thread
    // has time for it.
    virtual void ResumeStoppedClumps() {}
};
