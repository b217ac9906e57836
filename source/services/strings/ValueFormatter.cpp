#include "services/strings/ValueFormatter.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "data/units/Units.h"
#include "files/paths/PathFunctions.h"
#include "objects/RefObject.h"
#include "services/strings/RefinedNumbers.h"
#include "services/strings/StringPieces.h"
#include "services/strings/TimeValues.h"
#include "text/numbers/KCode.h"
#include "text/numbers/NumToText.h"
#include "text/numbers/NumericSupport.h"
#include "text/strings/LineEnds.h"
#include "types/core/descriptors/TDTypeCode.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <algorithm>
#include <cmath>
#include <cstring>

// -- Padding

static std::string& RoomFor(size_t length, std::string* text)
{
    // The check comes before the caller appends, so the text is still unchanged when this throws.
    if (text->size() + length > size_t(kMaxMadeString))
        throw std::bad_alloc();
    return *text;
}

// The character pad fills the gap, but how.padWithZeros decides on which side of it the sign goes.
// The two must agree, so callers pass '0' exactly when the flag is set and clear the flag where
// they want blanks.
static void PutPadded(const FormatConversion& how, std::string_view value, char pad, std::string* to)
{
    constexpr int32_t kGreatestWidth = 0xFFFF;  // a limit: a few damaged bytes could otherwise ask for all memory
    if (how.width > kGreatestWidth)
        throw std::bad_alloc();
    std::string& text = RoomFor(value.size() + size_t(how.width), to);
    const bool isNegative = !value.empty() && value[0] == '-', showsPlus = how.plus && !isNegative;
    if (!how.width && !showsPlus) {
        text += value;
        return;
    }
    // The plus sign takes one place of the width: 42 with a plus and width 6 leaves 6 - 2 - 1 = 3
    // characters to fill. A value wider than the field gives 0 and is printed whole.
    const int64_t padding = std::max<int64_t>(int64_t(how.width) - int64_t(value.size()) - showsPlus, 0);
    if (how.leftJustify) {
        if (showsPlus)
            text += '+';
        // Left-justified values are filled up with blanks even if zeros were asked for, since
        // zeros behind a number would change its value.
        text += value;
        text.append(size_t(padding), ' ');
        return;
    }
    // Zeros belong between the sign and the digits, so the minus sign is taken off the value and
    // written first: -42 with width 8 becomes -0000042. With blanks the sign stays at the digits.
    if (how.padWithZeros && isNegative) {
        text += '-';
        value.remove_prefix(1);
    }
    if (how.padWithZeros && showsPlus)
        text += '+';
    text.append(size_t(padding), pad);
    if (!how.padWithZeros && showsPlus)
        text += '+';
    text += value;
}

// A negative precision means that none was given. Precision 0 yields an empty text, and one beyond
// the end yields the whole value. The count is in bytes.
static std::string_view Cut(const FormatConversion& how, std::string_view value)
{
    return how.precision < 0 ? value : value.substr(0, size_t(how.precision));
}

// Only numbers are padded with zeros; text gets blanks.
static void PutText(const FormatConversion& how, std::string_view value, std::string* to)
{
    if (!how.padWithZeros)
        return PutPadded(how, Cut(how, value), ' ', to);
    // With the flag left on, PutPadded would take a leading minus sign of a text for that of a
    // number and write it before the blanks.
    FormatConversion withBlanks = how;
    withBlanks.padWithZeros = false;
    PutPadded(withBlanks, Cut(how, value), ' ', to);
}

// Prints the names of values, which have no signs.
static void PutName(FormatConversion how, std::string_view value, std::string* to)
{
    how.plus = how.padWithZeros = false;
    PutPadded(how, value, ' ', to);
}

// -- Numbers

