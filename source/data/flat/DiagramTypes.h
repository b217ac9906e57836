// Types as program code holds them: a flat descriptor (FlatWalk.h) of version 7 in an array of 16-bit integers, which may
// have zeros after it. Older clients have arrays of version 4, too.
#pragma once
#include "text/strings/LString.h"
#include "types/core/descriptors/TDR.h"

struct Int16Array {
    int32_t count;
    int16_t words[];
};

constexpr uint32_t kDiagramTypeVersion = 0x07008000;

// kArgErr: no array, or nowhere to put the type; kFlattenedDataErr: the array holds anything but one sound record.
// After an error the type stays as it was.
[[nodiscard]] MgErr GetTypeDescFromDiagram(Int16Array** diagram, TDR* td, OrNull<const JQContext*> context);
// Into an array of exactly its size, which is made if there is none. Views of strings and arrays become strings and arrays.
// kArgErr: no type, or one that has no flat form or too long a one.
[[nodiscard]] MgErr GetTypeDescForDiagram(const TDR& td, Int16Array*** diagram, Bool32 removeTypedefs);

// Which version an array is of. Strings got a size, and booleans one byte.
enum TDVintage : int32_t {
    kVintageAny = 0,  // nothing in it tells
    kVintage4 = 1,
    kVintage7 = 2,
    kVintageUnclear = 3,  // the name of a string fits neither
    kVintageDamaged = 4,
};
TDVintage ClassifyOldTD(OrNull<const void*> record, uint32_t size);

// A type and, if wanted, a datum of it, between what clients of version 4 know and this version. Either output may be
// null. kArgErr: no type for the data, or something damaged; both outputs are as they were.
[[nodiscard]] MgErr ConvertOldFlatData(OrNull<Int16Array**> type, OrNull<Int16Array***> newType, OrNull<LStrHandle> data, OrNull<LStrHandle*> newData,
                                       OrNull<const JQContext*> context, bool toVersion4);  // type null: only without data
