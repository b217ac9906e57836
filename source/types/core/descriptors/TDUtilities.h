// Small operations on descriptors and their data.
#pragma once
#include "types/core/descriptors/TDR.h"
#include <algorithm>

// The cluster "error IO" of status, code and source.
const TDR& GetErrorIOCTD();

// Between booleans packed 16 to a word, the first in the highest bit and each row in words of its own, and
// booleans of one byte. typeCode says what becomes of them: kTCBooleanU16 packs, kTCBoolean unpacks.
[[nodiscard]] MgErr ConvertBoolArrayElts(uint16_t* words, uint8_t* bytes, int32_t count, int32_t rowLength, BooleanTypeCode typeCode);  // typeCode: what they become
// Exchange the booleans of a writable descriptor for the other kind; 1 when there were any.
int32_t MutateBooleanTDImpPtr(TDImpPtr* tdOrNoneInOut, bool toU16);
int32_t MutateBooleanTDR(TDW& td, bool toU16);

// Whether a datum is one block of fixed-size numbers without gaps, which flattens to itself.
bool IsFlatNumericTD(const TDImp* td);
int32_t FlatClusterDataSize(const TDImp* cluster);  // the block's size; 0: not flat

// Of so many flattened data. What no buffer can hold is an error there.
constexpr uint32_t FlatRunSize(int32_t count, uint32_t size) { return uint32_t(std::min<uint64_t>(uint64_t(count) * size, UINT32_MAX)); }

// One dimension in the record of a sub-array, as it lies in memory.
struct StridedDimension {
    int32_t size;
    int32_t stride;  // in bytes
};
// The flat sizes of all elements, outermost dimension first.
int32_t FlatDataSizeOfStridedBlock(JQDataWriter* writer, const TDImp* element, const void* data, int32_t dimensionsLeft,
                                   const StridedDimension* dimension);

// Orders two data of a real floating-point type code. What is not a number comes after all others.
int32_t CompareFloatData(const void* a, const void* b, FloatTypeCode typeCode);

// Hashes of text up to its first zero byte; 0 for null.
uint32_t RotateLeft32(uint32_t value, uint32_t count);
uint32_t TDHashCStr(OrNull<const char*> text);
uint32_t TDHashPStr(OrNull<ConstPStr> text);
uint32_t TDHashStdString(const std::string& text);
