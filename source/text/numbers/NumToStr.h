// Writes integers in base 2, 8, 10 or 16. Only base 10 can have a sign.
#pragma once
#include "core/Types.h"
#include "text/numbers/NumericSupport.h"
#include <cstdint>

// Return the text's length. A terminator follows, for which size must include one byte. If the
// digits don't all fit, the lowest ones are written, and *ok becomes 0; if ok is null, this is
// reported to the debug stream.
int32_t NumToStrU64(uint64_t value, char* to, int32_t size, int32_t base, OrNull<Bool32*> ok = nullptr);
int32_t NumToStrU32(uint32_t value, char* to, int32_t size, int32_t base, OrNull<Bool32*> ok = nullptr);
int32_t NumToStrI64(int64_t value, char* to, int32_t size, int32_t base, OrNull<Bool32*> ok = nullptr);
int32_t NumToStrI32(int32_t value, char* to, int32_t size, int32_t base, OrNull<Bool32*> ok = nullptr);
