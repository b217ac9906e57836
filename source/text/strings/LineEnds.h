// Converts line ends in text handles. On this target lines end with a line feed, so both directions
// do the same.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

// Replaces each CR, LF, CR LF and LF CR by one LF. Returns the new length.
uint32_t ConvertLineEnds(uint8_t* text, uint32_t length);

// Convert the handle's bytes from this offset to the end. The handle must be a UHandle. For a long
// string, the caller has to correct its count afterwards. If `wide` is set, the characters have 16
// bits. A null handle is reported; nothing is converted then.
CPP_API [[nodiscard]] MgErr StrHConvertToNative(void* handle, int32_t offset, Bool32 wide);
CPP_API [[nodiscard]] MgErr StrHConvertFromNative(void* handle, int32_t offset, Bool32 wide);
