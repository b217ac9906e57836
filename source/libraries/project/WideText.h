// 16-bit text of project items. Labels, types and names are compared without case.
#pragma once
#include "hyx/Exception.h"
#include "hyx/osdep/Compare.h"
#include "hyx/osdep/CText.h"
#include "libraries/project/ProjectInterfaces.h"
#include <string>
#include <string_view>

using WideText = std::u16string;
using WideView = std::u16string_view;

inline int32_t CompareNoCase(WideView a, WideView b)
{
    return fq::hyx::osdep::CompareRangeNoCase(a.data(), a.data() + a.size(), b.data(), b.data() + b.size());
}
inline bool EqualNoCase(WideView a, WideView b) { return a.size() == b.size() && CompareNoCase(a, b) == 0; }

struct LessNoCase {
    using is_transparent = void;
    bool operator()(WideView a, WideView b) const { return CompareNoCase(a, b) < 0; }
};

// Convert between 16-bit text and the engine's narrow text, which has fewer characters. NarrowText returns false if
// characters would be lost.
bool NarrowText(WideView text, std::string* narrow);
WideText WidenText(const std::string& narrow);

WideText GUIDText(const _GUID& guid);  // "{...}" in capital letters
// Reads a GUID. A text that isn't 38 characters long gives the null GUID. Returns false if a text of that length isn't
// a GUID.
bool ReadGUID(const char16_t* text, _GUID* guid);

// Hands a text out of an interface: a copy that the caller frees.
inline int32_t GiveText(const WideText& text, char16_t** out)
{
    if (!out)
        return kNullPointerResult;
    *out = fq::hyx::osdep::AllocCountedString(text.c_str());
    return kYesResult;
}
