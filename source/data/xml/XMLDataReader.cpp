/*
 * Parses XML from front to back by moving m_position over a private copy of the text, and throws
 * at the first error. ReadData counts the nesting, strips the wrappers of variants, checks that
 * the element fits the requested type and then calls ReadValue. PeekTag looks ahead without
 * moving; GetNextTag and the functions for children move on. Returned views point into the copy,
 * so it must not change after the constructor, and they end with the reader. UnFlattenJQXML turns
 * the exceptions into codes and resets the datum after a failure.
 */
#include "data/xml/XMLDataReader.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "data/space/TempDatum.h"
#include "platform/StackRoom.h"
#include "text/strings/LString.h"
#include "types/core/variants/JqVariant.h"
#include <charconv>

void XMLDataReader::Fail(MgErr err) { throw JQExcept(err, "XML data", __FILE__, __LINE__); }

// Removes all comments, also those inside of values and tags. After one was removed, the text around it may begin another
// comment. Returns false if a comment has no end.
static bool RemoveComments(std::string* text)
{
    constexpr std::string_view kBegin = "<!--", kEnd = "-->";
    const size_t first = text->find(kBegin);
    if (first == text->npos)
        return true;
    // Views the unchanged text until the swap at the end, so a failure leaves the caller's text as
    // it was.
    const std::string_view all = *text;
    std::string rest(all.substr(0, first));
    for (size_t i = first; i < all.size();) {
        rest += all[i++];
        // Testing the output instead of the input also finds a beginning that a removal has
        // joined: in "<!<!--x-->--y-->" the inner comment goes first, then "<!" and "--" form the
        // next one.
        if (!rest.ends_with(kBegin))
            continue;
        rest.resize(rest.size() - kBegin.size());
        // "<!-->" and "<!--->" are complete comments: the beginning and the end may share hyphens.
        const std::string_view behind = all.substr(i);
        if (behind.starts_with(">") || behind.starts_with("->")) {
            i += behind.find('>') + 1;
            continue;
        }
        const size_t end = behind.find(kEnd);
        if (end == behind.npos)
            return false;
        i += end + kEnd.size();
    }
    text->swap(rest);
    return true;
}

XMLDataReader::XMLDataReader(std::string_view text, OrNull<const JQContext*> context) : m_text(text), m_context(context)
{
    if (!RemoveComments(&m_text))
        Fail(kXMLNoEndErr);
}

// Tags

uint32_t XMLDataReader::Find(std::string_view text, uint32_t offset, MgErr errorIfMissing) const
{
    const size_t found = m_text.find(text, offset);
    // Fail throws, so the 0 just gives the expression a type.
    return found == m_text.npos ? Fail(errorIfMissing), 0 : found;
}

// Doesn't move the position. The name is everything between the brackets except the slash, so
// attributes would be part of it. In a text "ab<x/>" the result is "x", kEmpty and start 2,
// counted from the beginning of the text.
XMLDataReader::Tag XMLDataReader::PeekTag(MgErr errorIfMissing) const
{
    const uint32_t start = Find("<", m_position, errorIfMissing), end = Find(">", start, errorIfMissing);
    const std::string_view inside(m_text.data() + start + 1, end - start - 1);
    if (inside.ends_with('/'))
        return {inside.substr(0, inside.size() - 1), TagKind::kEmpty, start};
    return inside.starts_with('/') ? Tag{inside.substr(1), TagKind::kEnd, start} : Tag{inside, TagKind::kStart, start};
}

XMLDataReader::Tag XMLDataReader::GetNextTag()
{
    const Tag tag = PeekTag();
    // Besides its name, a start tag has 2 characters, an end tag or empty tag 3. "</ab>" at 10
    // gives 10 + 2 + 3 = 15.
    m_position = tag.start + tag.name.size() + (tag.kind == TagKind::kStart ? 2 : 3);
    return tag;
}

// Searching for the end of each tag separately would take hours with a hostile text that has no ends.
XMLDataReader::Tag XMLDataReader::FindFirstTag()
{
    const Tag tag = PeekTag(kXMLNoValueErr);
    if (tag.kind != TagKind::kStart || !IsXMLElementName(tag.name))
        Fail(kXMLNoValueErr);
    GetNextTag();
    // The last end tag of a name is searched for once and kept, which works because the text
    // doesn't change. The keys are views into m_text.
    const auto [lastEnd, isNew] = m_lastEnds.try_emplace(tag.name);
    if (isNew)
        lastEnd->second = m_text.rfind("</" + std::string(tag.name) + ">");
    // This shows just that an end tag with this name still follows, not that it belongs to this
    // element.
    if (lastEnd->second == m_text.npos || lastEnd->second < m_position)
        Fail(kXMLNoEndErr);
    return tag;
}

