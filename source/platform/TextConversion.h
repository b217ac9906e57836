// Converts text between the target's code page (Windows-1252) and 16-bit characters. Programs can find the first two
// functions with symFindByName, as optional routines of a target.
#pragma once
#include "platform/OrNull.h"
#include <cstdint>

// Return the number of characters stored, or needed if the capacity is 0. A length of -1 means that the text ends
// with a zero, which is converted, too. Return 0 on failure, with the reason in errnoGet(): an empty text, not
// enough room, or an unknown code page (0 is the only one).
extern "C" int32_t MultiByteToWideChar(uint32_t reserved, uint32_t unused, const char* text, int32_t lengthOrAll,
                                       OrNull<char16_t*> wide, int32_t capacity);
// Characters that the code page lacks become *defaultChar, or "?" if that is null.
extern "C" int32_t WideCharToMultiByte(uint32_t reserved, uint32_t unused, const char16_t* wide, int32_t lengthOrAll,
                                       char* text, int32_t capacity, OrNull<const char*> defaultChar, OrNull<int32_t*> usedDefault);

// Writes a character from 0x80 on in UTF-8, and returns the place behind it. Needs room for 3 bytes.
char* PutUtf8(char16_t character, char* to);
