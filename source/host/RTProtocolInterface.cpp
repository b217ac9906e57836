#include "host/RTProtocolInterface.h"
#include "config/Settings.h"
#include "context/JQTarget.h"
#include "core/JQExcept.h"
#include "data/DataImports.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/ExecQ.h"
#include "exec/systems/ExecThreadLoop.h"
#include "components/IGexon.h"
#include "components/IJQMain.h"
#include "host/connection/Channels.h"
#include "host/downloads/DownloadSession.h"
#include "host/downloads/Hierarchy.h"
#include "host/notices/Notifications.h"
#include "host/connection/RTEmbConnection.h"
#include "host/RTEmbExecBehavior.h"
#include "host/notices/StatechartDebug.h"
#include "host/notices/TargetErrorLog.h"
#include "server/refs/KQRef.h"
#include "services/probes/AfterProbes.h"
#include "units/Gexon.h"
#include "units/graph/DownLoadableLinkObj.h"
#include <algorithm>

TargetExecBehavior* RTProtocolInterface::CreateRTEmbExecBehavior() { return new RTEmbExecBehavior; }
bool RTProtocolInterface::RTProtocol_IsRemoteRTExecEngine(OrNull<RTProtocol*> protocol) { return protocol && protocol->isRemoteExecEngine; }
bool RTProtocolInterface::IsFPProtoServer(OrNull<JQContext*> context) { return context && context->RTProtoServer(); }
bool RTProtocolInterface::RecentProtocolActivity() { return ::RecentProtocolActivity(); }
bool RTProtocolInterface::HasDownloadSession(OrNull<JQContext*> context) { return ::HasDownloadSession(context); }
bool RTProtocolInterface::DownLoadableLinkObj_ShouldDownload(const LinkIdentity& identity) { return IsToBeDownloaded(identity); }
bool RTProtocolInterface::GetDownloadedSignature(const LinkIdentity& identity, uint8_t signature[16]) { return ::GetDownloadedSignature(identity, signature); }
LoadInstrumentSource* RTProtocolInterface::GetRTDownloadKQRf() { return SourceOfDownload(); }

DownLoadableLinkObj* RTProtocolInterface::DownLoadableLinkObj_Download(int32_t* error, const LinkIdentity& identity)
{
    return DownloadLinkObj(identity, error);
}

bool RTProtocolInterface::IsRemoteExecution(OrNull<DSHeader*> dataSpace)
{
    Gexon* const unit = dataSpace ? dataSpace->unit : nullptr;
    const JQContext* const context = unit ? Component<IGexon>::Get().GetContext(unit) : nullptr;
    return context && context->IsRemoteExecution();
}

// -- Notices. Their errors are ignored: an engine without a host continues all the same

void RTProtocolInterface::RJQSendAppState(DataSpace* dataSpace) { (void)::RJQSendAppState(dataSpace); }
void RTProtocolInterface::RJQKQStateInfo(DataSpace* dataSpace) { (void)::RJQKQStateInfo(dataSpace); }
void RTProtocolInterface::RJQCloseInstrument(OrNull<LinkObj*> object) { (void)::RJQCloseInstrument(object); }
void RTProtocolInterface::EJQUpdateFPObserverExistence(Gexon* unit) { (void)UpdateFPObserverExistence(unit); }
void RTProtocolInterface::RJQUpdateFPDCO(DataSpace* dataSpace, int32_t element) { (void)::RJQUpdateFPDCO(dataSpace, element); }

void RTProtocolInterface::SendClearChartHistory(DataSpace* dataSpace, int32_t element, int32_t chartIndex)
{
    (void)::SendClearChartHistory(dataSpace, element, chartIndex);
}

void RTProtocolInterface::HJQInitDisposeProtectedStripChartRec(DSHeader* header, int32_t chartOffset, Bool32 init)
{
    (void)::HJQInitDisposeProtectedStripChartRec(header, chartOffset, init);
}

void RTProtocolInterface::EJQClearChartHistoryXValue(OrNull<DataSpace*> dataSpace, int32_t element, int32_t chartIndex)
{
    RTProtocol* protocol;
    RTConnection* connection;
    if (!GetActiveProtocolForDS(dataSpace, &protocol, &connection))
        return;
    if (const auto held = HeldConnection(protocol))
        (void)static_cast<RTEmbConnection&>(*held).extraDCOInfo.ResetPreviousXValue(dataSpace, element, chartIndex);
}