// Keeps the open elements in a vector instead of recursing, so deep nesting costs no call stack.
// The tag itself must have been taken already; for an empty tag there is nothing to skip.
void XMLDataReader::SkipToEndOf(const Tag& tag)
{
    std::vector<std::string_view> open;
    if (tag.kind == TagKind::kStart)
        open.push_back(tag.name);
    while (!open.empty()) {
        const Tag next = GetNextTag();
        if (next.kind == TagKind::kStart)
            open.push_back(next.name);
        if (next.kind != TagKind::kEnd)
            continue;
        // Ends must come in the reverse order of the starts: "<a><b></a>" fails here because "b"
        // is still open.
        if (next.name != open.back())
            Fail(kXMLMismatchErr);
        open.pop_back();
    }
}

std::string_view XMLDataReader::ReadElement()
{
    // This is the position and not the start of the tag, so text in front of the element is part
    // of the result.
    const uint32_t start = m_position;
    if (PeekTag().kind == TagKind::kEnd)
        Fail(kXMLMismatchErr);
    SkipToEndOf(GetNextTag());
    return std::string_view(m_text).substr(start, m_position - start);
}

// Only the beginning of the name is compared, for compatibility.
void XMLDataReader::ReadEndTag(std::string_view tagName)
{
    const uint32_t name = Find("</", m_position, kXMLNoEndErr) + 2;
    if (!std::string_view(m_text).substr(name).starts_with(tagName))
        Fail(kXMLNoEndErr);
    // The 1 stands for the ">". If the text ends right after the name, the sum is one too far,
    // hence the min.
    m_position = std::min(name + tagName.size() + 1, m_text.size());
}

// Children

std::string_view XMLDataReader::ReadChild(std::string_view tagName, Empty empty)
{
    const Tag tag = PeekTag();
    if (tag.name != tagName || tag.kind == TagKind::kEnd || (tag.kind == TagKind::kEmpty && empty == Empty::kHasBothTags))
        Fail(kXMLNoChildErr);
    GetNextTag();
    if (tag.kind == TagKind::kEmpty)
        return {};
    // A child holds text and no elements, so the first "</" must be its own end. With
    // "<Class>A</Class>" at 0, start is 7, end is 8 and the new position is 8 + 5 + 3 = 16.
    const uint32_t start = m_position, end = Find("</", start, kXMLNoEndErr);
    const std::string_view behind = std::string_view(m_text).substr(end + 2);
    if (!behind.starts_with(tagName) || !behind.substr(tagName.size()).starts_with('>'))
        Fail(kXMLNoEndErr);
    m_position = end + tagName.size() + 3;
    return std::string_view(m_text).substr(start, end - start);
}

std::string_view XMLDataReader::ReadTrimmed(std::string_view tagName)
{
    constexpr std::string_view kBlanks = " \t";
    const std::string_view text = ReadChild(tagName);
    // Blanks alone give an empty text. Line breaks are not removed.
    const size_t first = text.find_first_not_of(kBlanks);
    return first == text.npos ? std::string_view() : text.substr(first, text.find_last_not_of(kBlanks) - first + 1);
}

std::string_view XMLDataReader::ReadVal(std::string_view tagName)
{
    const std::string_view text = ReadChild(kXMLValueTag);
    ReadEndTag(tagName);
    return text;
}

// Converts the whole text, a decimal number without a sign. An empty text is 0.
template <class Number> static bool ToNumber(std::string_view text, Number* number)
{
    *number = 0;
    const char* const end = text.data() + text.size();
    const auto [last, err] = std::from_chars(text.data(), end, *number);
    // from_chars accepts a minus for signed types, hence the first check. It reports overflow as
    // an error, and last == end refuses text behind the number, as in "12a".
    return text.empty() || (text[0] != '-' && err == std::errc() && last == end);
}

int32_t XMLDataReader::ReadCount(std::string_view tagName)
{
    int32_t count;
    const std::string_view text = ReadChild(tagName, Empty::kHasBothTags);
    // With the digits checked first, just overflow is left for ToNumber to refuse: 2147483648
    // gives kCorruptErr, "-1" or " 1" gives kXMLBadValueErr.
    if (text.find_first_not_of("0123456789") != text.npos)
        Fail(kXMLBadValueErr);
    return ToNumber(text, &count) ? count : (OrThrow(kCorruptErr), 0);
}

uint32_t XMLDataReader::ReadNumLevels()
{
    uint32_t levels;
    return ToNumber(ReadTrimmed("NumLevels"), &levels) ? levels : (Fail(kXMLBadValueErr), 0);
}

std::string XMLDataReader::ReadClassName() { return PlainFromXML(ReadTrimmed("Class")); }

