// Values flattened into handles and strings, and back. The length word of a string is always the machine's own number;
// the byte order asked for is that of the data behind it.
//
// The sizes that an array or string starts with can be left out at the top level: its length then follows from that of
// the whole text. Inside the data they always stand.
#pragma once
#include "text/streams/Endianizer.h"
#include "types/core/DSTM.h"

constexpr uint32_t kFlatDataVersion = 0x10008000;     // what this engine writes
constexpr uint32_t kOldFlatDataVersion = 0x4008000;   // booleans take 16 bits
constexpr int32_t kUseOldFlatData = 0x400000;         // in the option flags of compiled code

// Leaves out the first bytes. Nothing for null; kMemErr and other errors leave a string that cannot be used.
[[nodiscard]] MgErr FlattenInLStrCore(OrNull<LStrHandle*> string, const TDR& type, OrNull<const void*> datum, uint32_t version, uint32_t dropSize,
                                      const Endianizer* order);  // dropSize: 0, or BytesOfLeadingSizes of the type
// The data alone, without a length word. The handle given, a new one for null, or null without memory.
UHandle FlattenInHandle(OrNull<UHandle> handle, const TDR& type, OrNull<const void*> datum, uint32_t version, const Endianizer* order);

// Remaining takes what the text has behind the datum: as an LStrHandle, or with asView as an SString that lies in the
// source. Null: nobody wants it. kFlattenedDataErr: too few bytes. After an error the datum is empty and remaining
// stays as it was.
// remaining: what a text has behind a datum: an LStrHandle, or for a view an SString that lies in the text.
[[nodiscard]] MgErr UnFlattenFromLStr(OrNull<LStrHandle> string, const TDR& type, OrNull<void*> datum, OrNull<const JQContext*> context,
                                      uint32_t version, Bool32 sizesIncluded, const Endianizer* order, OrNull<void*> remaining = nullptr,
                                      Bool32 asView = false);
[[nodiscard]] MgErr UnFlattenFromLStrCore(OrNull<LStrHandle> string, const TDR& type, OrNull<void*> datum, OrNull<const JQContext*> context,
                                          uint32_t version, Bool32 sizesIncluded, const Endianizer* order, OrNull<void*> remaining,
                                          Bool32 asView, bool setReaderOption);
