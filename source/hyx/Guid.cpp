/*
 * Converts GUIDs to and from braced text of 38 characters. The constructor and ParseGuidString
 * both check the length before they call Parse, which reads fixed positions and relies on that
 * check.
 */
#include "hyx/Guid.h"
#include "hyx/Exception.h"
#include "hyx/osdep/SystemTime.h"

namespace fq::hyx {

namespace {

constexpr char kGuidFile[] = "fq/hyx/Guid";

constexpr size_t kLength = 38;  // with braces

JQGuidType Parse(const char16_t* text)
{
    char inner[kLength - 2];
    // Narrowing alone would turn U+0130 into the digit 0, so a character beyond ASCII becomes a
    // question mark instead.
    for (size_t i = 0; i < sizeof inner; ++i)
        inner[i] = text[i + 1] < 0x80 ? char(text[i + 1]) : '?';
    JQGuidType guid;
    GuidTextFault fault = text[0] == '{' ? ReadGUIDText(inner, &guid) : GuidTextFault::kNoSeparator;
    if (fault == GuidTextFault::kNone && text[kLength - 1] != '}')
        fault = GuidTextFault::kNoSeparator;
    if (fault != GuidTextFault::kNone)
        throw exception::BadGuidString(kGuidFile, fault == GuidTextFault::kNoDigit ? 59 : 83);
    return guid;
}

}  // namespace

Guid::Guid(const WString& text)
{
    if (text.size() != kLength)
        throw exception::BadGuidString(kGuidFile, 269);
    m_value = Parse(text.c_str());
}

void Guid::create() { osdep::MakeGUID(&m_value); }

WString Guid::toString() const
{
    char text[kLength + 1] = "{";
    (void)GUIDToText(&m_value, text + 1);
    for (char& c : text)
        if (c >= 'a' && c <= 'f')
            c -= 'a' - 'A';
    // Set after the conversion, which writes from index 1 on: the brace belongs at index 37, the
    // terminator at 38.
    text[kLength - 1] = '}';
    text[kLength] = 0;
    return WString(text);
}

int32_t ParseGuidString(OrNull<const char16_t*> textOrNone, JQGuidType* guid)
{
    // Null counts as an empty text here, so it also returns 1.
    if (std::char_traits<char16_t>::length(EmptyIfNull(textOrNone)) != kLength) {
        *guid = gNullJQGuid;
        return 1;
    }
    *guid = Parse(textOrNone);
    return 0;
}

}  // namespace fq::hyx