std::array<uint16_t, 4> XMLDataReader::ReadLibVersion()
{
    std::array<uint16_t, 4> version = {};
    std::string_view text = ReadTrimmed("Version");
    for (uint16_t& part : version) {
        const size_t point = text.find('.');
        const bool isLast = &part == &version.back();
        // A point must follow the first three parts but not the fourth, so "1.2.3" and "1.2.3.4.5"
        // both fail. A part above 65535 fails too; an empty part is 0.
        if ((point == text.npos) != isLast || !ToNumber(text.substr(0, point), &part))
            Fail(kXMLBadValueErr);
        text.remove_prefix(isLast ? 0 : point + 1);
    }
    return version;
}

// Wrappers

bool XMLDataReader::OpenVariantWrappers(uint32_t* depth)
{
    *depth = 0;
    for (;;) {
        // The tag of the value stays unread, and *depth tells the caller how many wrappers to
        // close behind it.
        if (PeekTag().name != "JqVariant")
            return false;
        if (GetNextTag().kind != TagKind::kStart) {
            if (*depth == 0)
                Fail(kXMLMismatchErr);
            // The innermost wrapper ended where a value could have begun. Its end is already
            // taken, so one less is closed here, and the caller has none left to close.
            CloseVariantWrappers(*depth - 1);
            return true;
        }
        ReadLabel();
        ++*depth;
    }
}

void XMLDataReader::CloseVariantWrappers(uint32_t depth)
{
    for (; depth; depth--) {
        const Tag tag = GetNextTag();
        if (tag.kind != TagKind::kEnd || tag.name != "JqVariant")
            Fail(kXMLMismatchErr);
    }
}

// Values

struct XMLDataReader::Nesting {
    explicit Nesting(XMLDataReader& reader) : levels(reader.m_nesting)
    {
        // Checked before counting: if the constructor throws, the destructor doesn't run, and the
        // count must still be the old one.
        if (levels >= kMaxXMLLevels)
            OrThrow(kCorruptErr);
        levels++;
    }
    ~Nesting() { levels--; }
    int32_t& levels;
};

void XMLDataReader::ReadData(const TDR& type, void* data, OrNull<const void*> variantTemplate)
{
    const Nesting nesting(*this);
    WithStackLeft([&] { ReadWrapped(type, data, variantTemplate); });
}

void XMLDataReader::ReadWrapped(const TDR& type, void* data, OrNull<const void*> variantTemplate)
{
    uint32_t wrappers;
    // Wrappers are accepted whatever the type is, so a value written as a variant can be read as
    // its plain type. If there is no value inside, a datum that isn't a variant stays unchanged.
    if (OpenVariantWrappers(&wrappers)) {
        if (type.IsJqVariant())
            OrThrow(CopyJqVariant(nullptr, static_cast<JqVariant**>(data), nullptr));
        return;
    }
    if (type.GetTypeCode() == kTCJqVariant) {
        ReadVariant(static_cast<JqVariant**>(data), variantTemplate ? *static_cast<JqVariant* const*>(variantTemplate) : nullptr);
    } else {
        if (XMLElementName(type) == kXMLDefaultTag) {
            DBG_REPORT(kDWarnInternal, "reading unexpected type (" << DbgFmtHex(type.GetTypeCode()) << ")");
            Fail(kXMLUnreadableErr);
        }
        const Tag tag = FindFirstTag();
        // Read to get past it; the text of the label isn't used.
        ReadLabel();
        if (!XMLElementFits(tag.name, type))
            Fail(kXMLMismatchErr);
        ReadValue(tag.name, type, data);
    }
    // ReadValue must have moved behind the value's end tag, because the next tag has to be the end
    // of a wrapper.
    CloseVariantWrappers(wrappers);
}

static MgErr ReadXMLText(OrNull<LStrHandle> text, const TDR& type, void* datum, OrNull<const void*> variantTemplate, OrNull<const JQContext*> context)
{
    return CodeOf([&] {
        const std::string_view bytes(reinterpret_cast<const char*>(LHStrBuf(text)), LHStrLen(text));
        XMLDataReader(bytes, context).ReadData(type, datum, variantTemplate);
    });
}

MgErr UnFlattenJQXML(LStrHandle text, const TDR& type, OrNull<void*> datum, OrNull<const void*> variantTemplate,
                     OrNull<const JQContext*> context)
{
    if (!text)
        return kXMLNoTextErr;
    TempDatum temporary;
    // Checking also needs a place to read into, so a temporary datum takes the values.
    if (!datum) {
        temporary.Init(type);
        if (!temporary.GetData())
            return kMemErr;
    }
    const MgErr err = ReadXMLText(text, type, datum ? datum : temporary.GetData(), variantTemplate, context);
    // Reading may have stopped halfway, so the datum is deflated and gets its default value. If
    // that fails too, the later error is returned instead of the first.
    if (err && datum) {
        type.DeflateDatum(datum, true);
        if (const MgErr defaultErr = type.InflateDefData(datum, kForNewDatum, kClearsFirst))
            return defaultErr;
    }
    return err;
}
