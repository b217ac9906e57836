/*
 * Translates unit texts into a factor, an offset and exponents of base units, and back.
 * ParseUnitString runs a UnitParser, which reads names through the Lex functions and merges one
 * unit after another into a single UnitConversion. Derived units come from Conversions, a list
 * that is made on first use by running the same parser over the definitions in the unit table.
 * UnitsToString searches that list for a matching name, while SetUnitPrefix edits the text and
 * computes no conversion.
 */
#include "data/units/Units.h"
#include "core/DebugStream.h"
#include "data/units/UnitTable.h"
#include "text/numbers/SIPrefix.h"
#include "text/numbers/TextToNum.h"
#include "text/strings/CString.h"
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <numbers>
#include <string_view>
#include <vector>

namespace {

constexpr int32_t kUserUnits = 9, kFirstBase = -kUserUnits, kInvalidUnit = 9;
constexpr int32_t kBaseUnits = 9, kSIPrefixes = 20;
constexpr int32_t kMaxExponent = 1000;

// Shifts a unit's number to its place in the array: $1 is number -1 and has place 8, the first SI
// unit has place 9, and kInvalidUnit has the last place, 18.
int32_t& ExponentOf(UnitConversion& conversion, int32_t index) { return conversion.exponents[size_t(index - kFirstBase)]; }

// The conversions of all units except the base units. A unit's definition uses only units before it
// in the table.
class Conversions {
public:
    static const Conversions& Get()
    {
        static const Conversions S_inst;
        return S_inst;
    }
    static const UnitConversion* Find(size_t unit);  // null for a base unit

private:
    // Parsing a definition calls Find, which would enter Get() again while its static object is
    // still being initialized. S_known prevents this by giving Find the unfinished list.
    Conversions()
    {
        S_known = &m_list;
        m_list.reserve(std::size(kUnits));
        for (const UnitDefinition& unit : kUnits) {
            UnitConversion conversion;
            const char* cursor = unit.definition;
            if (const UnitError err = cursor ? UnitError(ParseUnitString(&cursor, &conversion, true, nullptr)) : kUnitOk)
                DBG_REPORT(kDWarn, "error " << err << " on unit conversion:" << unit.definition << " at #" << cursor);
            // Base units, which have no definition, and units with errors are added too, because
            // Find uses the index in the table as the index in this list.
            m_list.push_back(conversion);
        }
        S_known = nullptr;
    }

    // Other threads see null here and wait in Get() until the list is complete, so they never read
    // it while it grows.
    static thread_local const std::vector<UnitConversion>* S_known;  // set only while the list is being made
    std::vector<UnitConversion> m_list;
};
thread_local const std::vector<UnitConversion>* Conversions::S_known;

const UnitConversion* Conversions::Find(size_t unit)
{
    static constexpr UnitConversion nothing;
    if (unit < size_t(kBaseUnits))
        return nullptr;
    const std::vector<UnitConversion>& list = S_known ? *S_known : Get().m_list;
    // While the list is being made, it holds just the units before the current one. A definition
    // that names a later unit gets a factor of 1 and no exponents.
    if (unit < list.size())
        return &list[unit];
    DBG_REPORT(kDWarn, "bad (fwd) reference in gUtable");
    return &nothing;
}

bool IsBlank(char c) { return c == ' ' || c == '\t'; }
// An operator other than '/' doesn't end a name, so a blank has to stand before '*', '+' or '-'.
bool EndsName(char c) { return !c || IsBlank(c) || c == '^' || c == '/'; }

void SkipBlanks(const char** cursor)
{
    while (IsBlank(**cursor))
        ++*cursor;
}

// A unit that was read from a text: from the table, or defined by the user.
struct NamedUnit {
    size_t index = 0;    // index in the table
    int32_t user = 0;    // number of a unit that the user defined, -9 to -1; 0 for a unit from the table
    int32_t prefix = 0;  // power of ten

