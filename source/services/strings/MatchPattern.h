// The simple regular expressions of compiled program code. A pattern is compiled once, into a handle that the program keeps.
//
//   .       any byte                          x* x+ x?  as many of an item as there are; one at most
//   [a-z]   one of a set; [^a-z] and [~a-z]   ^ $       at the ends of the pattern: the match starts at the offset, ends
//           none of it, [^ also no control              with the text
//           character                         \         escapes as in format strings
#pragma once
#include "services/strings/StringPieces.h"
#include "types/kinds/containers/DataCopy.h"

enum CharacterClass : int32_t { kNoClass, kControlClass, kSpaceClass, kDigitClass, kUpperClass, kLowerClass, kPunctClass };
CharacterClass LexClass(uint8_t c);  // kNoClass for bytes from 128 on

MgErr MakePattern(int32_t length, const uint8_t* pattern, LStrHandle* compiled);

// Searches from `offset` on. A match must start before the end of the text. The text before the match, the match, and the
// text after it are stored as by StoreRestOfString; byReference is a sum of 1, 2 and 4 that selects which of the three are
// stored by reference. Without a match, `before` receives the whole text and *offsetPast is -1. The time is proportional at
// most to the length of the text times that of the pattern.
MgErr MatchPattern(OrNull<LStrHandle> compiled, int32_t length, const uint8_t* text, int32_t offset, OrNull<PieceOut> before, OrNull<PieceOut> match,
                   OrNull<PieceOut> after, OrNull<int32_t*> offsetPast, int32_t byReference);
