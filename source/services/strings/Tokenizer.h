// Splits a text into tokens, one for each call, as compiled program code does in a loop.
//
// Delimiters separate tokens. Operators are tokens themselves. In operators, %d, %x, %o, %b, %f, %g and %s stand for numbers
// and identifiers, and %% for a percent sign. Empty strings in the lists are ignored. Without delimiters, white space
// separates tokens.
#pragma once
#include "text/strings/LString.h"

// What a program's node remembers about its lists, as handles of 32-bit numbers. Must be zero before the first call. Lists
// with other content need another cache.
struct TokenizeCache {
    int32_t** operatorOrder;  // indices of the operators; those with a percent sign come first
    int32_t** delimiterOrder;
    int32_t** firstWithByte;  // by first byte: 1 + the position in operatorOrder, then in delimiterOrder; 0 if none
    int32_t patternCount;
};

enum : int32_t { kPlainToken = -1, kNoToken = -2 };

// Reads the next token at *offsetInOut, which receives the offset for the next call, or -1 at the end. If the token is an
// operator, *tokenIndex receives its index, else kPlainToken or kNoToken. With emptyTokens, adjacent delimiters have an
// empty token between them.
MgErr TokenizeString(const uint8_t* text, int32_t length, OrNull<LStrArrayHandle*> delimiters, OrNull<LStrArrayHandle> operators,
                     int32_t* offsetInOut, Bool32 emptyTokens, OrNull<LStrHandle*> token, OrNull<int32_t*> tokenIndex,
                     OrNull<TokenizeCache*> cache);

// Returns whether the text at *cursor matches the operator, and if so moves *cursor past it. A number may start with a sign
// only where that sign is allowed.
int32_t MatchOperator(const uint8_t** cursor, const uint8_t* end, const uint8_t* operatorText, int32_t length, bool plusAllowed,
                      bool minusAllowed);
