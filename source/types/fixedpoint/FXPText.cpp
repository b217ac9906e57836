#include "types/fixedpoint/FXPText.h"
#include "types/fixedpoint/FXPMultiWord.h"
#include <cmath>
#include <limits>
#include <span>
#include <vector>

namespace {

struct SIPrefix {
    int32_t power;
    std::string_view text;
};
constexpr SIPrefix gPosSIPrefixMap[] = {{3, "k"}, {6, "M"}, {9, "G"}, {12, "T"}, {15, "P"}, {18, "E"}, {21, "Z"}, {24, "Y"}};
constexpr SIPrefix gNegSIPrefixMap[] = {{-3, "m"}, {-6, "u"}, {-9, "n"}, {-12, "p"}, {-15, "f"}, {-18, "a"}, {-21, "z"}, {-24, "y"}};
constexpr SIPrefix gInputSIPrefixMap[] = {{-2, "c"}, {-1, "d"}, {1, "da"}, {2, "h"}};

constexpr uint32_t kBillion = 1'000'000'000;
constexpr int32_t kMaxDigits = 10'000;  // enough for the numbers closest to infinity

// -- Output

// The decimal digits of a number, lowest digit first. `m_exponent` is the power of ten of the lowest digit.
class DecimalDigits {
public:
    explicit DecimalDigits(const FXP& value);
    void Round(int32_t position);  // rounds to a multiple of 10^position

    int32_t Top() const { return m_exponent + int32_t(m_digits.size()) - 1; }
    int32_t Bottom() const { return m_exponent; }
    char At(int32_t position) const
    {
        return position < m_exponent || position > Top() ? '0' : char('0' + m_digits[size_t(position - m_exponent)]);
    }

private:
    void Strip();

    std::vector<uint8_t> m_digits;
    int32_t m_exponent = 0;
};

// Converts by the equation word / 2^n = word * 5^n / 10^n.
DecimalDigits::DecimalDigits(const FXP& value)
{
    const int32_t shift = value.LsbExponent();
    FXPMultiWord integer(value.IsNegative() ? -value.Bits() : value.Bits(), std::max(shift, 0));
    if (value.Bits())
        for (; m_exponent > shift; m_exponent--)
            integer.MultiplyBy(5);
    while (integer.BitLength())
        for (uint32_t i = 0, group = integer.DivideBy(kBillion); i < 9; i++, group /= 10)
            m_digits.push_back(uint8_t(group % 10));
    Strip();
}

void DecimalDigits::Strip()
{
    while (!m_digits.empty() && !m_digits.back())
        m_digits.pop_back();
    const auto lowest = std::ranges::find_if(m_digits, [](uint8_t digit) { return digit != 0; });
    m_exponent = m_digits.empty() ? 0 : m_exponent + int32_t(lowest - m_digits.begin());
    m_digits.erase(m_digits.begin(), lowest);
    if (m_digits.empty())
        m_digits.push_back(0);
}

void DecimalDigits::Round(int32_t position)
{
    if (position <= m_exponent)
        return;
    const char next = At(position - 1);
    const bool isTie = next == '5' && m_exponent == position - 1;
    bool up = isTie ? At(position) % 2 : next >= '5';
    m_digits.erase(m_digits.begin(), m_digits.begin() + std::min(position - m_exponent, int32_t(m_digits.size())));
    m_exponent = position;
    for (size_t i = 0; up; i++) {
        if (i == m_digits.size())
            m_digits.push_back(0);
        up = m_digits[i] == 9;
        m_digits[i] = up ? 0 : m_digits[i] + 1;
    }
    Strip();
}

void AppendDigits(std::string& text, const DecimalDigits& digits, int32_t from, int32_t to)
{
    for (int32_t position = from; position >= to; position--)
        text += digits.At(position);
}

// Returns how many digits beyond the first stand before the separator. In engineering and SI
// notation this makes the exponent a multiple of 3.
int32_t ExtraDigits(FXPNotation notation, int32_t top) { return notation == kFXPScientific ? 0 : (top % 3 + 3) % 3; }

std::string ExponentText(int32_t exponent, FXPNotation notation)
{
    if (notation == kFXPPrefix)
        for (const SIPrefix& prefix : exponent > 0 ? gPosSIPrefixMap : gNegSIPrefixMap)
            if (prefix.power == exponent)
                return std::string(prefix.text);
    return (exponent < 0 ? "E-" : "E+") + std::to_string(std::abs(exponent));
}

// Writes the bits in digits of `bitsPerDigit` bits each, and the exponent of the last bit.
std::string RadixText(const FXP& value, int32_t bitsPerDigit)
{
    std::string text;
    for (int32_t digit = (value.WordLength() + bitsPerDigit - 1) / bitsPerDigit - 1; digit >= 0; digit--) {
        const int64_t word = int64_t(value.Bits());
        const int64_t rest = value.IsSigned() ? ShiftRightArithmetic64(word, digit * bitsPerDigit)
                                              : int64_t(ShiftRightLogical64(value.Bits(), digit * bitsPerDigit));
        text += "0123456789ABCDEF"[uint64_t(rest) & LowBits64(bitsPerDigit)];
    }
    return text + "x2^" + std::to_string(value.LsbExponent());
}

}  // namespace

