// Text comparison and lower case. Wide characters above 0xFF have no case here.
#pragma once
#include "hyx/Forward.h"
#include "platform/OutsideApi.h"

namespace fq::hyx::osdep {

// Both ignore case. They return 0 for equal texts, otherwise the difference of the first two characters that
// differ, both in upper case. If one text is the beginning of the other, the result is the next character of
// the longer one, unchanged.
int32_t CompareNoCase(const char* a, const char* b);
int32_t CompareNoCase(const char16_t* a, const char16_t* b);
// Both ignore case. They return 0 for equal texts, otherwise the difference of the first two characters that
// differ, both in upper case. If one text is the beginning of the other, the result is the difference of the
// lengths.
int32_t CompareRangeNoCase(const char* first1, const char* last1, const char* first2, const char* last2);
int32_t CompareRangeNoCase(const char16_t* first1, const char16_t* last1, const char16_t* first2, const char16_t* last2);

CPP_API int32_t CompareWide(const char16_t* a, const char16_t* b);  // case-sensitive

void ToLower(WString& text);
uint32_t towlower(uint32_t c);

}  // namespace fq::hyx::osdep
