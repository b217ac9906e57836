// Text between the target's code page (Windows-1252) and 16-bit wide characters. symFindByName finds
// both by name, as optional routines of a target.
#pragma once
#include "platform/OrNull.h"
#include <cstdint>

// Each returns how many characters it stored, or would store when the room is 0. A length of -1 means a
// source that ends with a zero, which is converted too. 0 means a failure, with the reason in errnoGet():
// an empty source, too little room, or an unknown code page (0 is the only one).
extern "C" int32_t MultiByteToWideChar(uint32_t reserved, uint32_t unused, const char* text, int32_t lengthOrAll,
                                       OrNull<char16_t*> wide, int32_t capacity);  // an empty text is a failure
// What the code page lacks becomes the default character, or "?" without one.
extern "C" int32_t WideCharToMultiByte(uint32_t reserved, uint32_t unused, const char16_t* wide, int32_t lengthOrAll,
                                       char* text, int32_t capacity, OrNull<const char*> defaultChar, OrNull<int32_t*> usedDefault);  // an empty text is a failure