static int16_t IntegerKCode(uint8_t code)  // returns 0 if the code is that of a real number
{
    switch (code) {
    case 'b': return kBinaryKCode;
    case 'd': return kDecimalKCode;
    case 'o': return kOctalKCode;
    case 'u': return kUnsignedKCode;
    case 'x': return kHexKCode;
    }
    return 0;
}

// A null value is passed on to NumToTextEx as it is. The code is a copy because the call takes its
// address.
static void PutNumber(const FormatConversion& how, uint8_t decimalPoint, int32_t numType, OrNull<const void*> value, KCode kCode, std::string* to)
{
    char text[1024];
    const int32_t length = NumToTextEx(value, NumType(numType), &kCode, text, sizeof text, decimalPoint);
    PutPadded(how, {text, size_t(length)}, how.padWithZeros ? '0' : ' ', to);
}

namespace {

// Serves one number and one call of Put, which may replace the label. It keeps a reference to the
// conversion, so that must outlive it.
class NumberFormatter {
public:
    NumberFormatter(const FormatConversion& how, uint8_t decimalPoint, ValueKind kind, const TDR& type, OrNull<const void*> datum);
    void Put(std::string* to);

private:
    void ConvertToLabel(const TDR& type);
    int16_t ChooseKCode() const;
    bool IsLarge(OrNull<const void*> value, int32_t numType) const;
    std::string Print(KCode kCode, OrNull<int32_t*> decade) const;
    std::string PrintWithPrefix(KCode kCode);