std::string FXPToDecimalText(const FXP& value, int32_t precisionOrAll, FXPNotation notation, char separator)
{
    DecimalDigits digits(value);
    const bool isPlain = notation < kFXPScientific || notation > kFXPPrefix;
    if (precisionOrAll >= 0)
        digits.Round(isPlain ? -precisionOrAll : digits.Top() - ExtraDigits(notation, digits.Top()) - precisionOrAll);
    const int32_t units = isPlain ? 0 : digits.Top() - ExtraDigits(notation, digits.Top());
    const int32_t bottom = isPlain && precisionOrAll >= 0 ? -precisionOrAll : std::min(digits.Bottom(), units);
    std::string text = value.IsNegative() ? "-" : "";
    AppendDigits(text, digits, std::max(digits.Top(), units), units);
    if (bottom < units)
        text += separator;
    AppendDigits(text, digits, units - 1, bottom);
    return isPlain ? text : text + ExponentText(units, notation);
}

std::string FXPToBinaryText(const FXP& value, char separatorOrNone)
{
    const int32_t top = value.IntegerWordLength() - 1, bottom = value.LsbExponent();
    const auto bitAt = [&](int32_t position) {
        const bool isAbove = position > top;
        return isAbove ? value.IsNegative() : position >= bottom && (value.Bits() >> (position - bottom) & 1);
    };
    std::string text;
    for (int32_t position = std::max(top, 0); position >= std::min(bottom, 0); position--) {
        if (position == -1 && separatorOrNone)
            text += separatorOrNone;
        text += bitAt(position) ? '1' : '0';
    }
    return text;
}

std::string FXPToOctalText(const FXP& value) { return RadixText(value, 3); }
std::string FXPToHexText(const FXP& value) { return RadixText(value, 4); }

// -- Input

namespace {

bool IsDigit(char c) { return c >= '0' && c <= '9'; }

// Reads a text from its start, and knows what is left of it.
class Scanner {
public:
    explicit Scanner(std::string_view text) : m_text(text) {}