    bool IsKilogram() const { return !user && !std::strcmp(kUnits[index].symbol, "kg"); }
};

UnitError LexUserUnit(const char** cursor, NamedUnit* unit)
{
    const char* const digit = *cursor + 1;
    // Only one digit is allowed: "$3" gives -3, but "$12" is an error and isn't read as "$1"
    // followed by 2.
    if (*digit < '1' || *digit > '9' || IsDigit(uint8_t(digit[1])))
        return kUnitUserErr;
    unit->user = '0' - *digit;
    *cursor = digit + 1;
    return kUnitOk;
}

UnitError LexUnitName(const char** cursor, NamedUnit* unit)
{
    SkipBlanks(cursor);
    if (!**cursor)
        return kUnitEndErr;
    if (**cursor == '$')
        return LexUserUnit(cursor, unit);
    size_t longest = 0;
    for (size_t i = 0; i < std::size(kUnits); i++) {
        const size_t length = std::strlen(kUnits[i].symbol);
        // Since a name must end behind the match, two symbols of different length can both fit
        // only if the longer one contains a blank, '^' or '/'. Of equal symbols, the first in the
        // table wins.
        if (length > longest && !std::strncmp(*cursor, kUnits[i].symbol, length) && EndsName((*cursor)[length])) {
            longest = length;
            unit->index = i;
        }
    }
    *cursor += longest;
    return longest ? kUnitOk : kUnitUnknownErr;
}

// Reads the longest prefix that fits, such as "da" and not "d". A dash may follow it.
int32_t LexPrefix(const char** cursor)
{
    size_t longest = 0;
    int32_t power = 0;
    for (int32_t i = 1; i <= kSIPrefixes; i++) {
        const char* const text = SIPrefixText(SIPrefixExponent(i));
        const size_t length = std::strlen(text);
        if (length > longest && !std::strncmp(*cursor, text, length)) {
            longest = length;
            power = SIPrefixExponent(i);
        }
    }
    *cursor += longest;
    *cursor += longest && **cursor == '-';
    return power;
}

// Reads a unit's name or, if there is none, a prefix and a name.
UnitError LexUnit(const char** cursor, NamedUnit* unit)
{
    SkipBlanks(cursor);
    const char* const start = *cursor;
    const UnitError err = LexUnitName(cursor, unit);
    // The whole name is tried before any prefix, so "kg" is found as a table entry with prefix 0.
    // An error at the end of the text or in a user unit is final, because no prefix could mend it.
    if (err != kUnitUnknownErr)
        return err;
    *cursor = start;
    unit->prefix = LexPrefix(cursor);
    const bool isUnit = unit->prefix && !LexUnitName(cursor, unit);
    // "kg" already contains a prefix, so a second one, as in "mkg", is refused. The cursor then
    // returns to the start of the unit, where the error is reported.
    if (isUnit && !unit->IsKilogram())
        return kUnitOk;
    *cursor = start;
    return kUnitUnknownErr;
}

bool LexNumber(const char** cursor, double* number)
{
    SkipBlanks(cursor);
    if (!std::strncmp(*cursor, "pi", 2) && EndsName((*cursor)[2])) {
        *number = std::numbers::pi;
        *cursor += 2;
        return true;
    }
    // A sign isn't part of a number here, so "* -2" is an error.
    if (!IsDigit(uint8_t(**cursor)) && **cursor != '.')
        return false;
    const uint8_t* end = reinterpret_cast<const uint8_t*>(*cursor);
    *number = SciTextToFloat64(&end, int32_t(std::strlen(*cursor)), '.', 0);
    const bool isNumber = end != reinterpret_cast<const uint8_t*>(*cursor);
    *cursor = reinterpret_cast<const char*>(end);
    return isNumber;
}

UnitError LexExponent(const char** cursor, int32_t* exponent)
{
    *exponent = 1;
    // Looks ahead with a copy, so that without a '^' the cursor stays directly behind the name.
    const char* at = *cursor;
    SkipBlanks(&at);
    if (*at != '^')
        return kUnitOk;
    const uint8_t* const start = reinterpret_cast<const uint8_t*>(++at);
    const uint8_t* end = start;
    *exponent = StrToInt32Core(&end, int32_t(std::strlen(at)), iL, 10);
    *cursor = reinterpret_cast<const char*>(end);
    // Widened to 64 bits because the absolute value of the smallest int32_t doesn't fit in 32
    // bits.
    return end == start || std::abs(int64_t(*exponent)) > kMaxExponent ? kUnitExponentErr : kUnitOk;
}

// Reads the text from left to right. After each step, (v + offset) * factor is the result of
// everything read so far, so the order of the operators matters and there is no precedence.
class UnitParser {
public:
    UnitParser(const char** cursor, UnitConversion* conversion, bool allowNumbers)
        : m_cursor(cursor), m_to(*conversion), m_allowNumbers(allowNumbers)
    {}
    UnitError Parse(OrNull<int32_t*> prefixPower);

private:
    UnitError ReadOperator();
    UnitError ReadDivision();
    int32_t ReadUnit(OrNull<int32_t*> prefixPower);
    UnitError AddDefined(const UnitConversion& unit, int32_t exponent);

