#include "panels/updates/MirrorNotices.h"
#include "components/IRTProtocol.h"
#include "panels/viewers/PanelNews.h"
#include "units/Gexon.h"

using namespace fq::jq::remoteobject;

// Tells the unit's copies on other machines of a change. A value is fetched only when the message is sent, so a slow receiver misses some
// values.
static void TellMirrors(KQExecutionInterface* unit, const RemoteKQMethod& change)
{
    if (unit->HasMirrors() && unit->ServerRef())
        unit->Commit(change, 0);
}
constexpr uint32_t kForMirrors = 2;  // a flag of the method, which hosts expect

void TellOfExecValue(Gexon* unit, int32_t element, Bool32 hasEnded)
{
    if (FPPUpdateFPDCO(unit->m_execution.dataBlock, element))
        return TellMirrors(&unit->m_execution, RemoteKQMethod(kUpdateDCOFromExecData, {element, 0, 0, hasEnded}, fq::jq::remoteobject::RMethodFlags(kForMirrors)));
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
