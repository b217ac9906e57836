#include "services/strings/RegularExpressions.h"
#include "config/Settings.h"
#include "core/memory/MemoryManager.h"
#include "exec/systems/EContext.h"
#include "platform/Clock.h"
#include "services/strings/StringPieces.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <bitset>
#include <cctype>
#include <charconv>
#include <cstring>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>
#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

constinit uint64_t gMostRegExpSteps = 50'000'000;

namespace {

int32_t MatchLimit()  // below 1 if there is no limit
{
    static const int32_t S_limit = ReadSetting("RegExpMatchLimit");
    return S_limit;
}

template <auto release> struct Release {
    template <class T> void operator()(T* object) const { release(object); }
};

bool HasZero(std::string_view text) { return text.find('\0') != text.npos; }

// Limits the work of a search. The library's own limit starts again at each place of the text, and ignores how far a step moves. Counting
// here makes a search almost half as long again, so it is only done when needed.
class Steps {
public:
    // Counts steps instead of time, so that the result doesn't depend on how busy the machine is.
    void Allow(size_t textSize) { m_left = gMostRegExpSteps + 250 * uint64_t(textSize); }
    // The library calls this before each item of the pattern.
    static int Count(pcre2_callout_block* block, void* steps) { return static_cast<Steps*>(steps)->GoTo(block->current_position); }

private:
    int GoTo(size_t place)
    {
        constexpr size_t kCharactersInStep = 32;  // passing over so many characters costs one step
        const uint64_t cost = 1 + (place > m_place ? place - m_place : 0) / kCharactersInStep;
        m_place = place;
        if (cost > m_left || (++m_count % 0x1000 == 0 && IsCurrentClumpStopped()))
            return PCRE2_ERROR_MATCHLIMIT;
        m_left -= cost;
        return 0;
    }

    uint64_t m_left = 0;
    size_t m_place = 0;
    uint32_t m_count = 0;
};

// Counting steps is slow, so searches begin without it: they run for a few places of the text at a time, and count only once the time
// allowed here is used up.
class Pace {
public:
    void Begin(size_t textSize)
    {
        m_runs = 0;
        m_allowed = 2 * fqTimestampFreq() + textSize * fqTimestampFreq() / 1'000'000;
    }
    bool IsLeft()  // call before each run
    {
        if (!m_runs++)
            return true;  // most searches need only one run
        const uint64_t now = fqTimestamp64();
        if (m_runs == 2)
            m_begin = now;
        return now - m_begin <= m_allowed && !IsCurrentClumpStopped();
    }

private:
    uint32_t m_runs = 0;
    uint64_t m_begin = 0, m_allowed = 0;
};

// A character that the library names, in lower or upper case: it doesn't say whether the case matters.
class KnownCharacter {
public:
    KnownCharacter() = default;
    explicit KnownCharacter(uint32_t character) : m_lower(char(std::tolower(int(character)))), m_upper(char(std::toupper(int(character)))) {}

    // Returns the character's next place, or npos. Takes no longer if only one case is in the text.
    size_t FindIn(std::string_view text, size_t place) const
    {
        if (m_lower == m_upper)
            return text.find(m_lower, place);
        for (size_t size = 256; place < text.size(); place += size, size *= 2) {
            const std::string_view part = text.substr(place, size);
            if (const size_t found = std::min(part.find(m_lower), part.find(m_upper)); found != part.npos)
                return place + found;
        }
        return text.npos;
    }

private:
    char m_lower = 0, m_upper = 0;
};

// Where a match can begin, and what it needs. The library looks for that as well, but searches all the remaining text again in each run.
class Starts {
public:
    void Learn(const pcre2_code* code, std::string_view pattern, bool caseInsensitive);
    // Returns the next possible start, or npos. At `begin`, where the search began, the rest of a line counts as a line.
    size_t Find(std::string_view text, size_t place, size_t begin) const
    {
        if (m_plain)
            return text.find(*m_plain, place);
        if (m_first)
            return m_first->FindIn(text, place);
        if (m_areLines)
            return place == begin ? place : EndOfLine(text, place - 1);
        if (!m_hasSet)
            return place;
        while (place < text.size() && !m_set[uint8_t(text[place])])
            place++;
        return place < text.size() ? place : text.npos;
    }
    // Returns the next place of a character that every match has, or npos. Returns `place` if no such character is known.
    size_t FindNeeded(std::string_view text, size_t place) const { return m_needed ? m_needed->FindIn(text, place) : place; }

private:
    static size_t EndOfLine(std::string_view text, size_t place)
    {
        const size_t end = text.find('\n', place);
        return end == text.npos ? end : end + 1;
    }

