/*
 * Splits a text into tokens, one for each call of TokenizeString; the caller's offset carries the
 * position from call to call and becomes -1 at the end. Tokens end at delimiters, which are
 * dropped, and at operators, which are tokens themselves and may contain codes such as %d that
 * stand for a value. FillCache sorts both lists and notes where the strings with each first byte
 * begin, and Tokenizer uses this to try few candidates at each place. The cache holds indices
 * instead of strings, so it must be used with the lists it was made from.
 */
#include "services/strings/Tokenizer.h"
#include "core/memory/AutoDeletor.h"
#include "services/strings/MatchPattern.h"
#include "services/strings/StringPieces.h"
#include "text/numbers/TextToNum.h"
#include "text/strings/CString.h"
#include <algorithm>
#include <cstring>
#include <map>
#include <vector>

static bool IsIdentifierStart(uint8_t c) { return IsAlpha(c) || c == '_'; }

// Returns `at` unchanged if no identifier begins there, which MatchOperator takes as "no value".
// Digits count only behind the first character.
static const uint8_t* SkipIdentifier(const uint8_t* at, const uint8_t* end)
{
    if (at < end && IsIdentifierStart(*at))
        while (at < end && (IsIdentifierStart(*at) || IsDigit(*at)))
            at++;
    return at;
}

// Only the place where the parser stops is of interest; the number itself is dropped.
static const uint8_t* SkipInteger(const uint8_t* at, const uint8_t* end, int32_t base)
{
    StrToInt64Core(&at, int32_t(end - at), iQ, base);
    return at;
}

static const uint8_t* SkipReal(const uint8_t* at, const uint8_t* end, int32_t prefix)
{
    double value;
    SciStrToNum(&at, int32_t(end - at), fD | prefix, &value, GetDecimalPoint());
    return at;
}

// The test for 0 is needed because strchr also finds the terminator of its string. A capital S
// isn't a code, so "%S" in an operator stands for just these two characters.
static bool IsValueCode(uint8_t code) { return code == 's' || (code && std::strchr("bodxefgBODXEFG", code)); }

// Returns the place behind the value that the format code stands for.
static const uint8_t* SkipValue(const uint8_t* at, const uint8_t* end, uint8_t code)
{
    // Setting this bit turns capital letters into small ones, so B and b are handled alike. The
    // default case is s, since IsValueCode has let nothing else through.
    switch (code | 0x20) {
    case 'b': return SkipInteger(at, end, 2);
    case 'o': return SkipInteger(at, end, 8);
    case 'd': return SkipInteger(at, end, 10);
    case 'x': return SkipInteger(at, end, 16);
    case 'e':
    case 'f': return SkipReal(at, end, 0);
    case 'g': return SkipReal(at, end, kAllowSIPrefix);
    default: return SkipIdentifier(at, end);
    }
}

// Decides whether a value can begin here. A sign counts as part of a number only if it isn't an
// operator by itself and no space follows: with the operator "-", the text "3-4" gives 3, - and 4
// instead of 3 and -4.
static bool MayBegin(const uint8_t* at, const uint8_t* end, bool plusAllowed, bool minusAllowed)
{
    if (at == end || *at == ' ')
        return false;
    const bool isSign = *at == '+' || *at == '-';
    return !isSign || ((*at == '+' ? plusAllowed : minusAllowed) && at + 1 < end && at[1] != ' ');
}

