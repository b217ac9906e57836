// Functions for types and variants that compiled and external code call.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/DSTM.h"

class JqVariant;

extern "C" {

void MakeTDRFromDSTM(const DSTM* map, int32_t index, TDR* out);  // gets the type of an entry
void ClearTDR(OrNull<TDR*> td);
OUTSIDE_API int32_t DataSizeTDR(const TDR& td);                              // the size of one datum
// `anyInteger` accepts any integer type for the cluster's code.
OUTSIDE_API int32_t IsErrorClusterTDR(const TDR& td, Bool32 anyInteger);
OUTSIDE_API MgErr ResetTypeInJqVariant(JqVariant* variant);  // returns kArgErr if `variant` is null
// Returns the differences that matter when copying. A cluster with one field counts as that field.
OUTSIDE_API uint32_t CompareTDRForCopy(const TDR& a, const TDR& b);

}  // extern "C"
