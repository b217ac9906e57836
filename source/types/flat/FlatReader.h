// Makes the shared type descriptors of flat ones (FlatWalk.h).
#pragma once
#include "platform/OutsideApi.h"
#include "types/flat/FlatWalk.h"
#include "types/core/descriptors/TDR.h"

namespace TDIterReadWrite {
// version is the one that wrote the record, which stays as it is. Null for a null, damaged or unknown record: nothing
// that it says is left out. The context may be null; the types of managed code need one.
TDR UnflattenTD(const FlatTD& flat, OrNull<const JQContext*> context, uint32_t version);
// Of external code in this process. Without a context, the record itself may say which one a class belongs to.
TDR UnflattenTD(OrNull<const int16_t*> flat, OrNull<const JQContext*> context, uint32_t version);
}  // namespace TDIterReadWrite

// The new descriptor of a record of version 0x08002126 or later; writable, and null like the above.
OUTSIDE_API TDImpPtr ConstructEltTD(const FlatTD& element, OrNull<const JQContext*> context, uint32_t version);
