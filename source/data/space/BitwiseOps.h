// Typed data as programmable hardware takes them: every value has just as many bits as its type needs, and the next one
// follows at once. The first bit is the highest one of the first word.
//
// A string holds the number of words, then the words. A value that needs less than one stands at its low end. Texts and
// arrays of any size have no bits, and refnums only zeros. kArgErr: data of a type that hardware doesn't know, too few bits
// or too little room, or something is missing.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

class JqVariant;

extern "C" {

OUTSIDE_API MgErr BitwiseFlattenTDR(int32_t unused, JqVariant* const* filledValue, UHandle* bits);
// The variant gives only the type. A handle that exists keeps its size, which has to do.
OUTSIDE_API MgErr BitwiseFlattenRTTDR(int32_t unused, JqVariant* const* filledType, const void* datum, UHandle* bits);  // a handle that is there needs the room
OUTSIDE_API MgErr BitwiseUnflattenTDR(int32_t unused, const UHandle* bits, JqVariant* const* filledType, JqVariant** value);
OUTSIDE_API MgErr BitwiseUnflattenRTTDR(int32_t unused, const UHandle* bits, JqVariant* const* filledType, void* datum);

// The integer of a fixed-point number of up to 32 bits.
OUTSIDE_API void FXPFlattenToU32(const int64_t* value, uint32_t* word);
OUTSIDE_API void U32UnflattenToSignedFXP(uint32_t* wordInOut, int32_t wordLength, int64_t* value);  // wordLength: 1 to 32 bits. The word is extended, too
OUTSIDE_API void U32UnflattenToUnsignedFXP(const uint32_t* word, int64_t* value);

}
