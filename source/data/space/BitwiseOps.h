// Typed data in the form that programmable hardware uses: every value has exactly as many bits as its type needs, and
// the values follow each other without gaps. The first bit is the highest bit of the first word.
//
// A string takes one word for the number of words, followed by the words. A value with fewer bits than a word is at
// the low end of the word. Texts and arrays of variable size take no bits, and refnums only zeros. The functions
// return kArgErr for types that the hardware doesn't support, too few bits, too little room or a missing argument.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

class JqVariant;

extern "C" {

OUTSIDE_API MgErr BitwiseFlattenTDR(int32_t unused, JqVariant* const* filledValue, UHandle* bits);
// The variant supplies only the type. An existing handle keeps its size, which must be large enough.
OUTSIDE_API MgErr BitwiseFlattenRTTDR(int32_t unused, JqVariant* const* filledType, const void* datum, UHandle* bits);
OUTSIDE_API MgErr BitwiseUnflattenTDR(int32_t unused, const UHandle* bits, JqVariant* const* filledType, JqVariant** value);
OUTSIDE_API MgErr BitwiseUnflattenRTTDR(int32_t unused, const UHandle* bits, JqVariant* const* filledType, void* datum);

// Convert a fixed-point number of up to 32 bits to its integer, and back.
OUTSIDE_API void FXPFlattenToU32(const int64_t* value, uint32_t* word);
// wordLength is 1 to 32 bits. Also extends the sign in *wordInOut.
OUTSIDE_API void U32UnflattenToSignedFXP(uint32_t* wordInOut, int32_t wordLength, int64_t* value);
OUTSIDE_API void U32UnflattenToUnsignedFXP(const uint32_t* word, int64_t* value);

}
