/*
 * Thin wrappers that give compiled and external code plain functions for operations on types and
 * variants.
 */
#include "types/core/TypeRoutines.h"
#include "core/JQExcept.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/numbers/TDVoid.h"

void MakeTDRFromDSTM(const DSTM* map, int32_t index, TDR* out) { *out = map->GetTME(index).GetTD(); }

void ClearTDR(OrNull<TDR*> td)
{
    // Assigning an empty TDR gives up the reference that *td held.
    if (td)
        *td = TDR();
}

int32_t DataSizeTDR(const TDR& td) { return td.DataSize(); }
int32_t IsErrorClusterTDR(const TDR& td, Bool32 anyInteger) { return td.IsErrorCluster(anyInteger); }

MgErr ResetTypeInJqVariant(JqVariant* variant)
{
    // The variant ends up with the void type and no data.
    return variant ? CodeOf([&] { return variant->SetContents(nullptr, GetVoidTD()); }) : kArgErr;
}

uint32_t CompareTDRForCopy(const TDR& a, const TDR& b) { return a.CmpTDThroughSingleClusters(b); }
