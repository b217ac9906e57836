// The functions of the embedded-host protocol for the rest of the engine.
#pragma once
#include "components/IRTProtocol.h"
#include "core/ServiceRegistry.h"
#include "platform/OutsideApi.h"

class RTProtocolInterface : public IRTProtocol {
public:
    TargetExecBehavior* CreateRTEmbExecBehavior() override;
    bool RTProtocol_IsRemoteRTExecEngine(OrNull<RTProtocol*> protocol) override;
    bool IsRemoteExecution(OrNull<DSHeader*> dataSpace) override;
    bool IsFPProtoServer(OrNull<JQContext*> context) override;
    bool RecentProtocolActivity() override;
    bool HasDownloadSession(OrNull<JQContext*> context) override;
    bool DownLoadableLinkObj_ShouldDownload(const LinkIdentity& identity) override;
    bool GetDownloadedSignature(const LinkIdentity& identity, uint8_t signature[16]) override;
    LoadInstrumentSource* GetRTDownloadKQRf() override;
    DownLoadableLinkObj* DownLoadableLinkObj_Download(int32_t* error, const LinkIdentity& identity) override;
    void RJQSendAppState(DataSpace* dataSpace) override;
    void RJQKQStateInfo(DataSpace* dataSpace) override;
    void RJQCloseInstrument(OrNull<LinkObj*> object) override;
    void RJQUpdateFPDCO(DataSpace* dataSpace, int32_t element) override;
    void EJQUpdateFPObserverExistence(Gexon* unit) override;
    void EJQClearChartHistoryXValue(OrNull<DataSpace*> dataSpace, int32_t element, int32_t chartIndex) override;
    void SendClearChartHistory(DataSpace* dataSpace, int32_t element, int32_t chartIndex) override;
    void HJQInitDisposeProtectedStripChartRec(DSHeader* header, int32_t chartOffset, Bool32 init) override;
    void UpdateAutoProbeVal(OrNull<DSHeader*> header, int32_t firstSignalOrNone, int32_t count) override;
    bool SendExecOpenFP(DataSpace* dataSpace, uint32_t panelWord, OrNull<QElement*> clump) override;
    bool SendExecCloseFP(DataSpace* dataSpace, OrNull<QElement*> clump) override;
    void ResumeStoppedClumps() override;
    int32_t RJQUQSynchronize(OrNull<DataSpace*> dataSpace, int32_t clumpIndex) override;
};

IRTProtocol* GetRTProtocolInterface();
class IStatechartHost;
IStatechartHost* GetStatechartHost();
IServiceObject* GetRTProtocolService();  // measures the processor load for the host, if the settings say so

extern "C" {
OUTSIDE_API int32_t GNumNonProxyCallers_For_RTSM_Only(const uint32_t* kqRef);  // how many units call it; -1: no such unit
OUTSIDE_API int32_t RTConnectionActive(JQContext* context);  // returns 1 if a development host is connected
// Gives the address of the host for the unit that the caller runs, or for the main context. Returns kNotConnectedErr (64) if there is
// none.
MgErr GetJQRTHostIP(uint32_t* ip);
}
