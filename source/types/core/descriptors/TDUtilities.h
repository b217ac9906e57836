// Small operations on descriptors and their data.
#pragma once
#include "types/core/descriptors/TDR.h"
#include <algorithm>

// The type of the cluster "error IO", which consists of status, code and source.
const TDR& GetErrorIOCTD();

// Converts between packed and one-byte booleans. `typeCode` is the kind that results: kTCBooleanU16 packs, kTCBoolean
// unpacks. Packed booleans take one bit each, 16 to a word; the first one is in the highest bit, and each row starts
// a new word.
[[nodiscard]] MgErr ConvertBoolArrayElts(uint16_t* words, uint8_t* bytes, int32_t count, int32_t rowLength, BooleanTypeCode typeCode);
// Replace all booleans in a writable descriptor by the other kind of boolean. Return 1 if there were any.
int32_t MutateBooleanTDImpPtr(TDImpPtr* tdOrNoneInOut, bool toU16);
int32_t MutateBooleanTDR(TDW& td, bool toU16);

// Returns whether a datum is one block of fixed-size numbers without gaps, so that its flattened form is the block
// itself.
bool IsFlatNumericTD(const TDImp* td);
int32_t FlatClusterDataSize(const TDImp* cluster);  // returns the size of the block, or 0 if it is not flat

// Returns the size of `count` flattened data. A size that doesn't fit in 32 bits becomes UINT32_MAX, which no buffer
// accepts.
constexpr uint32_t FlatRunSize(int32_t count, uint32_t size) { return uint32_t(std::min<uint64_t>(uint64_t(count) * size, UINT32_MAX)); }

// One dimension of a sub-array, as the sub-array's record stores it in memory.
struct StridedDimension {
    int32_t size;
    int32_t stride;  // in bytes
};
// Adds up the flattened sizes of all elements. `dimension` starts with the outermost one.
int32_t FlatDataSizeOfStridedBlock(JQDataWriter* writer, const TDImp* element, const void* data, int32_t dimensionsLeft,
                                   const StridedDimension* dimension);

// Compares two data of a real floating-point type. NaN comes after all other values.
int32_t CompareFloatData(const void* a, const void* b, FloatTypeCode typeCode);

// Hashes. Those of text end at the first zero byte and are 0 for null.
uint32_t RotateLeft32(uint32_t value, uint32_t count);
uint32_t TDHashCStr(OrNull<const char*> text);
uint32_t TDHashPStr(OrNull<ConstPStr> text);
uint32_t TDHashStdString(const std::string& text);
