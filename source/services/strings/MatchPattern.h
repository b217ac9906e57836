// The small regular expressions of compiled program code. Patterns are compiled once, into a handle that the program keeps.
//
//   .       any byte                          x* x+ x?  as many of an item as there are; one at most
//   [a-z]   one of a set; [^a-z] and [~a-z]   ^ $       at the ends of the pattern: the match starts at the offset, ends
//           none of it, [^ also no control              with the text
//           character                         \         escapes as in format strings
#pragma once
#include "services/strings/StringPieces.h"
#include "types/kinds/containers/DataCopy.h"

enum CharacterClass : int32_t { kNoClass, kControlClass, kSpaceClass, kDigitClass, kUpperClass, kLowerClass, kPunctClass };
CharacterClass LexClass(uint8_t c);  // kNoClass from 128 on

MgErr MakePattern(int32_t length, const uint8_t* pattern, LStrHandle* compiled);

// Looks from the offset on; a match starts before the end of the text. The pieces go where StoreRestOfString puts them: byReference has a
// bit for each. Without a match the whole text is before it and *offsetPast becomes -1. The time grows with the length of the text times
// that of the pattern, whatever they are.
// byReference: 1 for the text before the match, 2 for the match, 4 for the text behind it, added up.
MgErr MatchPattern(OrNull<LStrHandle> compiled, int32_t length, const uint8_t* text, int32_t offset, OrNull<PieceOut> before, OrNull<PieceOut> match,
                   OrNull<PieceOut> after, OrNull<int32_t*> offsetPast, int32_t byReference);
