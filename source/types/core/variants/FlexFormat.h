// Numbers that both the writer and the reader of the flex format (FlexData.h) use.
#pragma once
#include "core/JQExcept.h"
#include "core/ResultCodes.h"
#include "types/core/TDHooks.h"
#include "types/kinds/containers/StridedData.h"

enum FlexTag : uint16_t {
    kFlexVoid = 0x0001,
    kFlexI8 = 0x0100, kFlexU8 = 0x0101, kFlexBoolean = 0x0102,
    kFlexI16 = 0x0200, kFlexU16 = 0x0201, kFlexBooleanU16 = 0x0202,
    kFlexI32 = 0x0300, kFlexU32 = 0x0301, kFlexSGL = 0x0302, kFlexNothing = 0x0305,
    kFlexI64 = 0x0400, kFlexU64 = 0x0401, kFlexDBL = 0x0402, kFlexCSG = 0x0403,
    kFlexEXT = 0x0500, kFlexCDB = 0x0501, kFlexBytes16 = 0x0502, kFlexTime = 0x0504,
    kFlexCXT = 0x0600,
    kFlexArray = 0x0800, kFlexCluster = 0x0801, kFlexFixedPoint = 0x0802,
    kFlexString = 0x0900, kFlexOtherString = 0x0901, kFlexVariant = 0x0902, kFlexPicture = 0x0904, kFlexPath = 0x0905, kFlexImage = 0x0906,
    kFlexWideString = 0x0A00,
    kFlexExtension = 0x4000,  // a bit that marks an addition in front of a type; its length follows
    kFlexAttribute = 0x4002, kFlexAttributeName = 0x4003,
};

constexpr int32_t kFlexMaxDims = 31;
constexpr char kFlexMeasureDataMark[] = "_FQ_MDT";  // the attribute with the flavor of measurement data

// The format of scalars in the stream: the number of little-endian words and their size in bytes. Extended floats
// don't consist of such words.
struct FlexScalar {
    FlexTag tag;
    uint8_t typeCode;
    uint8_t wordSize;
    uint8_t words;
};
inline constexpr FlexScalar kFlexScalars[] = {
    {kFlexI8, kTCInt8, 1, 1},    {kFlexU8, kTCUInt8, 1, 1},    {kFlexI16, kTCInt16, 2, 1},    {kFlexU16, kTCUInt16, 2, 1},
    {kFlexI32, kTCInt32, 4, 1},  {kFlexU32, kTCUInt32, 4, 1},  {kFlexI64, kTCInt64, 8, 1},    {kFlexU64, kTCUInt64, 8, 1},
    {kFlexSGL, kTCFloat32, 4, 1}, {kFlexDBL, kTCFloat64, 8, 1}, {kFlexCSG, kTCComplex64, 4, 2}, {kFlexCDB, kTCComplex128, 8, 2},
};

constexpr int32_t FlexFixedPointBytes(int32_t wordLength) { return wordLength <= 8 ? 1 : wordLength <= 16 ? 2 : wordLength <= 32 ? 4 : 8; }

// Calls visitElement for each element in the order of the stream, where the first index varies fastest. Stops, and
// returns false, when a call returns false. `dimensionOrElement` is the dimension to walk through; if it is negative,
// `at` is the element itself.
template <class Visit> bool ForEachFlexElement(const StridedData& array, Visit visitElement, int32_t dimensionOrElement, uint8_t* at)
{
    if (dimensionOrElement < 0)
        return visitElement(at);
    for (int32_t i = 0; i < array.dims[dimensionOrElement].size; i++, at += array.dims[dimensionOrElement].stride)
        if (!ForEachFlexElement(array, visitElement, dimensionOrElement - 1, at))
            return false;
    return true;
}
template <class Visit> bool ForEachFlexElement(const StridedData& array, Visit visitElement)  // bool visitElement(uint8_t* element)
{
    // An empty array may have a billion empty rows.
    return !array.CountFrom(0) || ForEachFlexElement(array, visitElement, array.numDims - 1, array.data);
}

// Returns the type of measurement data as it follows the attribute kFlexMeasureDataMark.
std::string FlexTypeOfMeasureData(const TDR& measureDataTD);

// The interfaces of the data exchange use result codes instead of MgErr.
inline int32_t FlexResultOf(MgErr err) { return MgErrToHResult(err); }
inline MgErr FlexErrorOf(int32_t result) { return HResultToMgErr(result); }

// Throws an error. Used if the format can't represent a value, or if the value is damaged.
[[noreturn]] inline void RefuseFlex(MgErr err = kFailureErr) { throw JQExcept(err, nullptr, __FILE__, __LINE__); }