    std::optional<char> m_plain;
    std::optional<KnownCharacter> m_first, m_needed;
    std::bitset<256> m_set;  // the characters with which a match can begin
    bool m_hasSet = false, m_areLines = false;
};

// Returns true if every match begins with the first character of the pattern.
bool BeginsPlainly(std::string_view pattern)
{
    if (pattern.empty() || std::string_view("\\^$.[|()?*+{").find(pattern[0]) != pattern.npos || pattern.find('|') != pattern.npos)
        return false;
    // With these, the character may be left out. The last three stand for nothing: what follows them may still belong to the character.
    constexpr const char* kMayLeaveOut[] = {"?", "*", "{", "\\E", "\\Q", "(?#"};
    return std::ranges::none_of(kMayLeaveOut, [=](const char* next) { return pattern.substr(1).starts_with(next); });
}

void Starts::Learn(const pcre2_code* code, std::string_view pattern, bool caseInsensitive)
{
    const auto ask = [=](uint32_t what) {
        uint32_t answer = 0;
        pcre2_pattern_info(code, what, &answer);
        return answer;
    };
    if (BeginsPlainly(pattern) && !caseInsensitive)
        m_plain = pattern[0];
    const uint32_t kind = ask(PCRE2_INFO_FIRSTCODETYPE);
    m_areLines = kind == 2;
    if (kind == 1)
        m_first = KnownCharacter(ask(PCRE2_INFO_FIRSTCODEUNIT));
    if (ask(PCRE2_INFO_LASTCODETYPE))
        m_needed = KnownCharacter(ask(PCRE2_INFO_LASTCODEUNIT));
    const uint8_t* bits = nullptr;
    pcre2_pattern_info(code, PCRE2_INFO_FIRSTBITMAP, &bits);
    m_hasSet = bits;
    for (size_t i = 0; bits && i < m_set.size(); i++)
        m_set[i] = bits[i / 8] >> i % 8 & 1;
}

}  // namespace

class RegExpression {
public:
    MgErr Compile(std::string_view pattern, bool caseInsensitive = false, bool multiline = false);
    void BeginSearch(size_t textSize)  // call once, before all matches of a search
    {
        m_isCounting = false;
        m_placesAtOnce = m_looksFar ? std::min<size_t>(PlacesFor(textSize), 1024) : 1 << 16;
        m_pace.Begin(textSize);
        m_steps.Allow(textSize);
    }
    // Returns kNoErr without a match as well; the offsets are then -1.
    MgErr Match(std::string_view subject, int32_t start, bool isSoundUtf8 = false);
    bool IsFoundIn(std::string_view subject)
    {
        BeginSearch(subject.size());
        return Run(subject, 0, 0) >= 0;
    }

    size_t GroupCount() const { return m_offsets.size() / 2 - 1; }
    const std::vector<int32_t>& Offsets() const { return m_offsets; }
    uint32_t LookBehind() const;  // how many bytes in front of a match can affect it
    bool HasLongCharacters() const;  // true if the pattern asks for UTF-8

private:
    using Code = std::unique_ptr<pcre2_code, Release<pcre2_code_free>>;

    Code CompileWith(uint32_t options, int32_t* error) const
    {
        size_t place = 0;
        return Code(pcre2_compile(reinterpret_cast<PCRE2_SPTR>(m_pattern.data()), m_pattern.size(), m_options | options, error, &place, nullptr));
    }
    uint32_t AllOptions() const
    {
        uint32_t options = 0;
        pcre2_pattern_info(m_code.get(), PCRE2_INFO_ALLOPTIONS, &options);
        return options;
    }
    // Number of places to try in one run. Even if each of them looks at all the text that follows, the run is over soon.
    static size_t PlacesFor(size_t textSize) { return (1 << 26) / (textSize + 1) + 1; }
    struct Place {
        size_t begin, start;  // where the search began, and where it continues
        size_t needed = 0;    // next place of a character that every match has
    };
    bool FindStart(std::string_view subject, Place* at) const;
    int32_t Run(std::string_view subject, size_t start, uint32_t options);
    int32_t RunCounting(std::string_view subject, size_t start, uint32_t options);
    int32_t RunCode(const Code& code, std::string_view subject, size_t start, uint32_t options) const
    {
        return pcre2_match(code.get(), reinterpret_cast<PCRE2_SPTR>(subject.data()), subject.size(), start, options, m_match.get(), m_limits.get());
    }

