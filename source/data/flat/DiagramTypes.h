// Types in the form that program code contains: a flat descriptor (FlatWalk.h) of version 7 in an array of 16-bit
// integers, which may end with extra zeros. Older clients also use arrays of version 4.
#pragma once
#include "text/strings/LString.h"
#include "types/core/descriptors/TDR.h"

struct Int16Array {
    int32_t count;
    int16_t words[];
};

constexpr uint32_t kDiagramTypeVersion = 0x07008000;

// Reads a type. Returns kArgErr if there is no array or td is null, and kFlattenedDataErr unless the array holds
// exactly one valid record. After an error td is unchanged.
[[nodiscard]] MgErr GetTypeDescFromDiagram(Int16Array** diagram, TDR* td, OrNull<const JQContext*> context);
// Writes a type to an array of exactly the needed size, which is created if there is none. Views of strings and
// arrays are written as strings and arrays. Returns kArgErr if there is no type, or if the type has no flat form or
// one that is too long.
[[nodiscard]] MgErr GetTypeDescForDiagram(const TDR& td, Int16Array*** diagram, Bool32 removeTypedefs);

// The version of an array. Since version 4, strings have got a size, and booleans have one byte.
enum TDVintage : int32_t {
    kVintageAny = 0,  // the same in both versions
    kVintage4 = 1,
    kVintage7 = 2,
    kVintageUnclear = 3,  // the name of a string fits neither version
    kVintageDamaged = 4,
};
TDVintage ClassifyOldTD(OrNull<const void*> record, uint32_t size);

// Converts a type, and optionally a datum of that type, between version 4, which old clients use, and this version.
// Either output may be null. Returns kArgErr if there is data without a type, or if something is damaged; both
// outputs are then unchanged.
[[nodiscard]] MgErr ConvertOldFlatData(OrNull<Int16Array**> type, OrNull<Int16Array***> newType, OrNull<LStrHandle> data, OrNull<LStrHandle*> newData,
                                       OrNull<const JQContext*> context, bool toVersion4);  // type may be null only if there is no data
