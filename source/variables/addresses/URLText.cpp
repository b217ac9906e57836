// Characters as "%" and two digits.
#include "hyx/Utf8.h"
#include "hyx/osdep/Compare.h"
#include "variables/addresses/URL.h"
#include <algorithm>

namespace fq::variable {

using hyx::String;
using hyx::WString;

static int32_t DigitOf(char16_t c)
{
    return c >= u'0' && c <= u'9' ? c - u'0' : c >= u'A' && c <= u'F' ? c - u'A' + 10 : c >= u'a' && c <= u'f' ? c - u'a' + 10 : -1;
}

// The byte of an escape, or -1.
static int32_t ByteAt(const char16_t* at, const char16_t* end)
{
    const bool isEscape = end - at >= 3 && *at == u'%' && DigitOf(at[1]) >= 0 && DigitOf(at[2]) >= 0;
    return isEscape ? DigitOf(at[1]) * 16 + DigitOf(at[2]) : -1;
}

// UTF-8, of which each byte is an escape. What is none becomes "_", and takes one escape.
static char16_t DecodeOne(const char16_t*& at, const char16_t* end)
{
    const int32_t lead = ByteAt(at, end);
    const char16_t* next = at + std::min<ptrdiff_t>(3, end - at);
    at = next;
    if (lead < 0)
        return u'_';
    if (lead < 0x80)
        return char16_t(lead);
    int32_t bytes = 1;
    while (bytes < 8 && lead & 0x80 >> bytes)
        bytes++;
    if (bytes < 2 || bytes > 6)
        return u'_';
    uint32_t value = lead & 0x7F >> bytes;
    for (int32_t i = 1; i < bytes; i++, next += 3) {
        const int32_t byte = ByteAt(next, end);
        if (byte < 0 || (byte & 0xC0) != 0x80)
            return u'_';
        value = value << 6 | (byte & 0x3F);
    }
    at = next;
    return char16_t(value);
}

WString URLUnescape(const WString& text)
{
    if (text.find(u'%') == WString::npos)
        return text;
    WString decoded;
    for (const char16_t* at = text.begin(); at != text.end();)
        decoded.append(1, *at == u'%' ? DecodeOne(at, text.end()) : *at++);
    return decoded;
}

WString URLUnescapeWide(const std::string& text) { return URLUnescape(WString(text.data(), text.size())); }

std::string URLEscape(const WString& text)
{
    constexpr char16_t kDigits[] = u"0123456789ABCDEF";
    const std::u16string_view escaped = URL::escaped;
    // Most are plain: they need no conversion from one character set to the other.
    if (std::ranges::all_of(text, [=](char16_t c) { return c < 0x80 && escaped.find(c) == escaped.npos; }))
        return std::string(text.begin(), text.end());
    WString encoded;
    for (const char16_t c : text) {
        const bool isEscaped = escaped.find(c) != escaped.npos;
        encoded.append(1, isEscaped ? u'%' : c);
        if (isEscaped)
            encoded.append(1, kDigits[c >> 4 & 15]).append(1, kDigits[c & 15]);
    }
    const String narrow(encoded);
    return std::string(narrow.view());
}

// -- The text that is the same for all addresses of one thing

void URL::appendNormalizedScheme(std::string& out) const
{
    if (m_scheme.end)
        out += URLEscape(schemeText()) + ':';
}

void URL::appendNormalizedAuthority(std::string& out, bool explicitHost) const
{
    const bool isLocal = isLocalHost();
    const std::string host = explicitHost && isLocal ? "localhost" : URLEscape(hostText());
    if (m_port.end)
        out += "//" + host + ':' + std::string(String(portText()).view());
    else if (explicitHost || !isLocal)
        out += "//" + host;
}

void URL::appendNormalizedPath(std::string& out, bool explicitHost) const
{
    if (m_pathKind == kAbsolutePath || (explicitHost && m_pathKind == kRelativePath))
        out += '/';
    std::vector<WString> names;
    pathSegments(&names);
    for (size_t i = 0; i < names.size(); i++)
        out += (i ? "/" : "") + URLEscape(names[i]);
}

std::string URL::normalizedURLStr(bool explicitHost) const
{
    std::string text;
    appendNormalizedScheme(text);
    appendNormalizedAuthority(text, explicitHost);
    appendNormalizedPath(text, explicitHost);
    return text;
}

}  // namespace fq::variable