    const char** m_cursor;
    UnitConversion& m_to;
    bool m_allowNumbers;
    bool m_isDenominator = false;  // whether the next unit is in the denominator
    bool m_isFirst = true;
};

UnitError UnitParser::ReadOperator()
{
    const char operation = **m_cursor;
    if (!m_allowNumbers || m_isDenominator)
        return kUnitOperatorErr;
    double number = 0;
    ++*m_cursor;
    if (!LexNumber(m_cursor, &number))
        return kUnitNumberErr;
    if (operation == '*')
        m_to.factor *= number;
    else
        m_to.offset += (operation == '+' ? number : -number) / m_to.factor;
    return kUnitOk;
}

UnitError UnitParser::ReadDivision()
{
    if (m_isDenominator)
        return kUnitUnknownErr;
    const char* at = *m_cursor + 1;
    double number = 0;
    // A slash before a number divides the factor; before anything else it puts the next unit in
    // the denominator. The cursor moves only on success, so an error for a forbidden number points
    // at the slash.
    if (!LexNumber(&at, &number))
        m_isDenominator = true;
    else if (!m_allowNumbers)
        return kUnitOperatorErr;
    else
        m_to.factor /= number;
    *m_cursor = at;
    return kUnitOk;
}

UnitError UnitParser::AddDefined(const UnitConversion& unit, int32_t exponent)
{
    // A unit with an offset can be neither raised to a power nor put in the denominator, where its
    // exponent is -1.
    if (unit.offset != 0 && exponent != 1)
        return kUnitOffsetErr;
    // The offset has to come first, because it is divided by the factor from before this unit.
    // Suppose degC has offset 273.15 and factor 1: in "- 32 * 5 / 9 degC" the offset is -32 and
    // the factor 5/9 by then, so the sum is -32 + 491.67 = 459.67.
    m_to.offset += unit.offset / m_to.factor;
    m_to.factor *= std::pow(unit.factor, exponent);
    for (size_t i = 0; i < unit.exponents.size(); i++)
        m_to.exponents[i] += unit.exponents[i] * exponent;
    return kUnitOk;
}

int32_t UnitParser::ReadUnit(OrNull<int32_t*> prefixPower)
{
    NamedUnit unit;
    int32_t exponent;
    UnitError err = LexUnit(m_cursor, &unit);
    if (!err)
        err = LexExponent(m_cursor, &exponent);
    if (err)
        return err;
    // Only a first unit with exponent 1 in the numerator reports its prefix: "km/h" gives 3, but
    // "km^2" and "/km" leave kNoUnitPrefix.
    if (prefixPower && m_isFirst && !m_allowNumbers && !m_isDenominator && exponent == 1)
        *prefixPower = unit.prefix;
    m_isFirst = false;
    // A slash applies to one unit only: in "m/s kg" the kg is in the numerator again.
    if (std::exchange(m_isDenominator, false))
        exponent = -exponent;
    // The exponent applies to the prefix too: "km^2" gives 10^(3 * 2), and "/ms" gives 10^(-3 *
    // -1) = 1000.
    m_to.factor *= std::pow(10., unit.prefix * exponent);
    const UnitConversion* const defined = unit.user ? nullptr : Conversions::Find(unit.index);
    if (defined)
        return AddDefined(*defined, exponent);
    ExponentOf(m_to, unit.user ? unit.user : int32_t(unit.index)) += exponent;
    return 0;
}

UnitError UnitParser::Parse(OrNull<int32_t*> prefixPower)
{
    UnitError err = kUnitOk;
    while (!err) {
        SkipBlanks(m_cursor);
        switch (**m_cursor) {
        // The text must not end while a slash still waits for its unit.
        case 0: return m_isDenominator ? kUnitEndErr : kUnitOk;
        case '+':
        case '-':
        case '*': err = ReadOperator(); break;
        case '/': err = ReadDivision(); break;
        default: err = UnitError(ReadUnit(prefixPower));
        }
    }
    return err;
}

// Returns whether the text is "-", which stands for a number with units of which none has an
// exponent.
bool IsNoUnit(const char* text)
{
    SkipBlanks(&text);
    if (*text++ != '-')
        return false;
    SkipBlanks(&text);
    return !*text;
}

UnitConversion ExponentsOf(const TDR& type)
{
    UnitConversion conversion;
    const TDRUnits units(TDRBasicNumeric(type).Imp()->GetUnits());
    // The offset stays 0 and the factor 1, as a type stores its numbers in base units.
    for (int32_t i = kFirstBase; i <= kInvalidUnit; i++)
        ExponentOf(conversion, i) = units.GetExponent(i);
    return conversion;
}

bool HasUnits(const TDR& type) { return type.IsBasicNumeric() && type.HasUnits(); }

std::string BaseUnitText(int32_t index)
{
    return index < 0 ? "$" + std::to_string(-index) : index == kInvalidUnit ? "??" : kUnits[index].symbol;
}

}  // namespace

