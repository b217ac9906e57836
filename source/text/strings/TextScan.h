// Small functions that parsers and string routines share.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

// Compares the text at *offsetInOut with a list of names, ignoring the case of letters. Returns the
// index of the first name that matches and moves the offset behind it, or returns -1. A null offset
// stands for 0. A null handle is an empty name, which always matches.
int32_t MatchNameListAt(const LStrHandle* names, int32_t count, const void* text, int32_t length, OrNull<int32_t*> offsetInOut);

// Reads a value of 2, 4 or 8 bytes that is stored in 64 bits. Size 4 or 8 returns the low 32 bits,
// any other size the low 16.
int32_t ReadSizedField(const void* eightBytes, int32_t size, int32_t unused = 0);
CPP_API int32_t ReadSizedField32(const void* eightBytes);

enum : uint16_t { kFontSystemRules = 1, kFontTwoByte = 2 };
struct FontRec {
    uint32_t font;
    uint16_t flags;
};
extern FontRec** gFtab;  // null: there are no fonts, and every character is one byte
CPP_API int32_t NextCharIndexInFont(const void* text, int32_t index, int32_t fontIndex);
