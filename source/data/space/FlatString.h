// Converts values to flattened data in handles and strings, and back. The length word of a string always has the
// machine's byte order; the byte order that the caller requests applies to the data after it.
//
// The sizes at the start of an array or string can be left out at the top level: its length then follows from the
// length of the whole text. Inside the data the sizes are always present.
#pragma once
#include "text/streams/Endianizer.h"
#include "types/core/DSTM.h"

constexpr uint32_t kFlatDataVersion = 0x10008000;     // the version that this engine writes
constexpr uint32_t kOldFlatDataVersion = 0x4008000;   // booleans have 16 bits
constexpr int32_t kUseOldFlatData = 0x400000;         // one of the option flags of compiled code

// Flattens datum, without its first dropSize bytes: 0, or BytesOfLeadingSizes of the type. Does nothing if string is
// null. After kMemErr or another error the string must not be used.
[[nodiscard]] MgErr FlattenInLStrCore(OrNull<LStrHandle*> string, const TDR& type, OrNull<const void*> datum, uint32_t version, uint32_t dropSize,
                                      const Endianizer* order);
// Flattens datum without a length word. Returns the given handle, a new one if it was null, or null if memory is
// exhausted.
UHandle FlattenInHandle(OrNull<UHandle> handle, const TDR& type, OrNull<const void*> datum, uint32_t version, const Endianizer* order);

// Reads datum from the string. remaining, unless null, receives the text after the datum: as a new LStrHandle, or
// with asView as an SString that refers to the source text. Returns kFlattenedDataErr if there are too few bytes.
// After an error the datum is empty and remaining is unchanged.
[[nodiscard]] MgErr UnFlattenFromLStr(OrNull<LStrHandle> string, const TDR& type, OrNull<void*> datum, OrNull<const JQContext*> context,
                                      uint32_t version, Bool32 sizesIncluded, const Endianizer* order, OrNull<void*> remaining = nullptr,
                                      Bool32 asView = false);
[[nodiscard]] MgErr UnFlattenFromLStrCore(OrNull<LStrHandle> string, const TDR& type, OrNull<void*> datum, OrNull<const JQContext*> context,
                                          uint32_t version, Bool32 sizesIncluded, const Endianizer* order, OrNull<void*> remaining,
                                          Bool32 asView, bool setReaderOption);
