// Line ends in text handles. The target's own line end is the line feed, so both ways do the same.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

// Each CR, LF, CR LF and LF CR becomes one LF. The length afterwards.
uint32_t ConvertLineEnds(uint8_t* text, uint32_t length);

// From this byte offset to the end of the handle's bytes.
// The count of a long string is the caller's to set again. With wide set the characters have 16 bits.
// A null handle is reported and has nothing to convert.
OUTSIDE_API [[nodiscard]] MgErr StrHConvertToNative(void* handle, int32_t offset, Bool32 wide);  // handle: a UHandle
OUTSIDE_API [[nodiscard]] MgErr StrHConvertFromNative(void* handle, int32_t offset, Bool32 wide);  // handle: a UHandle
