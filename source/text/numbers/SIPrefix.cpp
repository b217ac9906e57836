/*
 * Translates between SI prefixes and powers of ten, and rewrites numbers such as "2.5k" as
 * "2.5e+3". One table serves both directions, and its index is what MatchSIPrefix returns and
 * SIPrefixExponent takes. PrefixToExponent handles a text that holds a single number;
 * ComplexPrefixToExponent cuts a longer text into pieces and hands each one to it. Both return 0
 * if no prefix was replaced or the buffer is too small, and the source text stays as it was.
 */
#include "text/numbers/SIPrefix.h"
#include "text/strings/CString.h"
#include "text/numbers/NumberScan.h"
#include "text/numbers/NumericSupport.h"
#include <algorithm>
#include <charconv>
#include <cstring>
#include <iterator>

namespace {

constexpr int32_t kLongestExponent = 4;  // as in "e+24"

struct Prefix { const char* text; int32_t exponent; };
// The prefixes in the order in which they are compared with a text. The last four are only read, never written.
constexpr Prefix kPrefixes[] = {
    {"", 0},
    {"y", -24}, {"z", -21}, {"a", -18}, {"f", -15}, {"p", -12}, {"n", -9}, {"u", -6}, {"m", -3},
    {"k", 3}, {"M", 6}, {"G", 9}, {"T", 12}, {"P", 15}, {"E", 18}, {"Z", 21}, {"Y", 24},
    {"c", -2}, {"d", -1}, {"da", 1}, {"h", 2},
};

}  // namespace

int32_t SIPrefixExponent(int32_t index) { return kPrefixes[index].exponent; }

// Returns null for a power without a prefix, such as 4, but an empty text for 0. PrintEngineering
// asks only for multiples of 3 from -24 to 24, which are all in the table.
const char* SIPrefixText(int32_t exponent)
{
    auto found = std::find_if(std::begin(kPrefixes), std::end(kPrefixes),
                              [=](const Prefix& prefix) { return prefix.exponent == exponent; });
    return found == std::end(kPrefixes) ? nullptr : found->text;
}

// The prefix must be a whole word that ends at a blank or at the end of the text, and its case
// counts: "m" is -3, "M" is 6. On failure the result is -1 and the cursor stays.
int32_t MatchSIPrefix(const uint8_t** cursor, const uint8_t* end)
{
    constexpr int32_t kLongestPrefix = 2;
    const uint8_t* start = *cursor;
    // Looking at three bytes is enough to see that a word is too long.
    const uint8_t* behind = std::find(start, start + Min(int32_t(end - start), kLongestPrefix + 1), ' ');
    int32_t length = int32_t(behind - start);
    if (length == 0 || length > kLongestPrefix)
        return -1;
    const char word[kLongestPrefix + 1] = {char(start[0]), length == 2 ? char(start[1]) : char(0)};
    // Starts at 1 to pass over the empty prefix, so a match is never index 0.
    for (int32_t i = 1; i < int32_t(std::size(kPrefixes)); i++)
        if (!std::strcmp(kPrefixes[i].text, word)) {
            *cursor = behind;
            return i;
        }
    return -1;
}

// Returns the position behind the prefix, or null. The prefix must follow the digits without a
// blank, unlike in PrefixToExponent. In "1E +2i" the E counts as a prefix, but in "1E+2" it
// doesn't, because no blank follows it.
const uint8_t* FindPrefixedEnd(const uint8_t* text, int32_t length, uint8_t decimalPoint)
{
    TextCursor cursor(text, length);
    SkipBlanks(cursor);
    SkipSign(cursor);
    SkipBlanks(cursor);
    const uint8_t* prefix = SkipDecimal(cursor, decimalPoint) ? text + cursor.Position() : text + length;
    return prefix < text + length && MatchSIPrefix(&prefix, text + length) >= 0 ? prefix : nullptr;
}

int32_t PrefixToExponent(const void* text, int32_t length, char* to, int32_t size, uint8_t decimalPoint)
{
    const uint8_t* start = static_cast<const uint8_t*>(text);
    TextCursor cursor(text, length);
    SkipBlanks(cursor);
    char sign = SkipSign(cursor);
    SkipBlanks(cursor);
    const uint8_t* digits = start + cursor.Position();
    // The prefix takes up at least one byte of the text and is replaced by at most four, so this
    // leaves a spare byte in the buffer. Nothing is written before all checks have passed.
    if (!SkipDecimal(cursor, decimalPoint) || size - kLongestExponent < length)
        return 0;
    const uint8_t* digitsEnd = start + cursor.Position();
    SkipBlanks(cursor);
    const uint8_t* prefix = start + cursor.Position();
    int32_t index = MatchSIPrefix(&prefix, start + length);
    if (index < 0 || std::any_of(prefix, start + length, [](uint8_t c) { return c != ' '; }))
        return 0;

    char* end = to;
    if (sign)
        *end++ = sign;
    end = std::copy(digits, digitsEnd, end);
    *end++ = 'e';
    int32_t exponent = SIPrefixExponent(index);
    *end++ = exponent < 0 ? '-' : '+';
    end = std::to_chars(end, to + size, Abs(exponent)).ptr;
    return int32_t(end - to);
}

// Returns the length of the number at the start of the text with the letters after it, except
// for the i of an imaginary part. Returns 0 if there is no number.
static int32_t NumberWithLetters(const uint8_t* text, int32_t length, uint8_t decimalPoint)
{
    // Prefixes are checked first: an "E" followed by the second part of a complex number would be taken for an exponent.
    if (const uint8_t* end = FindPrefixedEnd(text, length, decimalPoint))
        return int32_t(end - text);
    TextCursor cursor(text, length);
    char sign;
    if (!SkipRealNumber(cursor, decimalPoint, &sign))
        return 0;
    SkipBlanks(cursor);
    // Stopping at the i lets "3Mi" be split into "3M" and "i"; MatchSIPrefix alone would see the
    // unknown word "Mi".
    while (IsAlpha(cursor.Peek()) && cursor.Peek() != 'i')
        cursor.Next();
    return cursor.Position();
}

// Turns "2k + 3Mi" into "2e+3+3e+6i": the pieces are "2k", " + 3M" and "i", and blanks inside a
// rewritten piece are lost. If the result is 0, the buffer may hold part of a text without a
// terminator.
int32_t ComplexPrefixToExponent(const void* text, int32_t length, char* to, int32_t size, uint8_t decimalPoint)
{
    const uint8_t* from = static_cast<const uint8_t*>(text);
    const uint8_t* end = from + length;
    bool rewritten = false;
    int32_t written = 0;
    while (from < end) {
        // With this much room, a 0 from PrefixToExponent can't mean lack of space, and the
        // terminator fits at the end.
        if (size - written <= int32_t(end - from) + kLongestExponent)
            return 0;
        int32_t taken = NumberWithLetters(from, int32_t(end - from), decimalPoint);
        int32_t put = PrefixToExponent(from, taken, to + written, size - written, decimalPoint);
        rewritten |= put > 0;
        if (!put) {  // there is no prefix, or no number at all
            if (!taken) {
                TextCursor blanks(from, int32_t(end - from));
                SkipBlanks(blanks);
                // At least one byte is taken, or the loop would never get past a character such as
                // the i.
                taken = Max(blanks.Position(), 1);
            }
            put = taken;
            std::memcpy(to + written, from, uint32_t(put));
        }
        written += put;
        from += taken;
    }
    if (!rewritten)
        return 0;
    to[written] = 0;
    return written;
}
