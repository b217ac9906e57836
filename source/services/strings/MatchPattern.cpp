#include "services/strings/MatchPattern.h"
#include "core/DebugStream.h"
#include "services/strings/StringPieces.h"
#include "text/strings/CString.h"
#include "text/strings/StringFmtPrint.h"
#include <algorithm>
#include <bitset>
#include <cstring>
#include <new>
#include <string>
#include <vector>

CharacterClass LexClass(uint8_t c)
{
    if (c >= 128)
        return kNoClass;
    if (c < 32 || c == 127)
        return c >= 9 && c <= 13 ? kSpaceClass : kControlClass;
    return c == ' '               ? kSpaceClass
           : IsDigit(c)           ? kDigitClass
           : c >= 'A' && c <= 'Z' ? kUpperClass
           : c >= 'a' && c <= 'z' ? kLowerClass
                                  : kPunctClass;
}

namespace {

// A compiled pattern is a string of bytes that ends with 0. Each item has a code, with the quantifier in its low bits. The code of a
// literal is followed by the literal's byte, that of a set by the number of the set's bytes + 1 and then these bytes.
enum PatternCode : uint8_t { kEnd = 0, kAtTextEnd = ' ', kAny = '(', kSet = '0', kAnchored = 'X', kLiteral = '`' };
enum Quantifier : uint8_t { kOnce = 0, kZeroOrMore = 1, kOneOrMore = 2, kZeroOrOne = 4, kQuantifiers = 7 };

using Bytes = std::bitset<256>;

bool IsRange(uint8_t first, uint8_t last)
{
    const CharacterClass kind = LexClass(first);
    return kind >= kDigitClass && kind <= kLowerClass && kind == LexClass(last) && first <= last;
}

void AddRange(Bytes& set, uint8_t first, uint8_t last)
{
    for (int32_t c = first; c <= last; c++)
        set.set(size_t(c));
}

// -- Compiling

// An escaped dash is a member of the set, never the sign of a range.
struct SetMember {
    uint8_t c;
    bool isDash;
};

Bytes ReadMembers(const uint8_t** cursor, const uint8_t* end)
{
    std::vector<SetMember> members;
    while (*cursor < end && **cursor != ']') {
        const bool isDash = **cursor == '-';
        members.push_back({ParseEscapeChar(cursor, end), isDash});
    }
    *cursor += *cursor < end;
    Bytes set;
    for (size_t i = 0; i < members.size(); i++) {
        const bool isRange = i + 2 < members.size() && members[i + 1].isDash && IsRange(members[i].c, members[i + 2].c);
        AddRange(set, members[i].c, members[isRange ? i + 2 : i].c);
        i += isRange ? 2 : 0;
    }
    return set;
}

// Writes ranges first and the dash last, so that no member is read as part of a range. The result always fits its count, which is one byte.
std::string WriteMembers(const Bytes& set)
{
    std::string text, others;
    for (int32_t c = 0; c < 256; c++) {
        if (!set[size_t(c)] || c == '-')
            continue;
        int32_t last = c;
        while (last < 255 && set[size_t(last) + 1] && IsRange(uint8_t(c), uint8_t(last + 1)))
            last++;
        if (last > c + 1) {
            text += {char(c), '-', char(last)};
            c = last;
        } else
            others += char(c);
    }
    // '^' and '~' would invert the set if they came first.
    std::ranges::stable_partition(others, [](char c) { return c != '^' && c != '~'; });
    text += others;
    return set['-'] ? text + '-' : text;
}

std::string CompileSet(const uint8_t** cursor, const uint8_t* end)
{
    std::string text;
    if (*cursor < end && (**cursor == '^' || **cursor == '~'))
        text = char(*(*cursor)++);
    const Bytes set = ReadMembers(cursor, end);
    std::string members = WriteMembers(set);
    if (text.empty() && !members.empty() && (members[0] == '^' || members[0] == '~'))
        members = '~' + WriteMembers(~set);
    text += members;
    return std::string{char(kSet), char(text.size() + 1)} + text;
}

Quantifier QuantifierOf(uint8_t c) { return c == '*' ? kZeroOrMore : c == '+' ? kOneOrMore : c == '?' ? kZeroOrOne : kOnce; }

std::string Compile(const uint8_t* cursor, const uint8_t* const end)
{
    std::string code;
    if (cursor < end && *cursor == '^') {
        code += char(kAnchored);
        cursor++;
    }
    size_t item = std::string::npos;  // start of the last item that can take a quantifier
    while (cursor < end) {
        const uint8_t c = *cursor;
        if (const Quantifier quantifier = QuantifierOf(c); quantifier && item != code.npos) {
            code[item] = char(code[item] | quantifier);
            item = code.npos;
            cursor++;
            continue;
        }
        if (c == '$' && cursor + 1 == end) {
            code += char(kAtTextEnd);
            break;
        }
        item = code.size();
        if (c == '.') {
            code += char(kAny);
            cursor++;
        } else if (c == '[') {
            cursor++;
            code += CompileSet(&cursor, end);
        } else
            code += {char(kLiteral), char(ParseEscapeChar(&cursor, end))};
    }
    return code + char(kEnd);
}

// -- Matching

struct Item {
    Bytes bytes;
    Quantifier quantifier = kOnce;
    bool isTextEnd = false;
};

struct Pattern {
    explicit Pattern(OrNull<LStrHandle> compiled);

