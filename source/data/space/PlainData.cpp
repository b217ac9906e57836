/*
 * Moves numbers and records of numbers directly between memory and flattened bytes. SizeIn decides
 * for both directions whether that is possible, and its 0 sends the caller to a stream. Clusters
 * do their own conversion, while single numbers go through MoveNumber.
 */
#include "data/space/PlainData.h"
#include "core/memory/MemoryManager.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/kinds/containers/TDCluster.h"

static const TDClusterImp* AsCluster(const TDImp& type) { return type.IsClust() ? static_cast<const TDClusterImp*>(&type) : nullptr; }

static uint32_t SizeIn(const TDImp& type, OrNull<const TDClusterImp*> cluster, uint32_t version, const Endianizer* order)
{
    // Booleans have 16 bits in these versions, so a direct copy of the bytes in memory would not
    // fit the flattened form.
    if (version <= kLastBooleanU16Version)
        return 0;
    return cluster ? cluster->PlainSizeIn(order) : type.PlainSize();
}

uint32_t PlainFlatSize(const TDR& typeOrNone, uint32_t version, const Endianizer* order)
{
    return typeOrNone ? SizeIn(*typeOrNone.GetTDImpPtr(), AsCluster(*typeOrNone.GetTDImpPtr()), version, order) : 0;
}

// Works in both directions: to and from the flattened form.
static void MoveNumber(const TDImp& type, const uint8_t* from, uint8_t* to, const Endianizer* order)
{
    const int32_t size = type.PlainSize(), wordSize = WordSizeOf(type);
    // The byte order applies to each word, not to the whole value: 16 bytes with 8-byte words are
    // turned as two words.
    if (order->IsSwapping())
        TurnWords(wordSize, size / wordSize, from, 0, to, 0, 1);
    else
        MoveBlock(from, to, size);
}

void FlattenPlain(const TDR& plainType, const void* datum, uint8_t* flat, const Endianizer* order)
{
    const TDImp& td = *plainType.GetTDImpPtr();
    const auto* const data = static_cast<const uint8_t*>(datum);
    if (const TDClusterImp* const cluster = AsCluster(td))
        cluster->FlattenPlain(order, data, flat, 1);
    else
        MoveNumber(td, data, flat, order);
}

uint32_t UnflattenPlain(const TDR& typeOrNone, const uint8_t* flat, uint32_t length, void* datum, uint32_t version, const Endianizer* order)
{
    if (!typeOrNone)
        return 0;
    const TDImp& td = *typeOrNone.GetTDImpPtr();
    const TDClusterImp* const cluster = AsCluster(td);
    const uint32_t size = SizeIn(td, cluster, version, order);
    // Both cases return before anything is written, so the caller can still read the same bytes in
    // another way.
    if (!size || size > length)
        return 0;
    auto* const data = static_cast<uint8_t*>(datum);
    if (cluster)
        cluster->UnflattenPlain(order, flat, data, 1);
    else
        MoveNumber(td, flat, data, order);
    return size;
}