    const FormatConversion& m_how;
    uint8_t m_decimalPoint;
    int32_t m_numType;
    // Points to the caller's datum, or to m_boolean or m_converted in this same object. A copied
    // object would therefore still point into the old one.
    const void* m_value;
    uint32_t m_boolean = 0;
    double m_converted[2] = {};
    int32_t m_precision;
    bool m_hasUnits = false;
    std::string m_label;
    int32_t m_decade = kNoUnitPrefix;  // the decade of the label's prefix
};

// Whether there are units is derived from the original type code, so this must happen before the
// body reduces the code to that of the plain number. The precision is 6 if none was given.
NumberFormatter::NumberFormatter(const FormatConversion& how, uint8_t decimalPoint, ValueKind kind, const TDR& type, OrNull<const void*> datum)
    : m_how(how), m_decimalPoint(decimalPoint), m_numType(type.GetTypeCode()), m_value(datum),
      m_precision(how.precision < 0 ? 6 : std::min<int32_t>(how.precision, kMaxKCodePrecision)),
      m_hasUnits(m_numType >= kTCUnitFloat32 && m_numType <= kTCUnitComplexExt)
{
    m_numType = PlainTypeCode(TDTypeCode(m_numType));
    // A Boolean is widened to the number 0 or 1, whatever nonzero byte stands for true. As m_value
    // then points to m_boolean, a missing datum prints like false.
    if (kind == kBooleanValue) {
        m_boolean = datum && *static_cast<const uint8_t*>(datum);
        m_value = &m_boolean;
        m_numType = uL;
    }
    if (m_hasUnits && how.hasLabel)
        ConvertToLabel(type);
    else if (m_hasUnits)
        m_label = UnitsToString(type);
}

// If the label isn't a unit that fits these numbers, it is shown with a question mark, and the number isn't converted.
void NumberFormatter::ConvertToLabel(const TDR& type)
{
    double offset, factor;
    m_label = m_how.label;
    if (!UnitStringToFactorOffset(m_label.c_str(), &offset, &factor, type, &m_decade)) {
        m_label.insert(0, "?");
        // Without a decade, Put doesn't try to fit a prefix to a label that isn't a valid unit.
        m_decade = kNoUnitPrefix;
        return;
    }
    const bool isComplex = NumClass(m_numType) == kComplex;
    if (m_value)
        ConvertNum(m_numType, m_value, isComplex ? cD : fD, m_converted);
    // The offset is subtracted after the division, so it counts in units of the label: with factor
    // 2 and offset 10, 50 becomes 15. The second element, the imaginary part, is only scaled.
    m_converted[0] = m_converted[0] / factor - offset;
    m_converted[1] /= factor;
    m_numType = isComplex ? cD : fD;
    m_value = m_converted;
}

// Returns true if the first digit is too far from the decimal point for fixed notation.
bool NumberFormatter::IsLarge(OrNull<const void*> value, int32_t numType) const
{
    double x;
    ConvertNum(numType, value, fD, &x);
    x = std::fabs(x);
    // Zero has no first digit to measure, and infinities and NaN have no useful logarithm. They
    // keep fixed notation.
    if (x == 0 || !std::isfinite(x))
        return false;
    // With precision 6 and no significant digits the bound is 7, so 10000000 is large and 9999999
    // isn't. With 3 significant digits it falls to 4, that is, 10000. The test for 10 keeps values
    // from 0.0001 up to 10 in fixed notation however many significant digits are asked for.
    return x < 1e-4 || (x >= 10 && std::log10(x) >= m_precision - m_how.significantDigits + 1);
}

// An integer letter wins over everything else. With the usual precision 6, 'e' gives 7, or 137 in
// engineering form, and 'p' gives 106. Letters that mean nothing for a number fall back to fixed
// notation, and 'g' decides by size.
int16_t NumberFormatter::ChooseKCode() const
{
    const int16_t fixed = FixedKCode(m_precision);
    int32_t scientific = std::min<int32_t>(m_precision + 1, kMaxKCodePrecision);
    if (m_how.engineering)
        scientific = std::min(scientific + 130, 162);
    if (const int16_t kCode = IntegerKCode(m_how.code))
        return kCode;
    switch (m_how.code) {
    case 'e': return int16_t(scientific);
    case 'p': return int16_t(std::min(m_precision + 1 + 99, 130));
    case 'g': break;
    default: return fixed;
    }
    // Without a value there is no size to judge by.
    if (!m_value)
        return fixed;
    if (NumClass(m_numType) != kComplex)
        return IsLarge(m_value, m_numType) ? int16_t(scientific) : fixed;
    const int32_t part = ComplexPartType(m_numType);
    // The imaginary part lies directly behind the real one. Both share one notation, so a single
    // part out of range switches the whole number.
    const bool isLarge = m_value && (IsLarge(m_value, part) || IsLarge(static_cast<const uint8_t*>(m_value) + NumSize(part), part));
    return isLarge ? int16_t(scientific) : fixed;
}

// Significant digits and trimmed zeros need the refined printer, which gets the precision
// separately. The plain one gets just the code.
std::string NumberFormatter::Print(KCode kCode, OrNull<int32_t*> decade) const
{
    if (m_how.significantDigits || m_how.trimZeros)
        return FormatNumberRefined(m_value, NumType(m_numType), kCode, m_precision, m_how.significantDigits, m_how.trimZeros, m_decimalPoint,
                                   decade);
    char text[1024];
    return {text, size_t(NumToTextEx(m_value, NumType(m_numType), &kCode, text, sizeof text, m_decimalPoint, decade))};
}

// The number and its label share one prefix: it is chosen to suit the number, and shown with the label.
std::string NumberFormatter::PrintWithPrefix(KCode kCode)
{
    int32_t decade = m_decade;
    const std::string text = Print(kCode, &decade);
    std::string label = m_label;
    if (decade == m_decade || !SetUnitPrefix(&label, decade)) {
        m_label = label;
        return text;
    }
    return Print(kCode, nullptr);
}

// The first two branches need a value; a null one ends in PutNumber. The prefix is tried only if
// ConvertToLabel has found a decade for the label.
void NumberFormatter::Put(std::string* to)
{
    const int16_t kCode = ChooseKCode();
    const bool isInteger = kCode >= kDecimalKCode && kCode <= kBinaryKCode;
    const char pad = m_how.padWithZeros ? '0' : ' ';
    if (!isInteger && m_value && m_decade != kNoUnitPrefix && kCode > kBinaryKCode)
        PutPadded(m_how, PrintWithPrefix(kCode), pad, to);
    else if (!isInteger && m_value && (m_how.significantDigits || m_how.trimZeros))
        PutPadded(m_how, Print(kCode, nullptr), pad, to);
    else
        PutNumber(m_how, m_decimalPoint, m_numType, m_value, kCode, to);
    // The label comes after the padding and so doesn't count toward the width. It must also be
    // read after PrintWithPrefix, which may have changed it. Integer codes print the bare number.
    if (m_hasUnits && !isInteger)
        *to += ' ' + m_label;
}

// -- All kinds

class Formatter {
public:
    Formatter(const FormatArguments& arguments, bool toFile, std::string* text) : m_arguments(arguments), m_toFile(toFile), m_text(text) {}
    void Run(const FormatParts& format);

private:
    void PutValue(const TDR& type, OrNull<const void*> datum);
    void PutString(std::string_view value);
    void PutView(OrNull<const SString*> view);
    void PutEnum(const TDR& type, OrNull<const void*> datum);
    void PutPath(OrNull<ConstPath> path);
    void PutRefnum(const RefObject* object);
    void PutTime(const TDR& type, const void* datum);

