// What compiled and external code call with types and variants.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/DSTM.h"

class JqVariant;

extern "C" {

void MakeTDRFromDSTM(const DSTM* map, int32_t index, TDR* out);  // the type of that entry
void ClearTDR(OrNull<TDR*> td);
OUTSIDE_API int32_t DataSizeTDR(const TDR& td);                              // of one datum
OUTSIDE_API int32_t IsErrorClusterTDR(const TDR& td, Bool32 anyInteger);  // anyInteger: as its code
OUTSIDE_API MgErr ResetTypeInJqVariant(JqVariant* variant);  // kArgErr: null
// The differences that matter to a copy: a cluster of one field counts as that field.
OUTSIDE_API uint32_t CompareTDRForCopy(const TDR& a, const TDR& b);

}  // extern "C"