namespace {

// If an operator isn't found, the search continues one byte further on, where its values are those from before without their first digit or
// letter. So the ends of long values are remembered, for each place in an operator that has a value.
class ValueEnds {
public:
    // `code` points into the operator's text and serves as the key, so the same letter at two
    // places has two entries. Without the memory, an operator "%s(" and 1000 letters with no "("
    // behind them would take about 500,000 steps, as each letter starts a new reading of the rest.
    const uint8_t* Skip(const uint8_t* at, const uint8_t* end, const uint8_t* code)
    {
        // An identifier can't begin with a digit, so a place at a digit inside a long identifier
        // has no value, although its end is known.
        if (const auto known = m_known.find(code); known != m_known.end() && known->second.from <= at && at < known->second.until)
            return *code == 's' && !IsIdentifierStart(*at) ? at : known->second.end;
        const uint8_t* const behind = SkipValue(at, end, *code);
        // For real numbers only the leading digits share the end. A start behind the decimal point
        // or in the exponent may be read differently, so it is worked out anew.
        if (behind - at > kLongValue)
            m_known[code] = {at, std::strchr("efgEFG", *code) ? std::find_if_not(at, behind, IsDigit) : behind, behind};
        return behind;
    }

private:
    static constexpr ptrdiff_t kLongValue = 64;
    struct Known {
        const uint8_t *from, *until;  // values that begin between these two end at the same place
        const uint8_t* end;
    };
    // Holds one entry for each place in an operator; the next long value replaces it. Since the
    // keys and ends are addresses, neither the operators nor the text may move while this object
    // is in use.
    std::map<const uint8_t*, Known> m_known;
};

}  // namespace

// Compares the operator with the text from left to right and moves *position only if all of it
// matches. Values take as much as they can and are never shortened afterwards: "%sx" doesn't match
// "abx", because %s takes the x as well. "%d%%" matches "50%": %d takes 50, and %% stands for one
// percent sign.
static int32_t MatchOperator(const uint8_t** position, const uint8_t* end, const uint8_t* text, int32_t length, bool plusAllowed,
                             bool minusAllowed, ValueEnds* ends)
{
    const uint8_t* at = *position;
    const uint8_t* const textEnd = text + length;
    while (text < textEnd) {
        uint8_t c = *text++;
        // A percent sign at the very end of the operator stands for itself, as does one before a
        // character that is no code.
        if (c == '%' && text < textEnd) {
            if (IsValueCode(*text)) {
                // A value must take at least one byte, else the operator doesn't match.
                const uint8_t* const behind = MayBegin(at, end, plusAllowed, minusAllowed) ? ends->Skip(at, end, text) : at;
                if (behind == at)
                    return 0;
                at = behind;
                text++;
                continue;
            }
            if (*text == '%')
                text++;
        }
        if (at == end || *at++ != c)
            return 0;
    }
    *position = at;
    return 1;
}

int32_t MatchOperator(const uint8_t** cursor, const uint8_t* end, const uint8_t* operatorText, int32_t length, bool plusAllowed,
                      bool minusAllowed)
{
    // Serves this one call only; Tokenizer keeps its own object so that the ends stay known from
    // place to place.
    ValueEnds ends;
    return MatchOperator(cursor, end, operatorText, length, plusAllowed, minusAllowed, &ends);
}