    const FormatArguments& m_arguments;
    // The part being printed. Run sets it before PutValue, and the other printers read their
    // conversion from it, so none of them may be called earlier.
    const FormatPart* m_part = nullptr;
    bool m_toFile;
    std::string* m_text;
};

void Formatter::Run(const FormatParts& format)
{
    int32_t next = 0;
    for (const FormatPart& part : format) {
        if (!part.text.empty())
            RoomFor(part.text.size(), m_text) += part.text;
        if (!part.hasConversion)
            break;
        m_part = &part;
        // Positions count from 1 and also move the place for what follows: position 3 prints the
        // argument with index 2, and a next conversion without a position takes index 3. A single
        // argument ignores positions.
        if (part.conversion.position && !m_arguments.IsSingle())
            next = part.conversion.position - 1;
        PutValue(m_arguments.TypeOf(next), m_arguments.DatumOf(next));
        next++;
    }
}

void Formatter::PutValue(const TDR& type, OrNull<const void*> datum)
{
    const FormatConversion& how = m_part->conversion;
    const TDTypeCode typeCode = type.GetTypeCode();
    // Numbers without labels are by far the most common case.
    if (const int16_t kCode = IntegerKCode(how.code); kCode && IsBasicNumericCode(typeCode) && !how.hasLabel)
        return PutNumber(how, m_part->decimalPoint, PlainTypeCode(typeCode), datum, kCode, m_text);
    // These letters change the form of numbers, enums and Booleans. For the other kinds the kind
    // alone selects the printer.
    const bool isText = how.code == 's' || how.code == '[', isTime = how.code == 't' || how.code == 'T';
    switch (const ValueKind kind = KindOfValue(type)) {
    case kNoValue: break;
    case kStringValue: PutString(datum ? ViewOf(*static_cast<const LStrHandle*>(datum)) : std::string_view()); break;
    case kSubStringValue: PutView(static_cast<const SString*>(datum)); break;
    case kPathValue: PutPath(datum ? *static_cast<const Path*>(datum) : nullptr); break;
    case kRefnumValue: PutRefnum(datum ? *static_cast<RefObject* const*>(datum) : nullptr); break;
    case kTimeValue: PutTime(type, datum); break;
    case kNumberValue:
    case kEnumValue:
    case kBooleanValue:
        if (isText && kind == kBooleanValue)
            PutText(how, datum && *static_cast<const uint8_t*>(datum) ? "TRUE" : "FALSE", m_text);
        else if (isText && kind == kEnumValue)
            PutEnum(type, datum);
        else if (isTime && kind != kBooleanValue)
            PutTime(type, datum);
        else
            NumberFormatter(how, m_part->decimalPoint, kind, type, datum).Put(m_text);
    }
}

// Line ends are converted before width and precision are applied, so both count the bytes that
// reach the file. Text without a carriage return is passed on without a copy.
void Formatter::PutString(std::string_view value)
{
    if (!m_toFile || value.find('\r') == value.npos)
        return PutText(m_part->conversion, value, m_text);
    std::string copy(value);
    copy.resize(ConvertLineEnds(reinterpret_cast<uint8_t*>(copy.data()), uint32_t(copy.size())));
    PutText(m_part->conversion, copy, m_text);
}

void Formatter::PutView(OrNull<const SString*> view)
{
    // A missing view or a negative length counts as empty, and then neither the text pointer nor
    // the stride is used.
    const int32_t length = view ? std::max(view->length, 0) : 0;
    if (!length || view->stride == 1)
        return PutString({length ? reinterpret_cast<const char*>(view->text) : "", size_t(length)});
    std::string copy(size_t(length), 0);
    // Collects bytes that lie apart: with stride 4 and length 3, those at 0, 4 and 8.
    for (int32_t i = 0; i < length; i++)
        copy[size_t(i)] = char(view->text[i * view->stride]);
    PutString(copy);
}

void Formatter::PutEnum(const TDR& type, OrNull<const void*> datum)
{
    const TDREnum items = TDRBasicNumeric(type).GetEnum();
    uint32_t item = 0;
    if (datum)
        ConvertNum(PlainTypeCode(type.GetTypeCode()), datum, uL, &item);
    // Values beyond the last item show the last one: 7 in an enum of 3 items gives index 2. An
    // enum without items asks for index 0, and a null result prints as empty text. The first byte
    // of an item is its length.
    const ConstPStr text = items.GetString(std::min(item, uint32_t(std::max(items.GetNumStrings() - 1, 0))));
    PutText(m_part->conversion, text ? std::string_view(reinterpret_cast<const char*>(text + 1), text[0]) : std::string_view(), m_text);
}

// The precision shortens a path, whereas PutRefnum prints its name uncut.
void Formatter::PutPath(OrNull<ConstPath> path)
{
    AutoDSHandle<LStrHandle> text;
    if (path)
        OrThrow(FPathToDSString(path, text.Slot()));
    PutName(m_part->conversion, Cut(m_part->conversion, ViewOf(text.Get())), m_text);
}

void Formatter::PutRefnum(const RefObject* object)
{
    AutoDSHandle<LStrHandle> name;
    OrThrow(CopyRsrcObjNameToStr(object, name.Slot(), -1));
    PutName(m_part->conversion, ViewOf(name.Get()), m_text);
}

// Also serves plain numbers and enums that are printed with a time letter. The cast is needed
// because JQDataPtr takes a pointer to writable data.
void Formatter::PutTime(const TDR& type, const void* datum)
{
    const FormatConversion& how = m_part->conversion;
    const JQDataPtr value(type, const_cast<void*>(datum));
    AutoDSHandle<LStrHandle> text;
    // A single time stamp has the same form for all format codes.
    OrThrow(TimeToText(how, value, text.Slot()));
    PutPadded(how, ViewOf(text.Get()), how.padWithZeros ? '0' : ' ', m_text);
}

}  // namespace

// Values are appended as they are made. After an error, textInOut keeps what was added before it.
MgErr FormatValues(const FormatArguments& arguments, const FormatParts& format, bool toFile, std::string* textInOut)
{
    return CodeOf([&] { Formatter(arguments, toFile, textInOut).Run(format); });
}

MgErr FormatValue(const TDR& type, OrNull<const void*> datum, std::string_view format, std::string* textInOut)
{
    return CodeOf([&] { Formatter(FormatArguments(type, datum), false, textInOut).Run(FormatParts(format, 1)); });
}
