// Builds shared type descriptors from flat ones (FlatWalk.h).
#pragma once
#include "platform/OutsideApi.h"
#include "types/flat/FlatWalk.h"
#include "types/core/descriptors/TDR.h"

namespace TDIterReadWrite {
// `version` is the engine version that wrote the record. The record is not changed. Returns null if the record is
// null, damaged or of an unknown kind; no part of a record is ever left out. The context may be null, except for
// types of managed code.
TDR UnflattenTD(const FlatTD& flat, OrNull<const JQContext*> context, uint32_t version);
// For records from external code in this process. If `context` is null, the record itself may give the context of a
// class.
TDR UnflattenTD(OrNull<const int16_t*> flat, OrNull<const JQContext*> context, uint32_t version);
}  // namespace TDIterReadWrite

// Builds a new, writable descriptor from a record of version 0x08002126 or later. Returns null if the record is null,
// damaged or of an unknown kind.
CPP_API TDImpPtr ConstructEltTD(const FlatTD& element, OrNull<const JQContext*> context, uint32_t version);