    std::string m_pattern;
    uint32_t m_options = 0;
    Code m_code, m_countingCode;
    bool m_isAnchored = false;
    bool m_canGoOn = false;  // a search may be continued from any place, with the same result
    bool m_looksFar = true;  // a match at one place may have to look at all the text that follows
    Starts m_starts;
    bool m_isCounting = false;
    size_t m_placesAtOnce = 1;
    Pace m_pace;
    std::unique_ptr<pcre2_match_data, Release<pcre2_match_data_free>> m_match;
    std::unique_ptr<pcre2_match_context, Release<pcre2_match_context_free>> m_limits;
    std::vector<int32_t> m_offsets;
    Steps m_steps;
    uint32_t m_lookBehinds = 0;  // an upper limit of their number
};

static MgErr CompileError(int32_t code)
{
    constexpr int32_t kLastNumber = 44;
    const int32_t number = code - 100;
    if (code == PCRE2_ERROR_HEAP_FAILED)
        return kMemErr;
    return MgErr(number >= 1 && number <= kLastNumber ? kBadPatternErr - number : int32_t(kBadPatternErr));
}

// Returns true if the library's search for the start of a match would miss some. It does so for references to groups, and for a look-ahead
// at the beginning, such as "(ab|\1?)c" in "c" or "(?=b)a*b" in "a1ba".
static bool HidesStarts(std::string_view pattern)
{
    const auto isHarmless = [=](std::string_view group) {  // what follows "("
        if (!group.starts_with('?'))
            return !group.starts_with('*');
        const std::string_view kind = group.substr(std::min(group.find_first_not_of("^imnsxJU-", 1), group.size()));
        const bool setsOptions = kind.starts_with(':') || kind.starts_with(')');
        return setsOptions || group.find_first_of("!<>'|#") == 1 || (group.starts_with("?=") && BeginsPlainly(pattern));
    };
    for (size_t at = pattern.find_first_of("(\\"); at != pattern.npos; at = pattern.find_first_of("(\\", at + 1)) {
        const std::string_view next = pattern.substr(at + 1);
        if (pattern[at] == '(' ? !isHarmless(next) : next.find_first_of("0123456789gk") == 0)
            return true;
    }
    return false;
}

// Returns true if a group may be possessive, as in "(a)++".
static bool HasPossessiveGroup(std::string_view pattern)
{
    for (size_t at = pattern.find('+'); at != pattern.npos; at = pattern.find('+', at + 1)) {
        const size_t before = at ? pattern.find_last_not_of(" \t\n", at - 1) : pattern.npos;
        if (before != pattern.npos && std::strchr("*+?}", pattern[before]))
            return pattern.find(')') != pattern.npos;
    }
    return false;
}

// Returns the options that switch off optimizations where they have wrong results. With possessive groups the library assumes wrongly that
// ".*" is only worth trying where a line begins, as for "(.*?a?)++b" in "cb", or what follows an item, as for "[ab]?(A)?+a" in "a". It also
// assumes that "." matches none of the line ends that "\R" matches, so it doesn't find ".*\R" in "a\r".
static uint32_t OptionsForSafety(std::string_view pattern)
{
    const uint32_t ofGroups = HasPossessiveGroup(pattern) ? PCRE2_NO_DOTSTAR_ANCHOR | PCRE2_NO_AUTO_POSSESS : 0;
    const uint32_t ofLineEnds = pattern.find("\\R") == pattern.npos ? 0 : PCRE2_NO_AUTO_POSSESS;
    return ofGroups | ofLineEnds | (HidesStarts(pattern) ? PCRE2_NO_START_OPTIMIZE : 0);
}

