// Copies the most common data. Compiled code and primitives call these functions directly. They return kArgErr if
// there is no destination.
#pragma once
#include "core/Types.h"
#include "files/paths/PathRef.h"
#include "types/core/descriptors/TDR.h"
#include "types/kinds/containers/DeclaredSize.h"

// A string that is part of another one.
struct SString {
    const uint8_t* text;
    int32_t length;
    int32_t stride;  // distance between characters; only a stride of 1 can be copied
};
static_assert(sizeof(SString) == 12);

// A null `source` is an empty string. *destination may be null, too.
[[nodiscard]] MgErr CopyLStr(OrNull<LStrHandle> source, LStrHandle* destination);
// `source` may be a part of the destination.
[[nodiscard]] MgErr CopySString(const SString* source, LStrHandle* destination);
// Copy into strings whose type has a bounded or fixed size (DeclaredSize.h). The destination must already have room
// for the whole declared size; text that doesn't fit is cut off. If the destination has another size,
// CopyBndFixString returns kArgErr and CopySBndFixString returns kMemErr.
[[nodiscard]] MgErr CopyBndFixString(OrNull<LStrHandle> source, LStrHandle* filledDestination, DeclaredSize boundedOrFixedSize);
[[nodiscard]] MgErr CopySBndFixString(OrNull<const SString*> source, LStrHandle* filledDestination, DeclaredSize boundedOrFixedSize);
// Copies into a string with any declared size. If the size is bounded or fixed, the destination must already have
// room for it.
[[nodiscard]] MgErr StoreDeclaredString(const SString& source, LStrHandle* destination, DeclaredSize declaredSize);
// A null `source` is the empty path.
[[nodiscard]] MgErr CopyPath(OrNull<ConstPath> source, Path* destinationInOut);
// Converts between any two numeric types. Does nothing if either type is not numeric.
void ConvertNumericData(const TDR& sourceTD, const void* source, const TDR& destinationTD, void* destination, ConvertFlags flags);