    std::vector<Item> items;
    bool isAnchored = false;
};

Bytes ReadSet(const uint8_t* text, size_t length)
{
    const uint8_t first = length ? *text : 0;
    const bool isInverse = first == '^' || first == '~';
    Bytes set;
    for (size_t i = isInverse; i < length; i++) {
        const bool isRange = i + 2 < length && text[i + 1] == '-' && IsRange(text[i], text[i + 2]);
        AddRange(set, text[i], text[isRange ? i + 2 : i]);
        i += isRange ? 2 : 0;
    }
    if (isInverse)
        set.flip();
    for (size_t c = 0; c < 32 && first == '^'; c++)
        set.reset(c);
    return set;
}

// Accepts any contents: a pattern that is cut off ends where its handle ends.
Pattern::Pattern(OrNull<LStrHandle> compiled)
{
    const uint8_t* cursor = LHStrBuf(compiled);
    const uint8_t* const end = cursor + LHStrLen(compiled);
    if (cursor < end && *cursor == kAnchored) {
        isAnchored = true;
        cursor++;
    }
    while (cursor < end && *cursor != kEnd) {
        Item item;
        const uint8_t code = *cursor++;
        item.quantifier = Quantifier(code & kQuantifiers);
        const uint8_t kind = code & ~kQuantifiers;
        if (kind == kAny)
            item.bytes.set();
        else if (kind == kAtTextEnd)
            item.isTextEnd = true;
        else if (cursor < end && kind == kLiteral)
            item.bytes.set(*cursor++);
        else if (cursor < end && kind == kSet) {
            const size_t count = *cursor++;  // the stored count is one too high
            const size_t length = std::min(count - (count > 0), size_t(end - cursor));
            item.bytes = ReadSet(cursor, length);
            cursor += length;
        }
        items.push_back(item);
    }
}

class Matcher {
public:
    Matcher(const Pattern& pattern, const uint8_t* text, int32_t length) : m_items(pattern.items), m_text(text), m_length(length) {}

    int32_t MatchAt(int32_t start);  // returns the end of the match, or -1

private:
    // A repeated item that can be shortened: its match may end anywhere from `last` down to `first`.
    struct Choice {
        uint32_t item;
        int32_t first, last;
    };

    bool Has(const Item& item, int32_t at) const { return at < m_length && item.bytes[m_text[at]]; }
    void Repeat(uint32_t item, int32_t at);
    bool GoBack(uint32_t* item, int32_t* at);
    bool WasTried(uint32_t item, int32_t at) const { return !m_tried.empty() && m_tried[Place(item, at)]; }
    size_t Place(uint32_t item, int32_t at) const { return size_t(item) * (size_t(m_length) + 1) + size_t(at); }
    void RememberTries();