MgErr RegExpression::Compile(std::string_view pattern, bool caseInsensitive, bool multiline)
{
    int32_t code = 0;
    const std::string_view used = pattern.substr(0, pattern.find('\0'));
    m_pattern = used;
    m_options = PCRE2_USE_OFFSET_LIMIT | OptionsForSafety(used) | (caseInsensitive ? PCRE2_CASELESS : 0) | (multiline ? PCRE2_MULTILINE : 0);
    m_code = CompileWith(0, &code);
    if (m_code && used.find("){0}") != used.npos && !used.starts_with("(*")) {
        // The library believes that "^" counts in a group that is left out, as in "(a|^b){0}c". An empty look-ahead in front prevents that.
        m_pattern.insert(0, "(?=)");
        m_options |= PCRE2_NO_START_OPTIMIZE;
        m_code = CompileWith(0, &code);
    }
    if (!m_code)
        return CompileError(code);
    m_isAnchored = AllOptions() & PCRE2_ANCHORED;
    m_canGoOn = used.find("(*") == used.npos && used.find("\\G") == used.npos;
    m_looksFar = used.find_first_of("*+{") != used.npos || HidesStarts(used);  // references to groups may be recursive
    m_starts.Learn(m_code.get(), used, caseInsensitive);
    for (const std::string_view begin : {"(?<=", "(?<!", "(?<*", "(*"})
        for (size_t at = used.find(begin); at != used.npos; at = used.find(begin, at + 1))
            m_lookBehinds++;
    m_match.reset(pcre2_match_data_create_from_pattern(m_code.get(), nullptr));
    m_limits.reset(pcre2_match_context_create(nullptr));
    if (!m_match || !m_limits)
        return kMemErr;
    pcre2_set_callout(m_limits.get(), Steps::Count, &m_steps);
    if (MatchLimit() > 0)
        pcre2_set_depth_limit(m_limits.get(), uint32_t(MatchLimit()));
    m_offsets.resize(2 * pcre2_get_ovector_count(m_match.get()));
    return kNoErr;
}

// The library only knows the longest look-behind. One look-behind inside another starts from where the outer one looks, so their lengths
// add up.
uint32_t RegExpression::LookBehind() const
{
    constexpr uint64_t kFarthest = 1 << 20;
    uint32_t count = 0;
    pcre2_pattern_info(m_code.get(), PCRE2_INFO_MAXLOOKBEHIND, &count);
    const uint64_t together = uint64_t(count) * std::max(m_lookBehinds, 1u) * (HasLongCharacters() ? 4 : 1);
    return uint32_t(std::min(together, kFarthest));
}

bool RegExpression::HasLongCharacters() const { return AllOptions() & PCRE2_UTF; }

int32_t RegExpression::RunCounting(std::string_view subject, size_t start, uint32_t options)
{
    int32_t error = 0;
    if (!m_countingCode && !(m_countingCode = CompileWith(PCRE2_AUTO_CALLOUT, &error)))
        return error == PCRE2_ERROR_HEAP_FAILED ? PCRE2_ERROR_NOMEMORY : PCRE2_ERROR_MATCHLIMIT;
    pcre2_set_offset_limit(m_limits.get(), PCRE2_UNSET);
    pcre2_set_match_limit(m_limits.get(), UINT32_MAX);
    return RunCode(m_countingCode, subject, start, options);
}

// Moves the search to the next place where a match can begin. Returns false if there is none.
bool RegExpression::FindStart(std::string_view subject, Place* at) const
{
    if (!m_canGoOn || at->start >= subject.size())
        return true;
    const bool isFirst = at->start == at->begin;
    at->start = m_starts.Find(subject, at->start, at->begin);
    if (at->start != subject.npos && (isFirst || at->needed < at->start))
        at->needed = m_starts.FindNeeded(subject, at->start);
    return at->start != subject.npos && at->needed != subject.npos;
}

int32_t RegExpression::Run(std::string_view subject, size_t start, uint32_t options)
{
    constexpr size_t kStepsAtOnce = 1 << 22, kFewer = 32, kFar = 1 << 16;
    const bool isOneRun = m_isAnchored || (!m_canGoOn && subject.size() < PlacesFor(subject.size()));
    if (!isOneRun && !m_canGoOn)
        return RunCounting(subject, start, options);
    for (Place at{start, start}; FindStart(subject, &at);) {
        m_isCounting = m_isCounting || !m_pace.IsLeft();
        // The library looks for the needed character in each run. If that is far away, one run is better, though counting makes it slower.
        if (m_isCounting || (!isOneRun && at.needed > at.start + kFar))
            return RunCounting(subject, at.start, options);
        const size_t last = isOneRun ? std::max(subject.size(), at.start) : at.start + m_placesAtOnce - 1;
        pcre2_set_offset_limit(m_limits.get(), last);
        pcre2_set_match_limit(m_limits.get(), uint32_t(kStepsAtOnce / (m_isAnchored ? 1 : last - at.start + 1)));
        const int32_t result = RunCode(m_code, subject, at.start, options);
        if (result == PCRE2_ERROR_MATCHLIMIT) {
            // One place has used up the limit. With fewer places in a run, each one gets a larger share.
            m_isCounting = isOneRun || m_placesAtOnce == 1;
            m_placesAtOnce = std::max<size_t>(m_placesAtOnce / kFewer, 1);
        } else if (result != PCRE2_ERROR_NOMATCH || last >= subject.size()) {
            return result;
        } else {
            at.start = last + 1;
        }
    }
    return PCRE2_ERROR_NOMATCH;
}

