#include "text/strings/CString.h"
#include "core/ExportedInline.h"
#include "core/memory/MemoryManager.h"
#include <cctype>
#include <cstring>
#include <span>

const char gHexChar[17] = "0123456789ABCDEF";
uint8_t gDecimalPoint = '.';

int32_t IsDigit(int32_t c) { return isdigit(c); }
int32_t IsAlpha(int32_t c) { return isalpha(c); }
int32_t IsPunct(int32_t c) { return ispunct(c); }
int32_t IsLower(int32_t c) { return islower(c); }
int32_t IsUpper(int32_t c) { return isupper(c); }
int32_t ToLower(int32_t c) { return tolower(c); }
int32_t ToUpper(int32_t c) { return toupper(c); }

void SetDecimalPoint(uint8_t c) { gDecimalPoint = c; }

int32_t StrLen(const char* s) { return int32_t(strlen(s)); }

char* StrCpy(char* to, const char* from)
{
    MoveBlock(from, to, uint32_t(StrLen(from)) + 1);
    return to;
}

int32_t StrCat(char* to, const char* from)
{
    int32_t length = StrLen(to);
    StrCpy(to + length, from);
    return length + StrLen(to + length);
}

void StrNCpy(char* to, const char* from, int32_t count)
{
    if (count > 0)
        strncpy(to, from, uint32_t(count));
}

namespace {

struct SameCase { int32_t operator()(uint8_t c) const { return c; } };
struct AnyCase { int32_t operator()(uint8_t c) const { return ToLower(c); } };

template <class Fold> int32_t CompareAtMost(const char* a, const char* b, int32_t count, Fold fold)
{
    for (; count > 0; a++, b++, count--) {
        if (!*b)
            return *a ? 1 : 0;
        if (!*a)
            return -int32_t(uint8_t(*b));
        if (int32_t difference = fold(uint8_t(*a)) - fold(uint8_t(*b)))
            return difference;
    }
    return 0;
}

}  // namespace

int32_t StrCmp(const char* a, const char* b) { return CompareAtMost(a, b, INT32_MAX, SameCase()); }
int32_t StrNCmp(const char* a, const char* b, int32_t count) { return CompareAtMost(a, b, count, SameCase()); }
int32_t StrNCaseCmp(const char* a, const char* b, int32_t count) { return CompareAtMost(a, b, count, AnyCase()); }

int32_t StrCaseCmp(const char* a, const char* b)
{
    for (;; a++, b++) {
        int32_t difference = ToLower(uint8_t(*a)) - ToLower(uint8_t(*b));
        if (difference || !*a)
            return difference;
    }
}

int32_t BlockCaseCmp(const void* a, const void* b, uint32_t size)
{
    auto left = static_cast<const uint8_t*>(a);
    auto right = static_cast<const uint8_t*>(b);
    for (uint32_t i = 0; i < size; i++)
        if (left[i] != right[i])
            if (int32_t difference = ToLower(left[i]) - ToLower(right[i]))
                return difference;
    return 0;
}

void StrToUpper(OrNull<void*> text, int32_t count)
{
    auto c = static_cast<uint8_t*>(text);
    for (; count > 0; c++, count--)
        *c = uint8_t(ToUpper(*c));
}

void StrToLower(OrNull<void*> text, int32_t count)
{
    auto c = static_cast<uint8_t*>(text);
    for (; count > 0; c++, count--)
        *c = uint8_t(ToLower(*c));
}

uint32_t TextHash(const void* text, uint32_t length, bool upper)
{
    uint32_t hash = 0;
    const auto add = [&](uint8_t c) {
        hash = (hash << 4) + c;
        if (const uint32_t top = hash & 0xF0000000) [[unlikely]]
            hash ^= top ^ top >> 24;
    };
    const std::span bytes(static_cast<const uint8_t*>(text), length);
    if (upper)
        for (const uint8_t c : bytes)
            add(uint8_t(ToUpper(c)));
    else
        for (const uint8_t c : bytes)
            add(c);
    return hash;
}

// External code calls these by name, too.
[[gnu::used]] static const ExportedInline kExported[] = {
    HexChar, GetDecimalPoint, NextCharIndex, StrEqual, StrNCaseEqual,
};