namespace {

int32_t CountOf(OrNull<LStrArrayHandle> list) { return list ? (*list)->count : 0; }

// Returns an empty string if the list has no such index: the cache may have been made for another list.
std::string_view StringOf(OrNull<LStrArrayHandle> list, int32_t index)
{
    const LStrHandle h = index >= 0 && index < CountOf(list) ? (*list)->elements[index] : nullptr;
    return {reinterpret_cast<const char*>(LHStrBuf(h)), size_t(std::max(LHStrLen(h), 0))};
}

// Any percent sign counts, even in "%%". Such operators can't be looked up by their first byte, so
// FindOperator tries them at each place.
bool HasPattern(std::string_view text) { return text.find('%') != text.npos; }

// -- The cache

// Returns true if delimiter `a` comes before `b`.
bool DelimCmpProc(int32_t a, int32_t b, LStrArrayHandle list) { return LHStrCmp((*list)->elements[a], (*list)->elements[b]) < 0; }

// Puts all operators with a percent sign before the others. FindOperator relies on this: the first
// patternCount entries are patterns, and the rest lie together by their first byte.
bool OperCmpProc(int32_t a, int32_t b, LStrArrayHandle list)
{
    const bool first = HasPattern(StringOf(list, a)), second = HasPattern(StringOf(list, b));
    return first != second ? first : DelimCmpProc(a, b, list);
}

std::vector<int32_t> SortedIndices(OrNull<LStrArrayHandle> list, bool (*isBefore)(int32_t, int32_t, LStrArrayHandle))
{
    std::vector<int32_t> order;
    for (int32_t i = 0; i < CountOf(list); i++)
        if (!StringOf(list, i).empty())
            order.push_back(i);
    // The sort is stable, so of two equal strings the one with the lower index stays first and is
    // the one reported.
    std::ranges::stable_sort(order, [=](int32_t a, int32_t b) { return isBefore(a, b, list); });
    return order;
}

using Numbers = AutoDSHandle<int32_t**>;

// Stores the numbers with -1 behind them as the end mark, since the memory manager's blocks may be larger than asked for.
Numbers Store(const std::vector<int32_t>& numbers)
{
    Numbers handle(reinterpret_cast<int32_t**>(DSNewHandle((numbers.size() + 1) * sizeof(int32_t))));
    if (!handle)
        throw std::bad_alloc();
    std::ranges::copy(numbers, *handle.Get());
    (*handle.Get())[numbers.size()] = -1;
    return handle;
}

void NoteFirstBytes(OrNull<LStrArrayHandle> list, const std::vector<int32_t>& order, size_t from, int32_t* table)
{
    // Runs backwards so that the first string with each byte has the last word. Entries are one
    // too high, because 0 means that there is none: for "+", "++", "-" the table holds 1 at + and
    // 3 at -.
    for (size_t i = order.size(); i-- > from;)
        table[uint8_t(StringOf(list, order[i])[0])] = int32_t(i) + 1;
}

void FillCache(TokenizeCache* cache, OrNull<LStrArrayHandle> delimiters, OrNull<LStrArrayHandle> operators)
{
    const std::vector<int32_t> operatorOrder = SortedIndices(operators, OperCmpProc),
                               delimiterOrder = SortedIndices(delimiters, DelimCmpProc);
    const int64_t patterns = std::ranges::count_if(operatorOrder, [=](int32_t i) { return HasPattern(StringOf(operators, i)); });
    // The first 256 entries are for operators, the other 256 for delimiters.
    std::vector<int32_t> table(512);
    NoteFirstBytes(operators, operatorOrder, size_t(patterns), &table[0]);
    NoteFirstBytes(delimiters, delimiterOrder, 0, &table[256]);
    // All three blocks must exist before the cache takes any of them. If memory runs out, the ones
    // already made are freed and the cache stays as it was.
    Numbers storedOperators = Store(operatorOrder), storedDelimiters = Store(delimiterOrder), storedTable = Store(table);
    *cache = {storedOperators.Detach(), storedDelimiters.Detach(), storedTable.Detach(), int32_t(patterns)};
}

// A cache for one call, if the program supplies none.
class OwnCache {
public:
    ~OwnCache()
    {
        // Handles are null if the cache was never filled, as when the program supplies its own,
        // which isn't freed here.
        for (int32_t** handle : {cache.operatorOrder, cache.delimiterOrder, cache.firstWithByte})
            if (handle)
                DSDisposeHandle(handle);
    }
    TokenizeCache cache = {};
};

// -- Reading

struct FoundOperator {
    // Null means that nothing was found, and `length` is that of the operator's own text, not of
    // the text it matched.
    const uint8_t* end = nullptr;
    int32_t index = -1;
    size_t length = 0;
};

// Reads tokens from one text with a cache that is already filled. It keeps only references to the
// text, the lists and the cache, so it must not outlive the call that made it.
class Tokenizer {
public:
    Tokenizer(const uint8_t* text, int32_t length, OrNull<LStrArrayHandle> delimiters, OrNull<LStrArrayHandle> operators, const TokenizeCache& cache);

    const uint8_t* SkipSeparators(const uint8_t* at, bool onlyOne) const;
    // Returns the token that begins at `start`. Sets *next to the place behind the token and its delimiter.
    std::string_view Read(const uint8_t* start, int32_t* index, const uint8_t** next) const;

private:
    const uint8_t* SkipDelimiter(const uint8_t* at) const;  // skips the longest delimiter at this place, if there is any
    FoundOperator FindOperator(const uint8_t* at) const;
    void TryOperator(const uint8_t* at, int32_t index, FoundOperator* best) const;
    bool HasOperator(uint8_t c) const;

