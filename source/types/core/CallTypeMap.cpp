#include "types/core/CallTypeMap.h"
#include "core/JQExcept.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/containers/TDPtr.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDVoid.h"

const TDR& GetRepeatedBlockDSHeaderTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRRepeatedBlock(TDWRepeatedBlock(kDSHeaderSize, GetuB(), nullptr)); });
}

TDRCluster MakeParamTableClusterTD(uint32_t parameterCount)
{
    TDWCluster table(nullptr);
    const TDR pointer = TDRPtr(nullptr), number = GetiL(), count = GetuL();
    for (const TDR& td : {pointer, pointer, pointer, number, number, count, count, pointer, number})
        if (table.AppendEltTD(td))
            return TDRCluster();
    for (uint32_t i = 0; i < parameterCount; i++)
        if (table.AppendEltTD(pointer) || table.AppendEltTD(count))
            return TDRCluster();
    return TDRCluster(table);
}

// Returns a cluster of all parameters. An output that shares an input's buffer has no data of its own, so it becomes void.
static TDRCluster MakeParametersTD(const TDRFunction& pane)
{
    TDWCluster parameters(nullptr);
    for (uint32_t i = 0; i < pane.NumTerminals(); i++) {
        const bool shares = pane.IsInplaceOutput(i) && pane.GetInplaceTerminal(i) != i;
        if (parameters.AppendEltTD(shares ? GetVoidTD() : pane.GetEltTD(i)))
            return TDRCluster();
    }
    return TDRCluster(parameters);
}

static void AddToCall(DSTM& map, const TDR& td, uint32_t flags)
{
    if (const MgErr err = map.AddEntry(TypeMapEntry(td, flags)))
        throw JQExcept(err, "the type map of a call", __FILE__, __LINE__);
}

std::unique_ptr<DSTM> CreateCallDSTM(const TDRFunction& connectorPane)
{
    const TDRCluster parameters = MakeParametersTD(connectorPane), table = MakeParamTableClusterTD(connectorPane.NumTerminals());
    if (!parameters || !table)
        return nullptr;
    auto map = std::make_unique<DSTM>();
    if (!map->IsInitialized())
        return nullptr;
    AddToCall(*map, GetRepeatedBlockDSHeaderTD(), 0);
    AddToCall(*map, table, 0);
    AddToCall(*map, parameters, 2);
    return map;
}
