// The low byte of a descriptor's type code. These numbers are stored in files and sent to peers, so they never
// change.
#pragma once
#include <cstdint>

enum TDTypeCode : int32_t;
using NumberTypeCode = TDTypeCode;   // kTCInt8 to kTCComplexExt
using FloatTypeCode = TDTypeCode;    // kTCFloat32, kTCFloat64 or kTCFloatExt
using BooleanTypeCode = TDTypeCode;  // kTCBoolean or kTCBooleanU16

enum TDTypeCode : int32_t {
    kTCVoid = 0x00,
    kTCInt8 = 0x01,
    kTCInt16 = 0x02,
    kTCInt32 = 0x03,
    kTCInt64 = 0x04,
    kTCUInt8 = 0x05,
    kTCUInt16 = 0x06,
    kTCUInt32 = 0x07,
    kTCUInt64 = 0x08,
    kTCFloat32 = 0x09,
    kTCFloat64 = 0x0A,
    kTCFloatExt = 0x0B,
    kTCComplex64 = 0x0C,
    kTCComplex128 = 0x0D,
    kTCComplexExt = 0x0E,
    kTCWithAttribute = 0x10,  // added to a numeric code that has an enum or units
    kTCEnumUInt8 = 0x15,
    kTCEnumUInt16 = 0x16,
    kTCEnumUInt32 = 0x17,
    kTCUnitFloat32 = 0x19,
    kTCUnitFloat64 = 0x1A,
    kTCUnitFloatExt = 0x1B,
    kTCUnitComplex64 = 0x1C,
    kTCUnitComplex128 = 0x1D,
    kTCUnitComplexExt = 0x1E,
    kTCBooleanU16 = 0x20,
    kTCBoolean = 0x21,
    kTCString = 0x30,
    kTCPath = 0x32,
    kTCPict = 0x33,
    kTCCStr = 0x34,
    kTCPStr = 0x35,
    kTCTag = 0x37,
    kTCSubString = 0x3F,
    kTCArray = 0x40,
    kTCArrayDataPtr = 0x41,
    kTCSubArray = 0x4F,
    kTCCluster = 0x50,
    kTCJqVariant = 0x53,
    kTCMeasureData = 0x54,
    kTCFixedPoint = 0x5F,
    kTCBlock = 0x60,
    kTCTypeBlock = 0x61,
    kTCVoidBlock = 0x62,
    kTCAlignedBlock = 0x63,
    kTCRepeatedBlock = 0x64,
    kTCAlignmentMarker = 0x65,
    kTCRefnum = 0x70,
    kTCPtr = 0x80,
    kTCPtrTo = 0x83,
    kTCExtData = 0x84,
    kTCArrayInterface = 0xA0,
    kTCInterfaceToData = 0xA1,
    kTCFunction = 0xF0,
    // Marks a typedef in front of a flattened descriptor. No descriptor has this code.
    kTCTypedef = 0xF1,
    kTCPolyKQ = 0xF2,
    kTCNone = 0xFF,     // the type code of a null reference
};

// Returns whether NumSize and NumClass know the code, with or without its attribute bit. Any number is allowed.
constexpr bool IsBasicNumericCode(int32_t typeCode) { return uint8_t(typeCode - 1) < kTCUnitComplexExt; }
// Removes the attribute bit from a numeric code. Other codes are returned unchanged.
constexpr TDTypeCode PlainTypeCode(TDTypeCode code) { return IsBasicNumericCode(code) ? TDTypeCode(code & ~kTCWithAttribute) : code; }
