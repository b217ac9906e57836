// Reads and writes stored descriptors: lists of types in a handle or a resource. A null Endianizer means big-endian.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include "text/streams/Endianizer.h"
#include "types/core/descriptors/TDR.h"
#include <vector>

struct JQDataOptions;
class TMTypeList;

// `extras` has an additional value for each type. The data don't say whether they contain such values or whether the
// list is a single descriptor (`single`), so reading needs the same arguments as writing.

// The new handle belongs to the caller.
[[nodiscard]] MgErr FlattenListOfTypes(JQDataOptions* options, OrNull<const TMTypeList*> list, OrNull<const int32_t*> extras, UHandle* newHandle,
                                       bool single, OrNull<const Endianizer*> endianizer);
[[nodiscard]] MgErr FlattenSingleTD(JQDataOptions* options, const TDR& tdOrNone, UHandle* newHandle, OrNull<const Endianizer*> endianizer);
CPP_API [[nodiscard]] MgErr FlattenTypeListToResource(JQDataOptions* options, int32_t resId, int32_t resFile, QuadChar resType,
                                                          OrNull<const TMTypeList*> list, OrNull<const int32_t*> extras, bool single);
CPP_API [[nodiscard]] MgErr FlattenSingleTDToResource(JQDataOptions* options, int32_t resId, int32_t resFile, QuadChar resType, const TDR& tdOrNone);

// Appends the stored types to the list. If `extras` isn't null, *extras becomes a new block with one value for each
// type. The block belongs to the caller.
[[nodiscard]] MgErr UnFlattenTypeListHandle(const JQDataOptions& options, UHandle handle, TMTypeList* list, OrNull<int32_t**> extras,
                                            bool single, OrNull<const Endianizer*> endianizer);
[[nodiscard]] MgErr UnFlattenTypeList(const JQDataOptions& options, OrNull<const void*> data, uint32_t size, TMTypeList* list,
                                      OrNull<int32_t**> extras, bool single, OrNull<const Endianizer*> endianizer);
// Reads the stored types into a vector, for callers that don't need a TMTypeList.
struct SavedType {
    TDImpPtr td;
    int32_t extra;  // 0 if there are no extra values
};
struct SavedForm {
    bool withExtras = false, single = false;
};
[[nodiscard]] MgErr ReadSavedTypes(const JQDataOptions& options, OrNull<const void*> data, uint32_t size, std::vector<SavedType>* entries,
                                   SavedForm form, OrNull<const Endianizer*> endianizer = nullptr);
// Reads a list with a single descriptor. An empty list gives the null descriptor; more than one descriptor is an
// error.
[[nodiscard]] MgErr UnFlattenOneType(const JQDataOptions& options, UHandle handle, TDR* td, OrNull<const Endianizer*> endianizer);
CPP_API [[nodiscard]] MgErr UnFlattenOneTypeFromResource(const JQDataOptions& options, int32_t resId, int32_t resFile, QuadChar resType, TDR* td);
