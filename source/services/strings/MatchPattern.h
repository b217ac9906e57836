// The simple regular expressions of compiled program code. A pattern is compiled once, into a handle that the program keeps.
//
//     .           any byte
//     [a-z]       a character of a set
//     [~a-z]      a character that isn't in the set; [^a-z] also excludes control characters
//     x* x+ x?    x any number of times, at least once, at most once; as often as possible
//     ^           at the start of the pattern: the match must start at the offset
//     $           at the end of the pattern: the match must end with the text
//     \           escapes, as in format strings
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
MgErr MatchPattern(OrNull<LStrHandle> compiled, int32_t length, const uint8_t* text, int32_t offset, OrNull<void*> before, OrNull<void*> match,
                   OrNull<void*> after, OrNull<int32_t*> offsetPast, int32_t byReference);
