// Descriptors as they are stored: a list in a handle or a resource. Endianizers may be null: big-endian.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include "text/streams/Endianizer.h"
#include "types/core/descriptors/TDR.h"
#include <vector>

struct JQDataOptions;
class TMTypeList;

// Extra values, one for each entry, are not marked in the data: who reads them has to ask for them. single
// says that the list is one descriptor, whose reader knows that.

// The new handle is the caller's.
[[nodiscard]] MgErr FlattenListOfTypes(JQDataOptions* options, OrNull<const TMTypeList*> list, OrNull<const int32_t*> extras, UHandle* newHandle,
                                       bool single, OrNull<const Endianizer*> endianizer);  // extras: one a type; single: a list of one
[[nodiscard]] MgErr FlattenSingleTD(JQDataOptions* options, const TDR& tdOrNone, UHandle* newHandle, OrNull<const Endianizer*> endianizer);
OUTSIDE_API [[nodiscard]] MgErr FlattenTypeListToResource(JQDataOptions* options, int32_t resId, int32_t resFile, QuadChar resType,
                                                          OrNull<const TMTypeList*> list, OrNull<const int32_t*> extras, bool single);  // extras: one a type; single: a list of one
OUTSIDE_API [[nodiscard]] MgErr FlattenSingleTDToResource(JQDataOptions* options, int32_t resId, int32_t resFile, QuadChar resType, const TDR& tdOrNone);

// Appends to the list. *extras, unless null, becomes a new block of the caller, with one value for each entry.
[[nodiscard]] MgErr UnFlattenTypeListHandle(const JQDataOptions& options, UHandle handle, TMTypeList* list, OrNull<int32_t**> extras,
                                            bool single, OrNull<const Endianizer*> endianizer);  // extras: a new block, the caller's
[[nodiscard]] MgErr UnFlattenTypeList(const JQDataOptions& options, OrNull<const void*> data, uint32_t size, TMTypeList* list,
                                      OrNull<int32_t**> extras, bool single, OrNull<const Endianizer*> endianizer);  // extras: a new block, the caller's
// The entries themselves, for whoever needs no list.
struct SavedType {
    TDImpPtr td;
    int32_t extra;  // 0 without extra values
};
struct SavedForm {
    bool withExtras = false, single = false;
};
[[nodiscard]] MgErr ReadSavedTypes(const JQDataOptions& options, OrNull<const void*> data, uint32_t size, std::vector<SavedType>* entries,
                                   SavedForm form, OrNull<const Endianizer*> endianizer = nullptr);
// An empty list is the null descriptor; more than one are an error.
[[nodiscard]] MgErr UnFlattenOneType(const JQDataOptions& options, UHandle handle, TDR* td, OrNull<const Endianizer*> endianizer);
OUTSIDE_API [[nodiscard]] MgErr UnFlattenOneTypeFromResource(const JQDataOptions& options, int32_t resId, int32_t resFile, QuadChar resType, TDR* td);