int32_t ParseUnitString(const char** cursorInOut, UnitConversion* conversion, bool allowNumbers, OrNull<int32_t*> prefixPower)
{
    *conversion = {};
    if (prefixPower)
        *prefixPower = kNoUnitPrefix;
    // Has to be asked before parsing, because the parser would take the dash for a subtraction.
    if (IsNoUnit(*cursorInOut)) {
        *cursorInOut += std::strlen(*cursorInOut);
        return 0;
    }
    return UnitParser(cursorInOut, conversion, allowNumbers).Parse(prefixPower);
}

bool UnitStringToFactorOffset(const char* unitOrNone, double* offset, double* factor, const TDR& type, OrNull<int32_t*> prefixPower)
{
    UnitConversion conversion;
    *offset = *factor = 0;
    // The parse must run before the comparison, which reads its result. The exponents must match
    // exactly: "km/h" fits any speed, but not a length. On failure, both results stay 0.
    if (!HasUnits(type) || ParseUnitString(&unitOrNone, &conversion, false, prefixPower) || conversion.exponents != ExponentsOf(type).exponents)
        return false;
    *offset = conversion.offset;
    *factor = conversion.factor;
    return true;
}

std::string UnitsToString(const TDR& type)
{
    if (!HasUnits(type))
        return "";
    UnitConversion units = ExponentsOf(type);
    // The comparison includes factor and offset, so only a unit with factor 1 and offset 0 can
    // give its name. An hour, with a factor of 3600, never stands for a time in seconds.
    for (size_t i = 0; i < std::size(kUnits); i++)
        if (const UnitConversion* const defined = Conversions::Find(i); defined && *defined == units)
            return kUnits[i].symbol;
    std::string text;
    for (int32_t i = kFirstBase; i <= kInvalidUnit; i++)
        if (const int32_t exponent = ExponentOf(units, i)) {
            text += (text.empty() ? "" : " ") + BaseUnitText(i);
            if (exponent != 1)
                text += "^" + std::to_string(exponent);
        }
    return text;
}

int32_t SetUnitPrefix(std::string* unitInOut, int32_t power)
{
    const char* cursor = unitInOut->c_str();
    // strchr also finds the terminating zero, so an empty text has to be excluded here; LexUnit
    // refuses it below.
    if (!SIPrefixText(power) || (*cursor && std::strchr("*+-/", *cursor)))
        return 1;
    SkipBlanks(&cursor);
    const size_t start = size_t(cursor - unitInOut->c_str());
    NamedUnit unit;
    int32_t exponent;
    if (LexUnit(&cursor, &unit))
        return 1;
    // Marks the end of the name before an exponent is read, so that an explicit "^1" and the rest,
    // such as "/h", are kept.
    const char* const behind = cursor;
    if (LexExponent(&cursor, &exponent) || exponent != 1)
        return 1;
    if (unit.prefix == power)
        return 0;
    std::string symbol = unit.user ? BaseUnitText(unit.user) : kUnits[unit.index].symbol;
    const bool isKilogram = unit.IsKilogram();
    // For kg, the power is relative to kg, while prefixes go with "g". A power of -6 becomes -3
    // and gives "mg"; 24 becomes 27, for which there is no prefix.
    if (isKilogram) {
        symbol = "g";
        power += 3;
        if (!SIPrefixText(power))
            return kNotSupportedErr;
    }
    std::string made = SIPrefixText(power) + symbol;
    const char* name = made.c_str();
    NamedUnit read;
    const bool isMass = symbol == "g";  // grams need no dash: "kg" is the right unit even if it is read as a single name
    // If prefix and symbol together read as another unit's name, a dash separates them, and
    // LexPrefix skips it when the text is read again.
    if (power && !isMass && !LexUnitName(&name, &read))
        made.insert(std::strlen(SIPrefixText(power)), "-");
    unitInOut->replace(start, size_t(behind - unitInOut->c_str()) - start, made);
    return 0;
}
