// Text without regard to case. A wide character above 0xFF has no case here.
#pragma once
#include "hyx/Forward.h"
#include "platform/OutsideApi.h"

namespace fq::hyx::osdep {

// Each gives the difference of the first characters that differ, mapped to upper case, or 0.
// Where only one text goes on, that is its next character as it stands, ...
int32_t CompareNoCase(const char* a, const char* b);
int32_t CompareNoCase(const char16_t* a, const char16_t* b);
// ... and with ranges the difference of the lengths.
int32_t CompareRangeNoCase(const char* first1, const char* last1, const char* first2, const char* last2);
int32_t CompareRangeNoCase(const char16_t* first1, const char16_t* last1, const char16_t* first2, const char16_t* last2);

OUTSIDE_API int32_t CompareWide(const char16_t* a, const char16_t* b);  // with regard to case

void ToLower(WString& text);
uint32_t towlower(uint32_t c);

}  // namespace fq::hyx::osdep