MgErr RegExpression::Match(std::string_view subject, int32_t start, bool isSoundUtf8)
{
    std::ranges::fill(m_offsets, -1);
    if (start < 0)
        return kBadPatternErr;
    const int32_t result = Run(subject, size_t(start), isSoundUtf8 ? PCRE2_NO_UTF_CHECK : 0);
    switch (result) {
    case PCRE2_ERROR_NOMATCH: return kNoErr;
    case PCRE2_ERROR_MATCHLIMIT:
    case PCRE2_ERROR_DEPTHLIMIT:
    case PCRE2_ERROR_HEAPLIMIT: return kMatchTooDeepErr;
    case PCRE2_ERROR_NOMEMORY: return kMemErr;
    }
    if (result < 0)
        return kBadPatternErr;
    const size_t* const found = pcre2_get_ovector_pointer(m_match.get());
    for (size_t i = 0; i < m_offsets.size(); i++)
        m_offsets[i] = found[i] == PCRE2_UNSET ? -1 : int32_t(found[i]);
    return kNoErr;
}

namespace {

MgErr StoreOffsets(const std::vector<int32_t>& offsets, Int32ArrayHandle* to)
{
    if (const MgErr err = DSSetHandleSizeOrNewHandle(to, uint32_t((offsets.size() + 1) * sizeof(int32_t))))
        return err;
    (**to)->count = int32_t(offsets.size());
    std::ranges::copy(offsets, (**to)->elements);
    return kNoErr;
}

std::string Escaped(std::string_view text)
{
    std::string escaped;
    for (const char c : text) {
        if (c && std::strchr(".?\\[]-~^+*$(){}|", c))
            escaped += '\\';
        escaped += c;
    }
    return escaped;
}

// -- Replacing

// Returns the text of the group that "${" names, or the characters as they stand if there is no such group.
std::string_view NumberedGroup(std::string_view* rest, const std::vector<std::string_view>& groups)
{
    const std::string_view whole = *rest;  // starts behind the dollar sign
    size_t end = whole.find_first_not_of("0123456789", 1);
    end = end == whole.npos ? whole.size() : end;
    uint32_t number = 0;
    const auto read = std::from_chars(whole.data() + 1, whole.data() + end, number);
    const bool isGroup = end < whole.size() && whole[end] == '}' && read.ec == std::errc() && number >= 1 && number <= groups.size();
    rest->remove_prefix(end + isGroup);
    return isGroup ? groups[number - 1] : std::string_view(whole.data() - 1, end + 1);
}

void ExpandReplaceString(std::string_view text, const std::vector<std::string_view>& groups, std::string* to)
{
    while (!text.empty()) {
        const char c = text[0];
        text.remove_prefix(1);
        if (c == '$' && !text.empty() && text[0] == '{')
            *to += NumberedGroup(&text, groups);
        else if (c == '$' && !text.empty() && text[0] >= '1' && text[0] <= '9' && size_t(text[0] - '0') <= groups.size()) {
            *to += groups[size_t(text[0] - '1')];
            text.remove_prefix(1);
        } else if (c == '\\') {
            *to += text.substr(0, 1);
            text.remove_prefix(std::min<size_t>(text.size(), 1));
        } else
            *to += c;
    }
}

// Replaces matches one after the other. Each search must see the replacements of earlier matches as far as the pattern looks back, so this
// much of the new text is copied in front of the text that is left. A single match needs no copy of the string, which may be long.
class Replacer {
public:
    Replacer(RegExpression& expression, std::string_view string, int32_t start)
        : m_expression(expression), m_string(string), m_hasLongCharacters(expression.HasLongCharacters()),
          m_window(expression.LookBehind() + (m_hasLongCharacters ? 8 : 2)), m_left(string.substr(size_t(start)))
    {
        expression.BeginSearch(string.size());
    }

    MgErr ReplaceNext(std::string_view replacement, bool* isFound);
    int32_t NextStart() const { return int32_t(m_begin + m_done.size()) + m_skipped; }
    // The part of the string from `begin` to `end` is replaced by `text`.
    struct Change {
        size_t begin, end;
        std::string text;
    };
    Change Result() &&
    {
        if (m_buffer.empty())
            return {m_begin, m_string.size() - m_left.size(), std::move(m_done)};
        return {m_begin, m_string.size(), std::move(m_done += m_left)};
    }

private:
    bool IsInsideCharacter(char c) const { return m_hasLongCharacters && (uint8_t(c) & 0xC0) == 0x80; }
    bool IsSoundUtf8(std::string_view context);
    size_t PutContextInFront();

