// Comparison of whole descriptors. Flags say which differences count; elements are compared with the
// same flags. The result is a set of differences, 0 when there is none.
#pragma once
#include "types/core/descriptors/TDImp.h"

enum TDCompareFlags : int32_t {
    kCmpLabels = 0x1,
    kCmpInnerLabels = 0x2,           // labels below this level
    kCmpTypedefsAsTypes = 0x4,       // another typedef is another type
    kCmpAnyTypedef = 0x8,            // all typedefs are equal
    kCmpFlagWords = 0x40,            // also type codes and whether there is a label
    kCmpNoTypedefFlags = 0x8000,     // typedefs may differ in their own flag word
    kCmpNoTypedefs = 0x40000,        // as if there were none
    kCmpUnderlyingType = 0x100000,   // internal: the type behind a typedef
    kCmpGeneric = 0x8000000,
    kCmpEphemeral = 0x10000000,
    // The other bits belong to the kinds.
};
enum TDDifferences : uint32_t {
    kDiffTypedef = 0x1,
    kDiffType = 0x100,
    kDiffLabel = 0x8000,
    // The other bits belong to the kinds.
};

// The comparison of TDR::CmpTD for two descriptors; kinds compare their elements with it. None may be null.
uint32_t CmpTDImp(const TDImp* a, const TDImp* b, int32_t flags);
// Takes a cluster of one field for that field.
uint32_t CmpTDThroughSingleClusters(const TDImp* a, const TDImp* b);
// A total order, equal only for equal content; negative: a comes first.
int32_t CompareTDImpForSorting(const TDImp* a, const TDImp* b);
bool ConversionIsLossless(const TDImp* a, const TDImp* b);
