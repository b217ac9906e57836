/*
 * Converts 16-bit text to narrow text and GUIDs and back, with a shortcut that copies pure ASCII
 * unit by unit.
 */
#include "libraries/project/WideText.h"
#include "hyx/Guid.h"
#include <algorithm>

using fq::hyx::String;
using fq::hyx::WString;

bool NarrowText(WideView text, std::string* narrow)
{
    if (std::all_of(text.begin(), text.end(), [](char16_t c) { return c < 0x80; })) {
        narrow->assign(text.begin(), text.end());
        return true;
    }
    const String converted(text.data(), text.size());
    // Converting back shows whether a character was lost, because the result then differs from the
    // original.
    if (WString(converted).view() != text)
        return false;
    narrow->assign(converted.view());
    return true;
}

WideText WidenText(const std::string& narrow)
{
    // Where char is signed, bytes from 0x80 up are negative and would pass as ASCII without the
    // cast.
    if (std::all_of(narrow.begin(), narrow.end(), [](char c) { return uint8_t(c) < 0x80; }))
        return WideText(narrow.begin(), narrow.end());
    return WideText(WString(narrow.data(), narrow.size()).view());
}

WideText GUIDText(const _GUID& guid) { return WideText(fq::hyx::Guid(guid).toString().view()); }

bool ReadGUID(const char16_t* text, _GUID* guid)
{
    try {
        fq::hyx::ParseGuidString(text, guid);
        return true;
    } catch (const fq::hyx::exception::BadGuidString&) {
        return false;
    }
}
