// Types made from other types.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/descriptors/QualifiedName.h"
#include "types/core/descriptors/TDR.h"

// The same type without typedefs; with removeNames also without labels. With voidObjectRefnums, strict refnums of the
// application's objects forget what they refer to. True when there was a typedef. Throws std::bad_alloc.
bool RemoveTypeDefs(const TDR& td, TDR* result, bool removeNames = false, bool voidObjectRefnums = false);
bool RemoveTypeDefsInPlace(TDW& td, bool removeNames = false, bool voidObjectRefnums = false);

// So that types are equal whose differences no caller notices: without flags of typedefs, space around labels, and what
// functions say about their own working. Throws std::bad_alloc.
void NormalizeTDW(TDW& td);

// The same type, with strings and arrays of any size where it bounds or fixes them. True when it does; result may be null.
// Throws std::bad_alloc.
OUTSIDE_API bool MakeTDUnbounded(const TDR& td, OrNull<TDR*> result);

// The same type, whose fixed-point numbers may have every value that their format holds. Throws std::bad_alloc.
TDR RemoveFXPRangeAndDelta(const TDR& tdOrNone);

// Every typedef of that name, inside other typedefs, too, gets the new one. kMemErr: perhaps not all of them.
[[nodiscard]] MgErr RenameTypedefInType(TDW& td, const QualifiedName& oldName, const QualifiedName& newName);
