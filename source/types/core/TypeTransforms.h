// Functions that derive one type from another.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/descriptors/QualifiedName.h"
#include "types/core/descriptors/TDR.h"

// Stores the type without typedefs in *result. `removeNames` also removes labels. `voidObjectRefnums` removes the
// referenced type from strict refnums of the application's objects. Returns true if there was a typedef. Throws
// std::bad_alloc.
bool RemoveTypeDefs(const TDR& td, TDR* result, bool removeNames = false, bool voidObjectRefnums = false);
bool RemoveTypeDefsInPlace(TDW& td, bool removeNames = false, bool voidObjectRefnums = false);

// Removes differences that callers don't notice, so that such types become equal: the flags of typedefs, spaces
// around labels, and what functions say about their implementation. Throws std::bad_alloc.
void NormalizeTDW(TDW& td);

// Stores the type with variable sizes for all strings and arrays that have a bounded or fixed size. Returns true if
// there were any. `result` may be null. Throws std::bad_alloc.
CPP_API bool MakeTDUnbounded(const TDR& td, OrNull<TDR*> result);

// Returns the type with all fixed-point numbers extended to the full range of their format. Throws std::bad_alloc.
TDR RemoveFXPRangeAndDelta(const TDR& tdOrNone);

// Renames every typedef with the old name, also inside other typedefs. Returns kMemErr if memory is short; some
// typedefs may then have been renamed.
[[nodiscard]] MgErr RenameTypedefInType(TDW& td, const QualifiedName& oldName, const QualifiedName& newName);
