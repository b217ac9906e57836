#include "text/strings/PString.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "text/strings/LString.h"
#include "text/strings/StringFmtPrint.h"
#include <algorithm>
#include <cstdarg>
#include <cstring>

PStr PStrCpy(PStr to, ConstPStr from)
{
    MoveBlock(from, to, from[0] + 1u);
    return to;
}

PStr PStrNCpy(PStr to, ConstPStr from, int32_t size)
{
    int32_t copied = std::min(size, from[0] + 1);
    if (copied > 0) {
        MoveBlock(from, to, uint32_t(copied));
        to[0] = uint8_t(copied - 1);
    }
    return to;
}

int32_t PStrCat(PStr to, ConstPStr from)
{
    uint32_t added = std::min<uint32_t>(from[0], 255u - to[0]);
    MoveBlock(from + 1, to + 1 + to[0], added);
    return to[0] = uint8_t(to[0] + added);
}

int32_t PStrCmp(ConstPStr a, ConstPStr b) { return PtrLenStrCmp(a + 1, a[0], b + 1, b[0]); }
int32_t PStrCaseCmp(ConstPStr a, ConstPStr b) { return PtrLenStrCaseCmp(a + 1, a[0], b + 1, b[0]); }
bool PStrEqual(ConstPStr a, ConstPStr b) { return a[0] == b[0] && PStrCmp(a, b) == 0; }
bool PStrCaseEqual(ConstPStr a, ConstPStr b) { return a[0] == b[0] && PStrCaseCmp(a, b) == 0; }

int32_t PPStrCmp(const void* a, const void* b)
{
    return PStrCmp(*static_cast<const ConstPStr*>(a), *static_cast<const ConstPStr*>(b));
}

int32_t PPStrCaseCmp(const void* a, const void* b)
{
    return PStrCaseCmp(*static_cast<const ConstPStr*>(a), *static_cast<const ConstPStr*>(b));
}

void PStrTerminate(PStr p) { p[std::min(p[0] + 1, 255)] = 0; }

void PStrTerminateIfRoom(PStr p)
{
    if (p[0] < 255)
        PStrTerminate(p);
}

int32_t PToCStr(ConstPStr p, char* to)
{
    int32_t length = p[0];
    MoveBlock(p + 1, to, uint32_t(length));
    to[length] = 0;
    return length;
}

int32_t CToPStr(const char* s, PStr to)
{
    int32_t length = std::min(StrLen(s), 255);
    MoveBlock(s, to + 1, uint32_t(length));
    to[0] = uint8_t(length);
    return length;
}

int32_t PStrCaseSearch(ConstPStr text, int32_t start, ConstPStr pattern)
{
    if (pattern[0] == 0)
        return -1;
    for (int32_t at = std::max(start, 0); at + pattern[0] <= text[0]; at++)
        if (BlockCaseCmp(text + 1 + at, pattern + 1, pattern[0]) == 0)
            return at + pattern[0];
    return -1;
}

int32_t PStrReplaceAll(PStr out, ConstPStr in, const char* find, const char* replacement)
{
    uint32_t findLength = uint32_t(StrLen(find));
    uint32_t replacementLength = uint32_t(StrLen(replacement));
    int32_t replaced = 0;
    uint8_t result[256];
    uint32_t length = 0;
    for (uint32_t i = 0; i < in[0];) {
        bool found = findLength > 0 && findLength <= in[0] - i && memcmp(in + 1 + i, find, findLength) == 0;
        uint32_t added = found ? replacementLength : 1;
        if (added > 255 - length) {
            out[0] = 0;
            return 0;
        }
        memcpy(result + 1 + length, found ? static_cast<const void*>(replacement) : in + 1 + i, added);
        length += added;
        i += found ? findLength : 1;
        replaced |= found;
    }
    result[0] = uint8_t(length);
    PStrCpy(out, result);
    return replaced;
}

static int32_t FormatIntoPStr(PStr to, const void* format, int32_t formatLength, va_list args)
{
    return to[0] = uint8_t(SPrintfv(to + 1, 255, format, formatLength, args));
}

int32_t PPrintf(PStr to, const char* format, ...)
{
    va_list args;
    va_start(args, format);
    int32_t length = FormatIntoPStr(to, format, StrLen(format), args);
    va_end(args);
    return length;
}

int32_t PPrintfp(PStr to, ConstPStr format, ...)
{
    va_list args;
    va_start(args, format);
    int32_t length = FormatIntoPStr(to, format + 1, format[0], args);
    va_end(args);
    return length;
}

uint32_t PStrHash(OrNull<ConstPStr> p, Bool32 upper) { return p ? TextHash(p + 1, p[0], upper != 0) : 0; }

PStr PStrDup(OrNull<ConstPStr> p)
{
    if (!p)
        return nullptr;
    auto copy = static_cast<PStr>(DSNewPtr(p[0] + 1u));
    if (!copy) {
        DBG_REPORT(kDPrintf, "PStrDup FAILED:" << DbgFmtPStr(p) << ", size " << p[0] + 1 << ", NULL");
        return nullptr;
    }
    return PStrCpy(copy, p);
}