    const uint8_t* m_end;
    LStrArrayHandle m_delimiters, m_operators;
    const TokenizeCache& m_cache;
    bool m_hasDelimiters, m_plusAllowed, m_minusAllowed;
    // Mutable because the reading methods are const, yet remember the ends of values.
    mutable ValueEnds m_ends;
};

// HasOperator reads m_operators and m_cache, so these must stay declared before the flags: members
// are initialized in the order of their declaration. An order that begins with the end mark -1
// means that there are no delimiters.
Tokenizer::Tokenizer(const uint8_t* text, int32_t length, OrNull<LStrArrayHandle> delimiters, OrNull<LStrArrayHandle> operators,
                     const TokenizeCache& cache)
    : m_end(text + length), m_delimiters(delimiters), m_operators(operators), m_cache(cache),
      m_hasDelimiters((*cache.delimiterOrder)[0] >= 0), m_plusAllowed(!HasOperator('+')), m_minusAllowed(!HasOperator('-'))
{}

// Returns true if the character is an operator by itself. Such an operator is the first of those that begin with the character.
bool Tokenizer::HasOperator(uint8_t c) const
{
    const int32_t place = (*m_cache.firstWithByte)[c];
    return place && StringOf(m_operators, (*m_cache.operatorOrder)[place - 1]).size() == 1;
}

const uint8_t* Tokenizer::SkipDelimiter(const uint8_t* at) const
{
    if (at == m_end)
        return at;
    // Without any delimiters, each whitespace character is one.
    if (!m_hasDelimiters)
        return at + (LexClass(*at) == kSpaceClass);
    size_t longest = 0;
    if (const int32_t place = (*m_cache.firstWithByte)[256 + *at])
        for (const int32_t* index = *m_cache.delimiterOrder + place - 1; *index >= 0; index++) {
            const std::string_view delimiter = StringOf(m_delimiters, *index);
            // Equal first bytes lie together in the order, so the first other byte ends the
            // search. An empty string can only come from a cache made for another list.
            if (delimiter.empty() || uint8_t(delimiter[0]) != *at)
                break;
            // All candidates are tried, as a longer one may follow: at ", b" the delimiters ","
            // and ", " give 2 bytes.
            if (HasPrefix(int32_t(m_end - at), at, int32_t(delimiter.size()), reinterpret_cast<const uint8_t*>(delimiter.data())))
                longest = std::max(longest, delimiter.size());
        }
    return at + longest;
}

const uint8_t* Tokenizer::SkipSeparators(const uint8_t* at, bool onlyOne) const
{
    const uint8_t* next = SkipDelimiter(at);
    // Goes on until a round skips nothing, unless empty tokens are wanted; then each delimiter
    // counts and at most one is skipped.
    while (!onlyOne && next != at) {
        at = next;
        next = SkipDelimiter(at);
    }
    return next;
}

void Tokenizer::TryOperator(const uint8_t* at, int32_t index, FoundOperator* best) const
{
    const std::string_view text = StringOf(m_operators, index);
    const uint8_t* end = at;
    if (text.empty() ||
        !MatchOperator(&end, m_end, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()), m_plusAllowed, m_minusAllowed,
                       &m_ends))
        return;
    // The match that reaches furthest wins, so "<=" beats "<". If two end at the same place, the
    // longer operator text wins: at "5", "%d" beats "5". After that the one tried first stays.
    if (end > best->end || (end == best->end && text.size() > best->length))
        *best = {end, index, text.size()};
}

