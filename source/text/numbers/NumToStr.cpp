#include "text/numbers/NumToStr.h"
#include "core/DebugStream.h"
#include "text/strings/CString.h"
#include <algorithm>
#include <cstring>

// Reports that a buffer was too small: in `ok` if the caller passed it, otherwise to the debug stream.
#define REPORT_SHORTFALL(ok, message)                \
    do {                                             \
        if (ok)                                      \
            *ok = 0;                                 \
        else                                         \
            DBG_REPORT(kDWarnInternal, message);     \
    } while (0)

// Writes the digits so that they end just before `end`. Returns the start of the digits.
static char* WriteDigits(uint64_t value, uint32_t base, char* end)
{
    for (; value > UINT32_MAX; value /= base)
        *--end = HexChar(uint32_t(value % base));
    uint32_t low = uint32_t(value);
    do
        *--end = HexChar(low % base);
    while (low /= base);
    return end;
}

static int32_t MakeStr(uint64_t magnitude, bool negative, char* to, int32_t size, int32_t base, OrNull<Bool32*> ok)
{
    if (ok)
        *ok = 1;
    if (size < 2) {
        REPORT_SHORTFALL(ok, "NumToStr requires at least 2 bytes in the input buffer.");
        if (size == 1)
            *to = 0;
        return 0;
    }
    char digits[64];
    char* end = digits + sizeof digits;
    bool known = base == 2 || base == 8 || base == 10 || base == 16;
    int32_t count = known ? int32_t(end - WriteDigits(magnitude, uint32_t(base), end)) : 0;
    int32_t kept = std::min(count, size - 1);
    if (!known || kept < count)
        REPORT_SHORTFALL(ok, "Incomplete conversion in NumToStr: buffer provided was not large enough to represent "
                             "the number in base " << base << ".");
    int32_t sign = negative && kept < size - 1;
    if (negative && !sign)
        REPORT_SHORTFALL(ok, "Unable to include sign in NumToStr: buffer too small.");
    if (sign)
        *to = '-';
    memcpy(to + sign, end - kept, uint32_t(kept));
    to[sign + kept] = 0;
    return sign + kept;
}

int32_t NumToStrU64(uint64_t value, char* to, int32_t size, int32_t base, OrNull<Bool32*> ok)
{
    return MakeStr(value, false, to, size, base, ok);
}

int32_t NumToStrU32(uint32_t value, char* to, int32_t size, int32_t base, OrNull<Bool32*> ok)
{
    return MakeStr(value, false, to, size, base, ok);
}

int32_t NumToStrI64(int64_t value, char* to, int32_t size, int32_t base, OrNull<Bool32*> ok)
{
    bool negative = base == 10 && value < 0;
    return MakeStr(negative ? -uint64_t(value) : uint64_t(value), negative, to, size, base, ok);
}

int32_t NumToStrI32(int32_t value, char* to, int32_t size, int32_t base, OrNull<Bool32*> ok)
{
    bool negative = base == 10 && value < 0;
    return MakeStr(negative ? -uint32_t(value) : uint32_t(value), negative, to, size, base, ok);
}
