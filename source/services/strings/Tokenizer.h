// Cuts a text into tokens, one with each call, as compiled program code does in a loop.
//
// Delimiters stand between tokens. Operators are tokens of their own; %d, %x, %o, %b, %f, %g and %s in them stand for
// numbers and identifiers, and %% for a percent sign. Empty strings in the lists don't count. Without delimiters white
// space separates.
#pragma once
#include "text/strings/LString.h"

// What a node of a program remembers of its lists, as handles of 32-bit numbers. It begins with zeros; whoever has other
// lists needs another one.
struct TokenizeCache {
    int32_t** operatorOrder;  // indices; first those with a percent sign
    int32_t** delimiterOrder;
    int32_t** firstWithByte;  // for each first byte the place + 1 in the one order, then in the other; 0: none
    int32_t patternCount;
};

enum : int32_t { kPlainToken = -1, kNoToken = -2 };

// Reads on at *offsetInOut, which becomes the place for the next call, or -1 at the end. *tokenIndex becomes the index of the operator
// that the token is, kPlainToken or kNoToken. With emptyTokens there is a token between any two delimiters.
MgErr TokenizeString(const uint8_t* text, int32_t length, OrNull<LStrArrayHandle*> delimiters, OrNull<LStrArrayHandle> operators,
                     int32_t* offsetInOut, Bool32 emptyTokens, OrNull<LStrHandle*> token, OrNull<int32_t*> tokenIndex,
                     OrNull<TokenizeCache*> cache);

// Whether the operator stands at *cursor, which then moves behind it. Numbers may only begin with the signs allowed.
int32_t MatchOperator(const uint8_t** cursor, const uint8_t* end, const uint8_t* operatorText, int32_t length, bool plusAllowed,
                      bool minusAllowed);
