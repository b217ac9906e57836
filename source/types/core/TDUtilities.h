// Small operations on descriptors and their data.
#pragma once
#include "types/core/TDR.h"

// The plain built-in descriptor of a type code; the null descriptor, reported, for codes without one.
const TDImpPtr& MakeDefault(int32_t typeCode);
// The cluster "error IO" of status, code and source.
const TDR& GetErrorIOCTD();

// Between booleans packed 16 to a word, the first in the highest bit, each row in words of its own, and
// booleans of one byte. typeCode says what becomes of them: kTCBooleanU16 packs, kTCBoolean unpacks.
[[nodiscard]] MgErr ConvertBoolArrayElts(uint16_t* words, uint8_t* bytes, int32_t count, int32_t rowLength, int32_t typeCode);
// Exchange the booleans of a descriptor for the other kind; 1 when there were any. A descriptor of the
// first must be writable.
int32_t MutateBooleanTDImpPtr(TDImpPtr* td, int32_t toU16);
int32_t MutateBooleanTDR(TDR& td, int32_t toU16);

// Whether data are one block of fixed-size numbers without gaps, which can be moved and swapped as such.
bool IsFlatNumericTD(const TDImp* td);
int32_t FlatClusterDataSize(const TDImp* cluster);  // 0: not flat
bool IsFlatArrayTD(const TDR& array, const void* dimensions);

// Hashes of text up to its first zero byte; 0 for null.
uint32_t RotateLeft32(uint32_t value, uint32_t count);
uint32_t TDHashCStr(const char* text);
uint32_t TDHashPStr(ConstPStr text);
uint32_t TDHashStdString(const std::string& text);