FoundOperator Tokenizer::FindOperator(const uint8_t* at) const
{
    FoundOperator best;
    const int32_t* const order = *m_cache.operatorOrder;
    // The patterns come first in the order and may begin with any byte. The test for the end mark
    // keeps the loop inside the stored list.
    for (int32_t i = 0; i < m_cache.patternCount && order[i] >= 0; i++)
        TryOperator(at, order[i], &best);
    // Reads the byte at `at`, so this must not be called at the end of the text.
    if (const int32_t place = (*m_cache.firstWithByte)[*at])
        for (const int32_t* index = order + place - 1; *index >= 0; index++) {
            const std::string_view text = StringOf(m_operators, *index);
            if (text.empty() || uint8_t(text[0]) != *at)
                break;
            TryOperator(at, *index, &best);
        }
    return best;
}

std::string_view Tokenizer::Read(const uint8_t* start, int32_t* index, const uint8_t** next) const
{
    const uint8_t* at = start;
    *index = kPlainToken;
    *next = m_end;
    for (; at < m_end; at++) {
        // Operators are looked for before delimiters, so a string that is in both lists acts as an
        // operator.
        if (const FoundOperator found = FindOperator(at); found.end) {
            *next = at;
            // An operator at the start is the token itself. One further on only ends the token
            // before it and is left for the next call: "a+b" gives "a", then "+", then "b".
            if (at == start) {
                *next = at = found.end;
                *index = found.index;
            }
            break;
        }
        // The delimiter is skipped but isn't part of the token, so *next lies behind the end of
        // the returned text.
        if (const uint8_t* const behind = SkipDelimiter(at); behind != at) {
            *next = behind;
            break;
        }
    }
    return {reinterpret_cast<const char*>(start), size_t(at - start)};
}

}  // namespace

static bool IsCacheOf(const TokenizeCache& cache) { return cache.operatorOrder && cache.delimiterOrder && cache.firstWithByte; }

MgErr TokenizeString(const uint8_t* text, int32_t length, OrNull<LStrArrayHandle*> delimiters, OrNull<LStrArrayHandle> operators,
                     int32_t* offsetInOut, Bool32 emptyTokens, OrNull<LStrHandle*> token, OrNull<int32_t*> tokenIndex,
                     OrNull<TokenizeCache*> cache)
{
    if (!offsetInOut || length < 0)
        return kArgErr;
    const LStrArrayHandle delimiterList = delimiters ? *delimiters : nullptr;
    int32_t index = kNoToken;
    if (tokenIndex)
        *tokenIndex = index;
    OwnCache own;
    if (!cache)
        cache = &own.cache;
    // A cache with any of its three handles missing is filled again; a complete one is used as it
    // is, without comparing it with the lists.
    if (!IsCacheOf(*cache))
        FillCache(cache, delimiterList, operators);

    const bool isInside = *offsetInOut >= 0 && *offsetInOut < length;
    const uint8_t* const end = text + length;
    const uint8_t *at = isInside ? text + *offsetInOut : end, *next = end;
    std::string_view found;
    bool isLast = true;  // false if more text can follow
    if (isInside) {
        const Tokenizer tokenizer(text, length, delimiterList, operators, *cache);
        const uint8_t* const start = tokenizer.SkipSeparators(at, emptyTokens);
        // A delimiter right at the offset means an empty token before it. More can follow even if
        // that delimiter ends the text, so isLast is false.
        if (emptyTokens && start != at) {
            index = kPlainToken;
            next = start;
            isLast = false;
        } else if (start != end) {
            found = tokenizer.Read(start, &index, &next);
            // The token is the last one only if it reaches the end itself. For "a," the offset
            // becomes 2, the length, so that the next call can return the empty token behind the
            // comma if those are wanted.
            isLast = next == end && reinterpret_cast<const uint8_t*>(found.data()) + found.size() == end;
        }
    } else if (emptyTokens && *offsetInOut >= 0)
        index = kPlainToken;

    if (found.empty() && !emptyTokens)
        index = kNoToken;
    // The offset and the index are still updated if storing the token fails, so a repeated call
    // goes on with the next token.
    const MgErr err = token ? LStrFromPtr(token, int32_t(found.size()), found.data()) : kNoErr;
    *offsetInOut = index == kNoToken || isLast ? -1 : int32_t(next - text);
    if (tokenIndex)
        *tokenIndex = index;
    return err;
}