    RegExpression& m_expression;
    const std::string_view m_string;
    const bool m_hasLongCharacters;
    const size_t m_window;
    size_t m_begin = 0;      // the string is unchanged in front of this place
    std::string m_done;      // the new text behind m_begin
    std::string m_buffer;    // empty until the second search
    std::string_view m_left; // not searched yet; a part of m_string, later of m_buffer
    bool m_hasSearched = false;
    std::optional<RegExpression> m_utf8;
    // 1 after an empty match at the end of the string, where the next search would start behind the end.
    int32_t m_skipped = 0;
};

// Checks only the text in front of the search, which may have new replacements. The library checks the whole text with each match.
bool Replacer::IsSoundUtf8(std::string_view context)
{
    if (!m_hasLongCharacters)
        return false;
    if (!m_utf8 && m_utf8.emplace().Compile("(*UTF)"))
        m_utf8.reset();
    return m_utf8 && m_utf8->IsFoundIn(context);
}

// Copies the end of the new text in front of the text that is left, and returns the size of the copy.
size_t Replacer::PutContextInFront()
{
    if (m_buffer.empty()) {
        m_buffer.reserve(m_window + m_left.size());
        m_buffer.assign(m_window, 0).append(m_left);
        m_left = std::string_view(m_buffer).substr(m_window);
    }
    size_t context = std::min(m_window, m_done.size());
    while (context && IsInsideCharacter(m_done[m_done.size() - context]))
        context--;
    std::copy_n(m_done.end() - ptrdiff_t(context), context, m_buffer.end() - ptrdiff_t(m_left.size() + context));
    return context;
}

MgErr Replacer::ReplaceNext(std::string_view replacement, bool* isFound)
{
    *isFound = false;
    if (m_skipped)
        return kNoErr;
    const bool isFirst = !std::exchange(m_hasSearched, true);
    const size_t context = isFirst ? m_string.size() - m_left.size() : PutContextInFront();
    const std::string_view subject(m_left.data() - context, context + m_left.size());
    if (const MgErr err = m_expression.Match(subject, int32_t(context), !isFirst && IsSoundUtf8(subject.substr(0, context))))
        return err;
    const std::vector<int32_t>& offsets = m_expression.Offsets();
    const int32_t start = offsets[0], end = offsets[1];
    if (end < 0)
        return kNoErr;
    if (start < int32_t(context) || end < start)  // some patterns move the start of their match
        return kBadPatternErr;
    std::vector<std::string_view> groups(m_expression.GroupCount());
    for (size_t i = 0; i < groups.size(); i++)
        if (const int32_t from = offsets[2 * i + 2], to = offsets[2 * i + 3]; from >= 0 && to > from)
            groups[i] = subject.substr(size_t(from), size_t(to - from));
    if (isFirst)
        m_begin = size_t(start) - std::min(m_window, size_t(start));
    const size_t kept = isFirst ? m_begin : context;
    m_done += subject.substr(kept, size_t(start) - kept);
    ExpandReplaceString(replacement, groups, &m_done);
    m_left = subject.substr(size_t(end));
    if (end == start) {
        if (m_left.empty())
            m_skipped = 1;
        else
            do {
                m_done += m_left[0];
                m_left.remove_prefix(1);
            } while (!m_left.empty() && IsInsideCharacter(m_left[0]));
    }
    *isFound = true;
    return m_begin + m_done.size() + m_left.size() > size_t(kMaxMadeString) ? kMemErr : kNoErr;
}

// An empty pattern matches in front of every character and at the end.
std::string InsertEverywhere(std::string_view string, std::string_view text)
{
    if ((uint64_t(string.size()) + 1) * (text.size() + 1) > uint64_t(kMaxMadeString))
        throw std::bad_alloc();
    std::string made(text);
    for (const char c : string) {
        made += c;
        made += text;
    }
    return made;
}

}  // namespace

MgErr RegExpCompileAndMatch(OrNull<const char*> pattern, int32_t patternLength, const char* subject, int32_t subjectLength, bool caseInsensitive,
                            bool multiline, int32_t startOffset, Int32ArrayHandle* offsets)
{
    if (!offsets)
        return kArgErr;
    if (!pattern || patternLength <= 0)
        return StoreOffsets({0, 0}, offsets);
    const std::string_view text(subject, size_t(std::max(subjectLength, 0)));
    RegExpression expression;
    MgErr err = expression.Compile({pattern, size_t(patternLength)}, caseInsensitive, multiline);
    if (!err)
        expression.BeginSearch(text.size());
    if (!err)
        err = expression.Match(text, startOffset);
    if (!err)
        return StoreOffsets(expression.Offsets(), offsets);
    (void)StoreOffsets({}, offsets);  // only the first error is returned
    return err;
}

