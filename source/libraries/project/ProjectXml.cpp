/*
 * Turns 16-bit text into UTF-8 for XML and back, and decides what may stand in a file as a name or
 * as markup. AppendEscaped and AppendUtf8 share one loop and differ only in the function that
 * supplies the escapes. Markup is tested by letting expat parse it. A single table translates
 * between element names and kinds in both directions.
 */
#include "libraries/project/ProjectXml.h"
#include "hyx/Utf8.h"
#include <algorithm>
#include <expat.h>
#include <memory>

namespace {

// Returns null if the character needs no escape.
const char* EscapeOf(uint32_t c, XmlPlace place)
{
    const bool inAttribute = place == XmlPlace::kAttribute;
    switch (c) {
    case '&': return "&amp;";
    case '<': return "&lt;";
    // In text, this keeps "]]>" from appearing, which XML forbids there.
    case '>': return "&gt;";
    // A parser turns a raw carriage return into a line feed, and a raw tab or line feed in an
    // attribute into a space. As character references they survive reading.
    case '\r': return "&#13;";
    case '"': return inAttribute ? "&quot;" : nullptr;
    case '\'': return inAttribute ? "&apos;" : nullptr;
    case '\t': return inAttribute ? "&#9;" : nullptr;
    case '\n': return inAttribute ? "&#10;" : nullptr;
    default: return nullptr;
    }
}

bool IsHigh(uint32_t c) { return c >= 0xD800 && c < 0xDC00; }
bool IsLow(uint32_t c) { return c >= 0xDC00 && c < 0xE000; }
bool IsXmlCharacter(uint32_t c)
{
    return c >= 0x20 ? !IsHigh(c) && !IsLow(c) && c != 0xFFFE && c != 0xFFFF : c == '\t' || c == '\n' || c == '\r';
}

template <class Escape> void Append(std::string* xml, WideView text, const Escape& escape)
{
    for (size_t i = 0; i < text.size(); ++i) {
        uint32_t c = text[i];
        // Joins the two halves and skips the second: D83D DE00 gives 0x10000 + 0xF400 + 0x200 =
        // 0x1F600. A half without its partner stays as it is and is replaced below.
        if (IsHigh(c) && i + 1 < text.size() && IsLow(text[i + 1]))
            c = 0x10000 + ((c - 0xD800) << 10) + (text[++i] - 0xDC00);
        // Comes before the shortcut for ASCII, because the characters that need escapes are ASCII
        // themselves.
        if (const char* escaped = escape(c)) {
            xml->append(escaped);
        } else if (c >= 0x20 && c < 0x80) {
            xml->push_back(char(c));
        } else {
            char bytes[6];
            xml->append(bytes, fq::hyx::EncodeUtf8(IsXmlCharacter(c) ? c : 0xFFFD, bytes));
        }
    }
}

}  // namespace

void AppendEscaped(std::string* xml, WideView text, XmlPlace place)
{
    Append(xml, text, [place](uint32_t c) { return EscapeOf(c, place); });
}

void AppendUtf8(std::string* xml, WideView text)
{
    Append(xml, text, [](uint32_t) -> const char* { return nullptr; });
}

void AppendEscapedUtf8(std::string* xml, std::string_view text, XmlPlace place)
{
    // Going byte by byte is enough: the bytes of longer UTF-8 characters are all 0x80 or above,
    // and so never equal a character that has an escape.
    for (char c : text) {
        if (const char* escaped = EscapeOf(uint8_t(c), place))
            xml->append(escaped);
        else
            xml->push_back(c);
    }
}

bool IsXmlName(WideView name)
{
    // Setting bit 0x20 makes capitals small, and the unsigned subtraction turns anything below 'a'
    // into a huge number, so one comparison covers both cases: 'K' gives 10, '@' gives 0xFFFFFFFF.
    const auto begins = [](char16_t c) { return uint32_t((c | 0x20) - u'a') < 26 || c == u'_' || c == u':' || c >= 0xC0; };
    return !name.empty() && begins(name[0]) && std::all_of(name.begin(), name.end(), [&](char16_t c) {
        return begins(c) || (c >= u'0' && c <= u'9') || c == u'-' || c == u'.';
    });
}

bool IsXmlContent(const std::string& text)
{
    // Without these characters there is no markup to check, so plain text needs no parser.
    if (text.find_first_of("<&") == std::string::npos && text.find("]]>") == std::string::npos)
        return true;
    const std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser(XML_ParserCreate("utf-8"), XML_ParserFree);
    if (!parser)
        throw std::bad_alloc();
    const auto parse = [&](std::string_view part, bool isLast) {
        return XML_Parse(parser.get(), part.data(), int(part.size()), isLast) == XML_STATUS_OK;
    };
    // The text is wrapped because a document must have exactly one root element, while content
    // such as "a<b/>c" has none. The final call also finds elements left open. A text like
    // "</x><x>" fails as well, because it would start a second root.
    return parse("<x>", false) && parse(text, false) && parse("</x>", true);
}

WideText WidenUtf8(std::string_view text)
{
    if (std::all_of(text.begin(), text.end(), [](char c) { return uint8_t(c) < 0x80; }))
        return WideText(text.begin(), text.end());
    WideText wide;
    for (const char *c = text.data(), *end = c + text.size(); c != end;) {
        // Handled here because DecodeUtf8 returns a single 16-bit unit. F0 9F 98 80 gives 0x1F600,
        // which is stored as D83D DE00.
        if (uint8_t(*c) >= 0xF0 && end - c >= 4) {  // characters beyond 16 bits
            const uint32_t value = (c[0] & 7) << 18 | (c[1] & 0x3F) << 12 | (c[2] & 0x3F) << 6 | (c[3] & 0x3F);
            wide += char16_t(0xD800 + ((value - 0x10000) >> 10));
            wide += char16_t(0xDC00 + (value & 0x3FF));
            c += 4;
        } else {
            char16_t unit;
            c += fq::hyx::DecodeUtf8(c, end, &unit);
            wide += unit;
        }
    }
    return wide;
}

namespace {

struct ElementName {
    _jqProjectDataType kind;
    const char16_t* name;
    const char* written;
};
// A kind may have several names, but the row with the name to write must come first, because
// ElementNameFromKind takes the first match. Rows with null are only for reading: "UDClass" is
// read as kClassElement, which is written as "JQClass".
constexpr ElementName kElementNames[] = {
    {kProjectElement, u"Project", "Project"},
    {kProjectElement, u"fqdna:ProjectFile", nullptr},
    {kLibraryElement, u"Library", "Library"},
    {kItemElement, u"Item", "Item"},
    {kPropertyElement, u"Property", "Property"},
    {kWigletElement, u"Wiglet", "Wiglet"},
    {kHexletElement, u"Hexlet", "Hexlet"},
    {kClassElement, u"JQClass", "JQClass"},
    {kClassElement, u"UDClass", nullptr},
    {kStatechartElement, u"JQStatechart", "JQStatechart"},
};

}  // namespace

_jqProjectDataType ElementKindFromName(WideView name)
{
    for (const ElementName& element : kElementNames)
        if (EqualNoCase(element.name, name))
            return element.kind;
    return kUnknownElement;
}

const char* ElementNameFromKind(_jqProjectDataType kind)
{
    // This kind has no row of its own. It is written as "Library" and therefore read back as
    // kLibraryElement.
    if (kind == kOtherLibraryElement)
        kind = kLibraryElement;
    for (const ElementName& element : kElementNames)
        if (element.kind == kind)
            return element.written;
    // Never null, because WriteItem appends the result without a check.
    return "Invalid";
}