    size_t Used() const { return m_at; }
    std::string_view Rest() const { return m_text.substr(m_at); }
    void Skip(size_t count) { m_at += count; }
    char Peek(size_t ahead = 0) const { return m_at + ahead < m_text.size() ? m_text[m_at + ahead] : 0; }
    bool Take(char c) { return Peek() == c && c && ++m_at; }
    bool TakeSign(bool* isNegative)
    {
        *isNegative = Peek() == '-';
        return Take('-') || Take('+');
    }
    // Reads an integer with an optional sign. Larger values than any number can need are limited.
    int32_t TakeInteger()
    {
        bool isNegative;
        TakeSign(&isNegative);
        int32_t value = 0;
        for (; IsDigit(Peek()); m_at++)
            value = std::min(value * 10 + (Peek() - '0'), 10 * kMaxDigits);
        return isNegative ? -value : value;
    }

private:
    std::string_view m_text;
    size_t m_at = 0;
};

// Reads "nan" or "inf". A text that ends within such a name, or is empty, is accepted as well.
bool TakeSpecialValue(Scanner& scanner, double* value)
{
    constexpr double kInfinity = std::numeric_limits<double>::infinity();
    static constexpr std::pair<std::string_view, double> names[] = {
        {"nan", std::numeric_limits<double>::quiet_NaN()}, {"inf", kInfinity}, {"+inf", kInfinity}, {"-inf", -kInfinity}};
    for (const auto& [name, special] : names) {
        const size_t common = std::min(name.size(), scanner.Rest().size());
        const auto isLetter = [](char name, char c) { return name == (c >= 'A' && c <= 'Z' ? c | 0x20 : c); };
        if (!std::equal(name.begin(), name.begin() + common, scanner.Rest().begin(), isLetter))
            continue;
        scanner.Skip(common);
        *value = special;
        return true;
    }
    return false;
}

// Reads an exponent or an SI prefix. A prefix must be the last thing in the text.
int32_t TakePowerOfTen(Scanner& scanner)
{
    const char next = scanner.Peek(1);
    const bool hasSign = next == '-' || next == '+';
    if ((scanner.Peek() == 'e' || scanner.Peek() == 'E') && IsDigit(scanner.Peek(1 + hasSign))) {
        scanner.Skip(1);
        return scanner.TakeInteger();
    }
    for (std::span<const SIPrefix> table : {std::span<const SIPrefix>(gNegSIPrefixMap), std::span<const SIPrefix>(gPosSIPrefixMap),
                                            std::span<const SIPrefix>(gInputSIPrefixMap)})
        for (const SIPrefix& prefix : table)
            if (scanner.Rest().substr(0, 2) == prefix.text) {
                scanner.Skip(prefix.text.size());
                return prefix.power;
            }
    return 0;
}

struct DecimalNumber {
    FXPMultiWord digits{0};
    int32_t count = 0;  // number of digits, without leading zeros
    int32_t power = 0;  // power of ten of the last digit
    int32_t Top() const { return count - 1 + power; }
};

DecimalNumber TakeDecimalNumber(Scanner& scanner)
{
    DecimalNumber number;
    for (bool hasPoint = false; number.count < kMaxDigits; scanner.Skip(1)) {
        if (!hasPoint && scanner.Peek() == '.') {
            hasPoint = true;
            continue;
        }
        if (!IsDigit(scanner.Peek()))
            break;
        const int32_t digit = scanner.Peek() - '0';
        number.digits.MultiplyBy(10).Add(digit);
        number.count += number.count || digit;
        number.power -= hasPoint;
    }
    number.power += TakePowerOfTen(scanner);
    return number;
}

int32_t BitsOfDecimalDigits(int32_t digits) { return int32_t(std::ceil(digits * std::log2(10.0))); }

// Divides the digits by 10^-power. Returns how many bits of the quotient follow the binary point.
int32_t DivideByPowerOfTen(DecimalNumber& number, int32_t fractionBits)
{
    const bool hasInteger = number.Top() >= 0;
    const int32_t places = -number.power;
    const int32_t wanted = fractionBits >= 0 ? fractionBits : 1 + BitsOfDecimalDigits(hasInteger ? places : number.count);
    int32_t bits = wanted + 2 + (hasInteger ? 0 : BitsOfDecimalDigits(places - number.count + 1));
    number.digits.ShiftLeft(bits);
    bool inexact = false;
    int32_t left = places;
    for (; left >= 9; left -= 9)
        inexact |= number.digits.DivideBy(kBillion) != 0;
    for (; left > 0; left--)
        inexact |= number.digits.DivideBy(10) != 0;
    const int32_t dropped = hasInteger || !wanted ? bits - wanted : number.digits.BitLength() - wanted;
    if (dropped > 0) {
        number.digits.RoundOff(dropped, inexact);
        bits -= dropped;
    }
    return bits;
}

// Returns the number in the shortest word: it ends with the last bit that is set.
FXP Fit(FXPMultiWord& integer, int32_t fractionBits, bool isNegative)
{
    if (!integer.BitLength())
        return FXPZero;
    const int32_t zeros = integer.TrailingZeros();
    integer.ShiftRight(zeros, false);
    const int32_t wordLength = integer.BitLength();
    return FXPFromMultiWord(integer, {wordLength, wordLength - fractionBits + zeros, isNegative, isNegative});
}

int32_t DigitOf(char c) { return IsDigit(c) ? c - '0' : (c | 0x20) >= 'a' && (c | 0x20) <= 'f' ? (c | 0x20) - 'a' + 10 : 16; }

}  // namespace