void RTProtocolInterface::UpdateAutoProbeVal(OrNull<DSHeader*> header, int32_t firstSignalOrNone, int32_t count)
{
    const int32_t wires = header && firstSignalOrNone > 0 ? std::min(count, header->afterProbeCount - firstSignalOrNone) : 0;
    if (wires > 0)
        KeepSignalValues(header->owner, firstSignalOrNone, wires);  // copied now, because the clump may continue before the values are sent
    for (int32_t i = 0; i < wires; i++)
        (void)::UpdateAutoProbeVal(header->owner, firstSignalOrNone + i);
}

// -- Elements that wait until the host has handled their request

static constexpr int32_t kWaits = 1;  // wait for the host; if none is connected, the clump is queued at once

bool RTProtocolInterface::SendExecOpenFP(DataSpace* dataSpace, uint32_t panelWord, OrNull<QElement*> clump)
{
    (void)::SendExecOpenFP(dataSpace, panelWord, clump, kWaits);
    return true;
}

bool RTProtocolInterface::SendExecCloseFP(DataSpace* dataSpace, OrNull<QElement*> clump)
{
    (void)::SendExecCloseFP(dataSpace, 0, clump, clump ? kWaits : 0);
    return true;
}

void RTProtocolInterface::ResumeStoppedClumps() { ::ResumeStoppedClumps(); }

int32_t RTProtocolInterface::RJQUQSynchronize(OrNull<DataSpace*> dataSpace, int32_t clumpIndex)
{
    QElement* const waiting = dataSpace ? QEFromIdx(dataSpace->Header(), clumpIndex) : nullptr;
    if (!waiting)
        return kArgErr;
    RTProtocol* protocol;
    RTConnection* connection;
    const DownLoadableLinkObj* const object = LinkObjOfDataSpace(dataSpace);
    bool isParked = false;
    if (object && object->GetEjqChannel() && GetActiveProtocolForDS(dataSpace, &protocol, &connection))
        (void)CodeOf([&] { isParked = ParkElement(protocol, {clumpIndex, dataSpace}); });  // if memory is short, the element doesn't wait
    if (!isParked) {
        EnQRunQ(waiting);
        return kNoErr;
    }
    MsgInfo message;
    RTMsgInfoInitForDS(protocol->Context(), &message, kOpUQSynchronize, dataSpace, protocol);
    message.args[0] = clumpIndex;
    return RTProtocolQueueMessage(protocol, message);  // an error ends the connection, which lets the element continue
}

IRTProtocol* GetRTProtocolInterface() { return GetModularizationInterface<RTProtocolInterface>(); }

static struct : IStatechartHost {
    MgErr PostStatechartMessage(OrNull<Gexon*> unit, StatechartNotice op, const std::string& session, int32_t word1, int32_t word2,
                                bool* postedInOut) override
    {
        DataSpace* const dataSpace = unit ? unit->m_execution.DataBlock() : nullptr;
        return dataSpace ? SendStatechartMessage(dataSpace, op, session, word1, word2, postedInOut) : kNoErr;
    }
} gStatechartHost;

IStatechartHost* GetStatechartHost() { return &gStatechartHost; }

// -- Service

namespace {

class RTProtocolService : public BasicService {
public:
    RTProtocolService() : BasicService("RTProtocol", {}) {}
    MgErr Init() override
    {
        SetRTTargetCPULoadMonitoringEnabledState(ReadSetting("RTTarget.MeasureCPULoad"));
        return kNoErr;
    }
};

}  // namespace

IServiceObject* GetRTProtocolService()
{
    static RTProtocolService service;
    return &service;
}

// -- Exported

int32_t GNumNonProxyCallers_For_RTSM_Only(const uint32_t* kqRef)
{
    const KQRef* const ref = kqRef ? ResolveKQRef(*kqRef) : nullptr;
    int32_t count = -1;
    if (ref && ref->targetKQ)
        (void)CodeOf([&] { count = HierCallerCount(ref->targetKQ); });  // the count stays unknown if memory is short
    return count;
}

int32_t RTConnectionActive(JQContext* context)
{
    const RTProtocol* const protocol = JQContext::IsValidContext(context) ? context->GetRTProtocol() : nullptr;
    return protocol && protocol->state >= RTProtocol::kEstablished;
}

MgErr GetJQRTHostIP(uint32_t* ip)
{
    if (!ip)
        return kArgErr;
    const JQContext* context = Component<IRunningCode>::Get().GetContextOfRunningClump();
    if (!context)
        context = gMyComputerJQContext;
    const RTProtocol* const protocol = context ? context->GetRTProtocol() : nullptr;
    return protocol ? protocol->GetJQRTHostIP(ip) : kNotConnectedErr;
}
