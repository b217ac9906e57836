// Escapes characters as "%" and two digits, and decodes them.
#include "hyx/Utf8.h"
#include "hyx/osdep/Compare.h"
#include "variables/addresses/CharacterSet.h"
#include "variables/addresses/URL.h"
#include <algorithm>
#include <span>

namespace fq::variable {

using hyx::String;
using hyx::WString;

static int32_t DigitOf(char16_t c)
{
    return c >= u'0' && c <= u'9' ? c - u'0' : c >= u'A' && c <= u'F' ? c - u'A' + 10 : c >= u'a' && c <= u'f' ? c - u'a' + 10 : -1;
}

// Returns the byte that an escape stands for, or -1 if there is no escape.
static int32_t ByteAt(const char16_t* at, const char16_t* end)
{
    const bool isEscape = end - at >= 3 && *at == u'%' && DigitOf(at[1]) >= 0 && DigitOf(at[2]) >= 0;
    return isEscape ? DigitOf(at[1]) * 16 + DigitOf(at[2]) : -1;
}

// Decodes one character of UTF-8 whose bytes are all escapes. If they aren't valid, the result is "_", and one escape is skipped.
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

// Most texts are plain: they need no escapes, and no conversion from one character set to the other.
static constexpr CharacterSet kEscaped(URL::escaped);
static bool IsPlain(std::u16string_view text)
{
    return std::ranges::all_of(text, [](char16_t c) { return c < 0x80 && !kEscaped.Has(c); });
}

static void AppendEscaped(char16_t c, std::string& out)
{
    constexpr char kDigits[] = "0123456789ABCDEF";
    char bytes[6];
    const size_t size = hyx::EncodeUtf8(c, bytes);
    for (const char byte : std::span(bytes, size))
        out.append(1, '%').append(1, kDigits[byte >> 4 & 15]).append(1, kDigits[byte & 15]);
}

// Also escapes characters that the system's character set lacks. As question marks, many names would become the same wrong name.
std::string URLEscape(const WString& text)
{
    if (IsPlain(text.view()))
        return std::string(text.begin(), text.end());
    const String narrow(text);  // has as many bytes as the text has characters
    std::string escaped;
    for (size_t i = 0; i < text.size(); i++) {
        const char16_t c = text.view()[i];
        const char byte = narrow.view()[i];
        if (kEscaped.Has(c) || (byte == '?' && c != u'?'))
            AppendEscaped(c, escaped);
        else
            escaped += byte;
    }
    return escaped;
}

// -- Normalized text, which is the same for all addresses of one thing

// Decodes the part and escapes it again, because one character may be written in several ways.
static void AppendNormalized(std::u16string_view part, bool ignoresCase, std::string& out)
{
    if (IsPlain(part)) {
        for (const char16_t c : part)
            out += char(ignoresCase && c >= u'A' && c <= u'Z' ? c + (u'a' - u'A') : c);
        return;
    }
    WString decoded = URLUnescape(WString(part.data(), part.size()));
    if (ignoresCase)
        hyx::osdep::ToLower(decoded);
    out += URLEscape(decoded);
}

void URL::appendNormalizedScheme(std::string& out) const
{
    if (!m_scheme.end)
        return;
    AppendNormalized(Part(m_scheme), true, out);
    out += ':';
}

void URL::appendNormalizedAuthority(std::string& out, bool explicitHost) const
{
    const bool isLocal = isLocalHost();
    if (isLocal && !explicitHost && !m_port.end)
        return;
    out += "//";
    if (isLocal && explicitHost)
        out += "localhost";
    else
        AppendNormalized(Part(m_host), true, out);
    if (m_port.end)
        out += ':' + std::string(String(portText()).view());
}

void URL::appendNormalizedPath(std::string& out, bool explicitHost) const
{
    if (m_pathKind == kAbsolutePath || (explicitHost && m_pathKind == kRelativePath))
        out += '/';
    for (size_t i = 0; i < m_segments.size(); i++) {
        out += i ? "/" : "";
        AppendNormalized(Part(m_segments[i]), false, out);
    }
}

std::string URL::normalizedURLStr(bool explicitHost) const
{
    std::string text;
    text.reserve(m_text.size() + sizeof "//localhost");
    appendNormalizedScheme(text);
    appendNormalizedAuthority(text, explicitHost);
    appendNormalizedPath(text, explicitHost);
    return text;
}

const std::string& URL::explicitURLStr() const
{
    return m_explicitText.Get([this] { return normalizedURLStr(true); });
}

}  // namespace fq::variable