    const std::vector<Item>& m_items;
    const uint8_t* m_text;
    int32_t m_length;
    std::vector<Choice> m_choices;
    // Some patterns return to the same place in the text on exponentially many ways, and the rest of the pattern fails there each time. So
    // after many tries the matcher remembers every place where an item has failed.
    std::vector<bool> m_tried;
    int32_t m_tries = 0;
};

void Matcher::RememberTries()
{
    const uint64_t places = uint64_t(m_items.size()) * (uint64_t(m_length) + 1);
    if (places > uint64_t(INT32_MAX))
        throw std::bad_alloc();
    m_tried.resize(size_t(places));
}

void Matcher::Repeat(uint32_t index, int32_t at)
{
    const Item& item = m_items[index];
    int32_t last = at;
    if (item.quantifier == kZeroOrOne)
        last += Has(item, at);
    else
        while (!WasTried(index, last) && Has(item, last))
            last++;
    m_choices.push_back({index, at + (item.quantifier == kOneOrMore), last});
}

// Returns to the latest choice that has an end left to try. Returns false if there is none.
bool Matcher::GoBack(uint32_t* item, int32_t* at)
{
    constexpr int32_t kManyTries = 10000;
    while (!m_choices.empty()) {
        Choice& choice = m_choices.back();
        if (choice.last < choice.first) {
            m_choices.pop_back();
            continue;
        }
        *item = choice.item + 1;
        *at = choice.last--;
        if (m_tries < kManyTries) {
            m_tries++;
            return true;
        }
        if (m_tried.empty())
            RememberTries();
        if (!m_tried[Place(choice.item, *at)]) {
            m_tried[Place(choice.item, *at)] = true;
            return true;
        }
    }
    return false;
}

int32_t Matcher::MatchAt(int32_t at)
{
    m_choices.clear();
    for (uint32_t i = 0; i < m_items.size();) {
        const Item& item = m_items[i];
        bool goesOn = false;
        if (item.isTextEnd)
            goesOn = at == m_length;
        else if (item.quantifier == kOnce)
            goesOn = Has(item, at++);
        else
            Repeat(i, at);  // the longest match is tried first
        if (goesOn)
            i++;
        else if (!GoBack(&i, &at))
            return -1;
    }
    return at;
}

}  // namespace

MgErr MakePattern(int32_t length, const uint8_t* pattern, LStrHandle* compiled)
{
    if (!compiled) {
        DBG_REPORT(kDWarnInternal, "MakePat: no result ptr?");
        return kArgErr;
    }
    const std::string code = Compile(pattern, pattern + std::max(length, 0));
    return LStrFromPtr(compiled, int32_t(code.size()), code.data());
}

static bool FindMatch(OrNull<LStrHandle> compiled, int32_t length, const uint8_t* text, int32_t* start, int32_t* end)
{
    const Pattern pattern(compiled);
    Matcher matcher(pattern, text, length);
    const bool startsPlain = !pattern.items.empty() && !pattern.items[0].isTextEnd && pattern.items[0].quantifier == kOnce;
    for (; *start < length; ++*start) {
        if (!startsPlain || pattern.items[0].bytes[text[*start]])
            if ((*end = matcher.MatchAt(*start)) >= 0)
                return true;
        if (pattern.isAnchored)
            break;
    }
    return false;
}

static bool IsIn(const uint8_t* text, OrNull<const void*> piece, bool byReference)
{
    return piece && !byReference && LiesIn(text, *static_cast<const LStrHandle*>(piece));
}

MgErr MatchPattern(OrNull<LStrHandle> compiled, int32_t length, const uint8_t* text, int32_t offset, OrNull<void*> before, OrNull<void*> match,
                   OrNull<void*> after, OrNull<int32_t*> offsetPast, int32_t byReference)
{
    enum { kBefore = 1, kMatch = 2, kAfter = 4 };
    length = std::max(length, 0);
    int32_t start = std::max(offset, 0), end = -1;
    const bool isFound = FindMatch(compiled, length, text, &start, &end);
    if (offsetPast)
        *offsetPast = isFound ? end : -1;
    if (!isFound)
        start = end = length;
    std::string copy;
    if (IsIn(text, before, byReference & kBefore) || IsIn(text, match, byReference & kMatch) || IsIn(text, after, byReference & kAfter)) {
        copy.assign(reinterpret_cast<const char*>(text), size_t(length));
        text = reinterpret_cast<const uint8_t*>(copy.data());
    }
    MgErr err = before ? StoreRestOfString(start, text, before, byReference & kBefore) : kNoErr;
    if (!err && match)
        err = StoreRestOfString(end - start, text + start, match, byReference & kMatch);
    if (!err && after)
        err = StoreRestOfString(length - end, text + end, after, byReference & kAfter);
    return err;
}