FXP FXPFromDecimalText(std::string_view text, int32_t fractionBitsOrAuto, size_t* used)
{
    Scanner scanner(text);
    double special = 0;
    bool isNegative = false;
    if (TakeSpecialValue(scanner, &special)) {
        *used = scanner.Used();
        return FXP::InitFromFloat64(special);
    }
    scanner.TakeSign(&isNegative);
    DecimalNumber number = TakeDecimalNumber(scanner);
    *used = scanner.Used();
    if (!number.count || number.Top() < -kMaxDigits)
        return FXPZero;
    if (number.Top() >= kFXPMetaMaxIWL * std::log10(2.0) - 1)
        return FXP::InitFromFloat64(isNegative ? -HUGE_VAL : HUGE_VAL);
    for (int32_t i = 0; i < number.power; i++)
        number.digits.MultiplyBy(10);
    return Fit(number.digits, number.power < 0 ? DivideByPowerOfTen(number, fractionBitsOrAuto) : 0, isNegative);
}

FXP FXPFromRadixText(std::string_view text, int32_t bitsPerDigit, bool isSigned, size_t* used)
{
    Scanner scanner(text);
    bool isNegative = false, hasPoint = false;
    const bool hasSign = scanner.TakeSign(&isNegative);
    FXPMultiWord integer(0);
    int32_t wordLength = 0, exponent = 0;
    for (; wordLength < kMaxDigits; scanner.Skip(1)) {
        const int32_t digit = DigitOf(scanner.Peek());
        if (!hasPoint && scanner.Peek() == '.') {
            hasPoint = true;
        } else if (digit < 1 << bitsPerDigit) {
            integer.ShiftLeft(bitsPerDigit).Add(digit);
            wordLength += bitsPerDigit;
            exponent -= hasPoint ? bitsPerDigit : 0;
        } else {
            break;
        }
    }
    if (scanner.Rest().starts_with("x2^")) {
        scanner.Skip(3);
        exponent += std::clamp(scanner.TakeInteger(), kFXPMetaMinIWL / 2, kFXPMetaMaxIWL / 2);
    }
    *used = scanner.Used();
    if (!integer.BitLength())
        return FXPZero;
    // Leading digits that only repeat the sign are dropped, to leave room for others.
    const bool hasSignBit = (isSigned || hasSign) && !isNegative;
    while (wordLength > kMaxWordLength && integer.Bit(wordLength - 1) == (hasSignBit && integer.Bit(wordLength - 2)))
        wordLength--;
    return FXPFromMultiWord(integer, {wordLength, wordLength + exponent, isSigned || hasSign, isNegative});
}