MgErr MatchRegExp(OrNull<LStrHandle> pattern, OrNull<LStrHandle> subject, bool caseInsensitive, bool multiline, bool literal, int32_t startOffset,
                  Int32ArrayHandle* offsets)
{
    const std::string escaped = literal ? Escaped(ViewOf(pattern)) : std::string();
    const std::string_view used = literal ? escaped : ViewOf(pattern), text = ViewOf(subject);
    const MgErr err = RegExpCompileAndMatch(used.data(), int32_t(used.size()), text.data(), int32_t(text.size()), caseInsensitive,
                                            multiline, startOffset, offsets);
    return err || !(HasZero(used) || HasZero(text)) ? err : kZeroInTextErr;
}

namespace {

// Finds the longest text that every match must contain. It only looks at text outside groups. The result is empty if the pattern isn't
// simple enough.
class NeededText {
public:
    explicit NeededText(std::string_view pattern)
    {
        for (; m_isPlain && !pattern.empty(); pattern.remove_prefix(std::min(pattern.size(), m_taken))) {
            m_taken = 1;
            Read(pattern);
        }
        EndRun();
    }
    std::string Get() && { return m_isPlain ? std::move(m_longest) : std::string(); }

private:
    void Read(std::string_view rest);
    void ReadEscape(std::string_view rest);
    void SkipSet(std::string_view rest);
    void Add(char c)
    {
        if (!m_depth)
            m_run += c;
    }
    void EndRun()
    {
        if (m_run.size() > m_longest.size())
            m_longest = m_run;
        m_run.clear();
    }

    std::string m_run, m_longest;
    size_t m_taken = 1;  // length of the part of the pattern that was read last
    int32_t m_depth = 0;
    bool m_isPlain = true;
};

void NeededText::Read(std::string_view rest)
{
    switch (rest[0]) {
    case '\\': return ReadEscape(rest);
    case '[': return SkipSet(rest);
    case '|': m_isPlain &= m_depth > 0; return;
    case ')': m_depth--; return;
    case '(':
        m_isPlain &= rest.starts_with("(?:") || rest.find_first_of("?*", 1) != 1;  // special groups can change the meaning of what follows
        m_depth++;
        return EndRun();
    case '^':
    case '$':
    case '.':
    case '+': return EndRun();
    case '{':
        if (const size_t end = rest.find_first_not_of("0123456789, ", 1); end != rest.npos && rest[end] == '}')
            m_taken = end + 1;
        [[fallthrough]];
    case '*':
    case '?':  // the character in front is optional
        if (!m_run.empty())
            m_run.pop_back();
        return EndRun();
    default: Add(rest[0]);
    }
}

void NeededText::ReadEscape(std::string_view rest)
{
    const char c = rest.size() > 1 ? rest[1] : 'x';
    m_taken = 2;
    if (std::strchr("dDwWsSbB", c))
        return EndRun();
    m_isPlain &= !std::isalnum(uint8_t(c));
    Add(c);
}

void NeededText::SkipSet(std::string_view rest)
{
    const size_t first = rest.starts_with("[^") ? 2 : 1, end = rest.find(']', first + 1);  // a bracket that comes first belongs to the set
    m_isPlain &= end != rest.npos && rest.substr(first, end - first).find_first_of("[\\") == rest.npos;
    m_taken = end + 1;
    EndRun();
}

// Also returns true for some characters that aren't letters.
bool DifferInCaseOnly(char a, char b) { return !((a ^ b) & ~0x20); }

}  // namespace

RegExpFilter::RegExpFilter(OrNull<LStrHandle> pattern, bool caseInsensitive)
{
    if (!LHStrLen(pattern))
        return;
    m_expression = std::make_unique<RegExpression>();
    const std::string_view used = ViewOf(pattern);
    m_isBad = m_expression->Compile(used, caseInsensitive);
    m_needed = NeededText(used.substr(0, used.find('\0'))).Get();
}
RegExpFilter::~RegExpFilter() = default;

