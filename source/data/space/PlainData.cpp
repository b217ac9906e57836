#include "data/space/PlainData.h"
#include "core/memory/MemoryManager.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/kinds/containers/TDCluster.h"

static const TDClusterImp* AsCluster(const TDImp& type) { return type.IsClust() ? static_cast<const TDClusterImp*>(&type) : nullptr; }

uint32_t PlainFlatSize(const TDR& type, uint32_t version, const Endianizer* order)
{
    if (!type || version <= kLastBooleanU16Version)
        return 0;
    const TDClusterImp* const cluster = AsCluster(*type.GetTDImpPtr());
    return cluster ? cluster->PlainSizeIn(order) : type.GetTDImpPtr()->PlainSize();
}

// The same in both directions.
static void MoveNumber(const TDImp& type, const uint8_t* from, uint8_t* to, const Endianizer* order)
{
    const int32_t size = type.PlainSize(), wordSize = WordSizeOf(type);
    if (order->IsSwapping())
        TurnWords(wordSize, size / wordSize, from, 0, to, 0, 1);
    else
        MoveBlock(from, to, size);
}

void FlattenPlain(const TDR& type, const void* datum, uint8_t* flat, const Endianizer* order)
{
    const TDImp& td = *type.GetTDImpPtr();
    const auto* const data = static_cast<const uint8_t*>(datum);
    if (const TDClusterImp* const cluster = AsCluster(td))
        cluster->FlattenPlain(order, data, flat, 1);
    else
        MoveNumber(td, data, flat, order);
}

void UnflattenPlain(const TDR& type, const uint8_t* flat, void* datum, const Endianizer* order)
{
    const TDImp& td = *type.GetTDImpPtr();
    auto* const data = static_cast<uint8_t*>(datum);
    if (const TDClusterImp* const cluster = AsCluster(td))
        cluster->UnflattenPlain(order, flat, data, 1);
    else
        MoveNumber(td, flat, data, order);
}
