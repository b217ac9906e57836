/*
 * Holds an address as a kind plus a list of steps, and converts it to and from text. The parser
 * first splits a text into tokens, from which the constructor makes unquoted segments; toWString
 * goes the other way, writing the prefix of the kind and quoting names again where needed. The
 * first step has no separator because the prefix already supplies what stands before it. The
 * methods that add steps call setFirst to keep this true.
 */
#include "hyx/KavloURL.h"
#include "hyx/KavloURLParser.h"
#include <utility>

namespace fq::hyx {

using kurlparse::kQuote;

static constexpr char kKavloURLFile[] = "fq/hyx/KavloURL";

// Segments

static char16_t CheckedSeparator(char16_t separator, int32_t line)
{
    if (separator && separator != kurlparse::kSlash && separator != kurlparse::kDot)
        throw exception::SyntaxError(WString(1, separator), kKavloURLFile, line);
    return separator;
}

KavloURL::Segment::Segment(const WString& name, char16_t separator)
    : m_name(name), m_separator(CheckedSeparator(separator, 662)), m_parent(false), m_first(!separator)
{
    if (name.empty())
        throw exception::SyntaxError(name, kKavloURLFile, 665);
}

KavloURL::Segment::Segment(char16_t separator)
    : m_separator(CheckedSeparator(separator, 676)), m_parent(true), m_first(!separator)
{
}

const WString& KavloURL::Segment::getName() const
{
    if (m_parent)
        throw exception::SyntaxError(WString(), kKavloURLFile, 706);
    return m_name;
}

// Keeps the flag and the separator in agreement: a segment is the first one exactly when its
// separator is 0.
void KavloURL::Segment::setFirst(bool first)
{
    m_first = first;
    if (first)
        m_separator = 0;
    else if (!m_separator)
        m_separator = kurlparse::kSlash;
}

// Addresses

KavloURL::KavloURL(OrNull<const char16_t*> textOrNone) : KavloURL(WString(textOrNone)) {}

KavloURL::KavloURL(const WString& textOrNone) : m_kind(KindOf(textOrNone.c_str()))
{
    std::vector<kurlparse::Token> tokens;
    // An address that ends early, such as one with a machine but no process, also passes and just
    // gives fewer segments.
    if (!kurlparse::IsValid(kurlparse::Parse(textOrNone.view(), &tokens)))
        throw exception::SyntaxError(textOrNone, kKavloURLFile, 149);
    for (const auto& [name, separator] : tokens) {
        // A quoted '..' still has its quotes here, so it becomes an ordinary name and not a step
        // up.
        if (name == u"..")
            m_segments.push_back(Segment(separator));
        else if (name.starts_with(kQuote))
            m_segments.push_back(Segment(UnquoteKavloName(name.begin(), name.end()), separator));
        else
            m_segments.push_back(Segment(WString(name.begin(), name.end()), separator));
    }
}

KavloURL::KavloURL(const Segment* first, const Segment* last, Kind kind)
{
    setKind(kind);
    for (; first != last; ++first)
        m_segments.push_back(*first);
    // The range may start in the middle of another address, where its first step still has a
    // separator.
    if (size())
        m_segments.begin()->setFirst(true);
}

void KavloURL::swap(KavloURL& other) noexcept
{
    m_segments.swap(other.m_segments);
    std::swap(m_kind, other.m_kind);
}

void KavloURL::setKind(Kind kind)
{
    if (!kind)
        throw exception::InvalidArgument(kKavloURLFile, 528);
    m_kind = kind;
}

void KavloURL::removeLast()
{
    if (size())
        m_segments.erase(m_segments.end() - 1);
}

void KavloURL::appendSegment(const Segment& segment)
{
    if (segment.isParent())
        throw exception::SyntaxError(WString(), kKavloURLFile, 409);
    if (size() && !segment.getSeparator())
        throw exception::SyntaxError(WString(), kKavloURLFile, 412);
    m_segments.push_back(segment);
    // A segment added to an empty address loses its separator here.
    m_segments.back().setFirst(size() == 1);
}

void KavloURL::append(const KavloURL& relative, char16_t separator)
{
    // Works on a copy and swaps at the end, so an exception leaves this address unchanged, and an
    // address can be appended to itself.
    KavloURL result(*this);
    for (const Segment& segment : relative) {
        // A step up cancels the last step where possible: \a\b with ..\c appended gives \a\c.
        // Otherwise the ".." itself is added as a segment.
        if (segment.isParent() && result.GoUp())
            continue;
        result.m_segments.push_back(segment);
        Segment& added = result.m_segments.back();
        if (segment.isFirst())
            added.m_separator = CheckedSeparator(separator, __LINE__);
        // Runs after the separator is assigned, because it clears the separator if the result was
        // empty and replaces a 0 by a backslash if it wasn't.
        added.setFirst(result.size() == 1);
    }
    swap(result);
}

// Removes the last segment. Returns false if the step up must be written into the address because the parent
// isn't known.
bool KavloURL::GoUp()
{
    // With no steps left, a step up is dropped for the two machine kinds but recorded for a rooted
    // or relative address.
    if (!size())
        return m_kind == kNetwork || m_kind == kLocalMachine;
    // A rooted address keeps at most one leading "..", which is all the parser accepts there; a
    // relative one collects as many as it is given.
    if (m_segments.back().isParent())
        return m_kind == kRooted;
    removeLast();
    return true;
}

WString KavloURL::toWString() const
{
    WString text(KindToString(m_kind));
    for (const Segment& segment : *this) {
        if (segment.getSeparator())
            text.append(1, segment.getSeparator());
        // The machine name is written without quotes, because the parser allows dots in it but no
        // quotes.
        bool isMachine = m_kind == kNetwork && segment.isFirst();
        text.append(segment.isParent() ? WString(u"..") : isMachine ? segment.getName() : QuoteKavloName(segment.getName(), true));
    }
    return text;
}

fq::hyx::KavloURL::Kind KavloURL::KindOf(const char16_t* text)
{
    // Each character is read only if the one before it was a backslash, so a short text is never
    // read past its terminating zero.
    if (text[0] != kurlparse::kSlash)
        return kRelative;
    if (text[1] != kurlparse::kSlash)
        return kRooted;
    return text[2] == kurlparse::kDot ? kLocalMachine : kNetwork;
}

const char16_t* KavloURL::KindToString(Kind kind)
{
    switch (kind) {
    case kNetwork: return u"\\\\";
    case kLocalMachine: return u"\\\\.\\";
    case kRooted: return u"\\";
    case kRelative: return u"";
    default: return u"ERROR";
    }
}

bool IsValidKavloURL(const WString& text) { return kurlparse::IsValid(kurlparse::Parse(text.view(), nullptr)); }

// Names

WString QuoteKavloName(const WString& name, bool addQuotes)
{
    if (name.find_first_of(kurlparse::kSpecial) == WString::npos)
        return name;
    // The flag serves as a count of 0 or 1 quotes. With it set, it's becomes 'it''s'; without it,
    // the inner quote is still doubled.
    WString quoted(addQuotes, kQuote);
    for (char16_t c : name)
        quoted.append(c == kQuote ? 2 : 1, c);
    return quoted.append(addQuotes, kQuote);
}

WString UnquoteKavloName(const char16_t* first, const char16_t* last)
{
    WString name;
    bool quoted = false;
    for (; first != last; ++first) {
        if (*first != kQuote)
            name.append(1, *first);
        else if (quoted && first + 1 != last && first[1] == kQuote)
            name.append(1, *first++);
        else
            quoted = !quoted;
    }
    return name;
}

}  // namespace fq::hyx
