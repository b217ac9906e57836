#include "hyx/Guid.h"
#include "hyx/Exception.h"
#include "hyx/osdep/NumberText.h"
#include "hyx/osdep/SystemTime.h"

namespace fq::hyx {

namespace {

constexpr char kFile[] = "fq/hyx/Guid";

// A letter for each digit of a byte, the rest as it stands in the text.
constexpr char16_t kForm[] = u"{xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx}";
constexpr size_t kLength = std::size(kForm) - 1;
static_assert(kLength == 38);

uint8_t DigitOf(char16_t c)
{
    char16_t letter = c | 0x20;
    if (c >= '0' && c <= '9')
        return c - '0';
    if (letter >= 'a' && letter <= 'f')
        return letter - 'a' + 10;
    throw exception::BadGuidString(kFile, 59);
}

JQGuidType Parse(const char16_t* text)
{
    JQGuidType guid;
    auto byte = reinterpret_cast<uint8_t*>(&guid);  // the fields lie in the order of the text
    for (size_t i = 0; i < kLength; ++i) {
        if (kForm[i] == 'x') {
            *byte++ = uint8_t(DigitOf(text[i]) << 4 | DigitOf(text[i + 1]));
            ++i;
        } else if (text[i] != kForm[i]) {
            throw exception::BadGuidString(kFile, 83);
        }
    }
    return guid;
}

}  // namespace

Guid::Guid(const WString& text)
{
    if (text.size() != kLength)
        throw exception::BadGuidString(kFile, 269);
    m_value = Parse(text.c_str());
}

void Guid::create() { osdep::MakeGUID(&m_value); }

WString Guid::toString() const
{
    WString text(kForm);
    auto byte = reinterpret_cast<const uint8_t*>(&m_value);
    for (size_t i = 0; i < kLength; ++i) {
        if (kForm[i] == 'x') {
            text[i] = osdep::ConvertDigitToCharacter(*byte >> 4, 16);
            text[++i] = osdep::ConvertDigitToCharacter(*byte++ & 15, 16);
        }
    }
    return text;
}

int32_t ParseGuidString(const char16_t* text, JQGuidType* guid)
{
    if (std::char_traits<char16_t>::length(EmptyIfNull(text)) != kLength) {
        *guid = gNullJQGuid;
        return 1;
    }
    *guid = Parse(text);
    return 0;
}

}  // namespace fq::hyx
