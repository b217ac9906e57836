// Copies of the commonest data, which compiled code and primitives call directly. A missing destination is kArgErr.
#pragma once
#include "core/Types.h"
#include "files/paths/PathRef.h"
#include "types/core/descriptors/TDR.h"
#include "types/kinds/containers/DeclaredSize.h"

// A string that lies in another one.
struct SString {
    const uint8_t* text;
    int32_t length;
    int32_t stride;  // from one character to the next; only 1 can be copied
};
static_assert(sizeof(SString) == 12);

// A null source is an empty string; so may be a null destination.
[[nodiscard]] MgErr CopyLStr(OrNull<LStrHandle> source, LStrHandle* destination);
[[nodiscard]] MgErr CopySString(const SString* source, LStrHandle* destination);  // the source may lie in the destination
// Into strings whose type bounds or fixes their size (DeclaredSize.h), and which always have room for all of it. What
// does not fit is cut. A destination of another size is kArgErr in the first, kMemErr in the second.
[[nodiscard]] MgErr CopyBndFixString(OrNull<LStrHandle> source, LStrHandle* filledDestination, DeclaredSize boundedOrFixedSize);  // the destination has all that room
[[nodiscard]] MgErr CopySBndFixString(OrNull<const SString*> source, LStrHandle* filledDestination, DeclaredSize boundedOrFixedSize);  // the destination has all that room
[[nodiscard]] MgErr StoreDeclaredString(const SString& source, LStrHandle* destination, DeclaredSize declaredSize);  // of any size; for a bounded or fixed one the destination has all that room
[[nodiscard]] MgErr CopyPath(OrNull<ConstPath> source, Path* destinationInOut);  // a null source is the empty path
// Between numbers of any two types; nothing for what is no number.
void ConvertNumericData(const TDR& sourceTD, const void* source, const TDR& destinationTD, void* destination, ConvertFlags flags);
