// Small steps that parsers and string routines share.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

// The first name that stands at *offsetInOut (0 for a null offset), ignoring the case of letters; -1: none does.
// A null handle is an empty name, which stands everywhere. The offset moves behind the name.
int32_t MatchNameListAt(const LStrHandle* names, int32_t count, const void* text, int32_t length, OrNull<int32_t*> offsetInOut);

// A value kept in 64 bits, by the width that is asked for: 4 or 8 give its low word, others that word's low half.
// size in bytes: 2, 4 or 8.
int32_t ReadSizedField(const void* eightBytes, int32_t size, int32_t unused = 0);
OUTSIDE_API int32_t ReadSizedField32(const void* eightBytes);

enum : uint16_t { kFontSystemRules = 1, kFontTwoByte = 2 };
struct FontRec {
    uint32_t font;
    uint16_t flags;
};
extern FontRec** gFtab;  // null: there are no fonts, and every character is one byte
OUTSIDE_API int32_t NextCharIndexInFont(const void* text, int32_t index, int32_t fontIndex);
