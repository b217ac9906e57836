#include "panels/updates/MirrorNotices.h"
#include "components/IRTProtocol.h"
#include "panels/viewers/PanelNews.h"
#include "units/Gexon.h"

using namespace fq::jq::remoteobject;

// The value is fetched when the method is sent: who is slow misses some.
static void TellMirrors(KQExecutionInterface* unit, const RemoteKQMethod& change)
{
    if (unit->HasMirrors() && unit->ServerRef())
        unit->Commit(change, 0);
}
constexpr uint32_t kForMirrors = 2;  // as a flag of the method: hosts expect it

void TellOfExecValue(Gexon* unit, int32_t element, Bool32 hasEnded)
{
    if (RemoteKQObjReady(unit))
        return TellMirrors(&unit->m_execution, RemoteKQMethod(kUpdateDCOFromExecData, {element, 0, 0, hasEnded}, fq::jq::remoteobject::RMethodFlags(kForMirrors)));
    FPPUpdateFPDCO(unit->m_execution.dataBlock, element);
    Component<IRTProtocol>::Get().RJQUpdateFPDCO(unit->m_execution.dataBlock, element);
}

static RemoteKQMethod ValueHasBeenSet(int32_t element) { return RemoteKQMethod(kUpdateDCOFromOpData, {element}, fq::jq::remoteobject::RMethodFlags(kForMirrors)); }

void TellOfOperateValue(Gexon* unit, int32_t element)
{
    if (!RemoteKQObjReady(unit))
        return Component<IRTProtocol>::Get().RJQUpdateFPDCO(unit->m_execution.dataBlock, element);
    TellMirrors(&unit->m_execution, ValueHasBeenSet(element));
}

void TellHostOfOperateValue(Gexon* unit, int32_t element, RChannel* host)
{
    if (!RemoteKQObjReady(unit))
        return Component<IRTProtocol>::Get().RJQUpdateFPDCO(unit->m_execution.dataBlock, element);
    (void)host->SendCommit(unit->m_execution.ServerRef(), ValueHasBeenSet(element));
}
