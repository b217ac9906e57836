#include "panels/viewers/PanelNews.h"
#include "components/IRTProtocol.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/charts/StripChart.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/mirror/RemoteKQObj.h"
#include "panels/serving/FPServerConnection.h"
#include "panels/viewers/RemoteFPObserver.h"
#include "units/Gexon.h"

// Sends a message to the unit's viewers. Errors are ignored: a client that can't be told is disconnected soon.
template <class Words, class Wants> static void Tell(const Gexon* unit, FPOpCode opCode, const Words& words, Wants wants)
{
    ForEachViewer(unit, [&](const PanelViewer& viewer) {
        if (const FPServerConnectionPtr connection = wants(viewer) ? HeldFPConnection(viewer.connection) : nullptr)
            (void)connection->SendPacket(std::move(FPMsgInfo(opCode, viewer.serverRef, viewer.clientRef).Saying(words)));
    });
}

static bool All(const PanelViewer&) { return true; }

template <class Wants> static bool TellOfValue(OrNull<const DataSpace*> dataSpace, int32_t element, Wants wants)
{
    Gexon* const unit = dataSpace ? dataSpace->Header()->unit : nullptr;
    const bool isMirrored = unit && RemoteKQObjReady(unit);
    if (unit)
        Tell(unit, kFPControlValue, FPValueWords{element}, [&](const PanelViewer& viewer) { return !(isMirrored && viewer.debugs) && wants(viewer); });
    return isMirrored;
}

bool FPPUpdateFPDCO(OrNull<DataSpace*> dataSpace, int32_t element) { return TellOfValue(dataSpace, element, All); }

// Sends an element's value to all viewers but the one with control, which has set the value itself and may have set another one since.
// That client's connection is notified instead, because an older value on its way to the client may have replaced the client's own.
void FPPUpdateFPControl(OrNull<DataSpace*> dataSpace, int32_t element)
{
    (void)TellOfValue(dataSpace, element, [=](const PanelViewer& viewer) {
        const FPServerConnectionPtr controller = viewer.hasControl ? HeldFPConnection(viewer.connection) : nullptr;
        if (controller)
            controller->HasSetValue(viewer, element);
        return !controller;
    });
}

void FPPDrawSetKQReserved(Gexon* unit, bool runs) { Tell(unit, kFPKQReserved, FPReservedWords{0, runs}, All); }

void ChartHistoryChanged(const Gexon* unit, int32_t element, int32_t chart)
{
    Tell(unit, kFPChartReset, FPChartWords{element, chart}, All);
    Tell(unit, kFPControlValue, FPValueWords{element}, All);
}

void FPServerClearChartHistoryXValues(OrNull<const Gexon*> unit, int32_t element, int32_t chart)
{
    if (!unit || !unit->m_remoteViewers || !unit->m_execution.dataBlock)
        return;
    ForEachViewer(unit, [&](const PanelViewer& viewer) {
        if (const FPServerConnectionPtr connection = HeldFPConnection(viewer.connection))
            // The client has none of the chart's points yet.
            (void)connection->extraDCOInfo.ResetPreviousXValue(unit->m_execution.dataBlock, element, chart);
    });
}

void FPPInitDisposeProtectedStripChartRec(DSHeader* header, int32_t chartOffset, bool init)
{
    const Gexon* const unit = header->unit;
    if (!unit || !unit->m_remoteViewers)
        return;
    if (const std::optional<ChartName> name = NameOfChart(header, chartOffset))
        Tell(unit, kFPStripChartRec, FPChartWords{name->element, name->chart, init}, All);
}

void SetRemoteKQState(OrNull<DataSpace*> dataSpace)
{
    Gexon* const unit = dataSpace ? dataSpace->Header()->unit : nullptr;
    if (!unit)
        return;
    if (unit->m_remoteViewers)
        Tell(unit, kFPKQState, FPWords{}, All);
    if (!RemoteKQObjReady(unit))  // otherwise the host gets the state with the unit's changes
        Component<IRTProtocol>::Get().RJQKQStateInfo(dataSpace);
}