// A quick test before the library is called, which takes long to start, and longer for patterns without its search for a start.
bool RegExpFilter::HasNeeded(std::string_view text) const
{
    const size_t size = m_needed.size();
    for (size_t at = 0; at + size <= text.size(); at++)
        if (std::equal(m_needed.begin(), m_needed.end(), text.begin() + at, DifferInCaseOnly))
            return true;
    return false;
}

bool RegExpFilter::Matches(std::string_view text)
{
    return !m_expression || (!m_isBad && HasNeeded(text) && m_expression->IsFoundIn(text));
}

MgErr EscapeRegExp(LStrHandle text)
{
    if (!text)
        return kArgErr;
    const std::string escaped = Escaped(ViewOf(text));
    if (escaped.size() == ViewOf(text).size())
        return kNoErr;
    return SetLStrHandleText(&text, escaped.data(), int32_t(escaped.size()));
}

static MgErr MakeChange(const Replacer::Change& change, LStrHandle* string)
{
    const auto size = size_t(LHStrLen(*string)), newSize = change.begin + change.text.size() + size - change.end;
    if (newSize > size)
        if (const MgErr err = DSSetHandleSizeOrNewHandle(string, uint32_t(newSize + sizeof(int32_t))))
            return err;
    if (!*string)
        return kNoErr;
    uint8_t* const place = LHStrBuf(*string) + change.begin;
    std::memmove(place + change.text.size(), LHStrBuf(*string) + change.end, size - change.end);
    std::copy(change.text.begin(), change.text.end(), place);
    (**string)->cnt = int32_t(newSize);
    return newSize < size ? DSSetHandleSize(*string, uint32_t(newSize + sizeof(int32_t))) : kNoErr;
}

// If there is no error and *count isn't 0, *string has changed.
static MgErr ReplaceMatches(std::string_view pattern, std::string_view replacement, LStrHandle* string, bool caseInsensitive, bool multiline,
                            int32_t startOffset, bool replaceAll, int32_t* count, int32_t* past)
{
    RegExpression expression;
    if (const MgErr err = expression.Compile(pattern, caseInsensitive, multiline))
        return err;
    const std::string_view text = ViewOf(*string);
    if (startOffset < 0 || size_t(startOffset) > text.size())
        return kBadPatternErr;
    Replacer replacer(expression, text, startOffset);
    int32_t found = 0;
    for (bool isFound = true; isFound && (replaceAll || !found); found += isFound)
        if (const MgErr err = replacer.ReplaceNext(replacement, &isFound))
            return err;
    if (!found)
        return kNoErr;
    const int32_t next = replacer.NextStart();
    if (const MgErr err = MakeChange(std::move(replacer).Result(), string))
        return err;
    *count = found;
    *past = next;
    return kNoErr;
}

// Inserts the text for an empty pattern, which matches in front of the first character, or, if isEverywhere, in front of each one and at
// the end.
static MgErr InsertText(std::string_view inserted, LStrHandle* string, bool isEverywhere, int32_t* count, int32_t* past)
{
    const std::string_view text = ViewOf(*string);
    isEverywhere &= !text.empty();
    const int32_t places = isEverywhere ? int32_t(text.size()) + 1 : 1;
    const std::string result = isEverywhere ? InsertEverywhere(text, inserted) : std::string(inserted) += text;
    if (const MgErr err = LStrFromPtr(string, int32_t(result.size()), result.data()))
        return err;
    *count = places;
    *past = int32_t(isEverywhere ? result.size() : inserted.size());
    return kNoErr;
}

MgErr RegExpReplace(OrNull<LStrHandle> pattern, OrNull<LStrHandle> replacement, LStrHandle* stringInOut, Bool32 caseInsensitive, Bool32 multiline,
                    Bool32 literal, int32_t startOffset, Bool32 replaceAll, OrNull<int32_t*> replacements, OrNull<int32_t*> past)
{
    int32_t count = 0, next = -1;
    MgErr err = kArgErr;
    if (stringInOut && !LHStrLen(pattern)) {
        err = LHStrLen(replacement) ? InsertText(ViewOf(replacement), stringInOut, replaceAll, &count, &next) : kNoErr;
    } else if (stringInOut) {
        const std::string used = literal ? Escaped(ViewOf(pattern)) : std::string(ViewOf(pattern));
        const bool hasZero = HasZero(used) || HasZero(ViewOf(*stringInOut));
        err = ReplaceMatches(used, ViewOf(replacement), stringInOut, caseInsensitive, multiline, startOffset, replaceAll, &count, &next);
        if (!err && hasZero)
            err = kZeroInTextErr;
    }
    if (replacements)
        *replacements = count;
    if (past)
        *past = next;
    return err;
}
