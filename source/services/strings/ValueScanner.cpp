/*
 * Reads values out of a text by following a format, and fills outputs that can't be read with
 * defaults. Scanner steps through the pieces of the format: Match compares literal text, and
 * ReadValue gives each conversion to a ValueReader, which reads by the kind of the output. Both
 * move the shared cursor m_at, which finally tells how much text was used. A failed conversion
 * ends the scan of several outputs, and Run then resets the outputs not yet reached and works out
 * the index to report. With a single output, a mismatch just leaves the default.
 */
#include "services/strings/ValueScanner.h"
#include "core/JQExcept.h"
#include "files/paths/PathFunctions.h"
#include "services/strings/FormatLanguage.h"
#include "services/strings/TimeValues.h"
#include "text/numbers/NumericSupport.h"
#include "text/numbers/TextToNum.h"
#include "text/strings/CString.h"
#include "types/core/descriptors/TDTypeCode.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <algorithm>
#include <cstring>

namespace {

bool IsSpace(uint8_t c) { return c == ' ' || c == '\t' || c == '\f' || c == '\r' || c == '\n'; }
// Leaves out line ends, unlike IsSpace: a line end in the format must match exactly, while a blank
// in the format may skip line ends in the text.
bool IsFormatSpace(uint8_t c) { return c == ' ' || c == '\t' || c == '\f'; }

// Strings and paths are held through handles, so their own functions must empty them; clearing the
// bytes would lose the handle. Kinds not listed remain as they are.
void SetToZero(const TDR& type, void* datum)
{
    switch (KindOfValue(type)) {
    case kStringValue:
    case kSubStringValue: OrThrow(LStrFromPtr(static_cast<LStrHandle*>(datum), 0, nullptr)); break;
    case kPathValue: OrThrow(CopyPath(nullptr, static_cast<Path*>(datum))); break;
    case kNumberValue:
    case kEnumValue:
    case kBooleanValue:
    case kTimeValue: std::memset(datum, 0, size_t(type.DataSize())); break;
    default: break;
    }
}

// A null datum is an output that is only skipped. If output and default are the same memory, the
// default is already in place.
void SetToDefault(const TDR& type, OrNull<const void*> byDefault, OrNull<void*> datum)
{
    if (!datum || datum == byDefault)
        return;
    if (byDefault)
        OrThrow(type.CopyData(byDefault, datum, nullptr, 0));
    else
        SetToZero(type, datum);
}

// ReadValue stores the default for both outcomes other than kRead, but moves the cursor back for
// kNotThere alone. Readers may thus return kNotThere with the cursor already moved.
enum Outcome {
    kRead,
    kNotThere,    // the output gets its default, and the text remains unread
    kUseDefault,  // the output gets its default, and the text counts as read
};

// Reads one value for one conversion.
class ValueReader {
public:
    ValueReader(const FormatConversion& how, uint8_t decimalPoint, const TDR& type, void* output, bool isSingle, bool fromFile)
        : m_how(how), m_decimalPoint(decimalPoint), m_type(type), m_output(output), m_isSingle(isSingle), m_fromFile(fromFile)
    {}
    // Moves the cursor behind the text that it reads.
    Outcome Read(const uint8_t** cursor, const uint8_t* end);

private:
    bool IsTextCode() const { return m_how.code == 's' || m_how.code == '['; }
    std::string_view Token(const uint8_t** cursor, const uint8_t* end) const;
    Outcome ReadString(const uint8_t** cursor, const uint8_t* end);
    Outcome ReadPath(const uint8_t** cursor, const uint8_t* end);
    Outcome ReadBooleanWord(const uint8_t** cursor, const uint8_t* end);
    Outcome ReadItem(const uint8_t** cursor, const uint8_t* end);
    Outcome ReadTime(const uint8_t** cursor, const uint8_t* end);
    Outcome ReadNumber(const uint8_t** cursor, const uint8_t* end);
    void ReadInteger(const uint8_t** cursor, int32_t length, int32_t base, NumType numType, OrNull<void*> value) const;

    const FormatConversion& m_how;
    uint8_t m_decimalPoint;
    const TDR& m_type;
    void* m_output;  // null if the text is only skipped
    bool m_isSingle, m_fromFile;
};

Outcome ValueReader::Read(const uint8_t** cursor, const uint8_t* end)
{
    const ValueKind kind = KindOfValue(m_type);
    // Spaces before numbers and Booleans are skipped before the width is applied and don't count:
    // width 3 on "  12345" reads 123 and leaves 45. For strings they do count: width 3 on "  abcd"
    // yields just "a".
    if (kind == kNumberValue || kind == kBooleanValue)
        while (*cursor < end && IsSpace(**cursor))
            ++*cursor;
    if (m_how.width > 0 && m_how.width < end - *cursor)
        end = *cursor + m_how.width;
    // The readers below can rely on at least one byte between cursor and end.
    if (*cursor == end)
        return kNotThere;
    switch (kind) {
    case kStringValue:
    case kSubStringValue: return ReadString(cursor, end);
    case kPathValue: return ReadPath(cursor, end);
    case kBooleanValue: return IsTextCode() ? ReadBooleanWord(cursor, end) : ReadNumber(cursor, end);
    case kEnumValue:
        return IsTextCode()                             ? ReadItem(cursor, end)
               : m_how.code == 't' || m_how.code == 'T' ? ReadTime(cursor, end)
                                                        : ReadNumber(cursor, end);
    case kNumberValue:
        return m_how.code == 't' || m_how.code == 'T' ? ReadTime(cursor, end) : m_how.code == '[' ? kNotThere : ReadNumber(cursor, end);
    case kTimeValue: return ReadTime(cursor, end);
    default: return kNotThere;
    }
}

// Returns an empty text if there is no token.
std::string_view ValueReader::Token(const uint8_t** cursor, const uint8_t* end) const
{
    const uint8_t* start = *cursor;
    const uint8_t* behind;
    // A set takes the run of its characters right at the cursor, with no spaces skipped unless
    // they are in the set. Other letters skip spaces and read up to the next one.
    if (m_how.code == '[') {
        const CharacterSet set(m_how.set);
        behind = std::find_if_not(start, end, [&](uint8_t c) { return set.has[c]; });
    } else {
        start = std::find_if_not(start, end, IsSpace);
        behind = std::find_if(start, end, IsSpace);
    }
    // Without a token the cursor stays in front of the skipped spaces. The returned view points
    // into the scanned text.
    if (start != behind)
        *cursor = behind;
    return {reinterpret_cast<const char*>(start), size_t(behind - start)};
}

std::string WithLineFeeds(std::string_view text)
{
    std::string made;
    for (size_t i = 0; i < text.size(); i++) {
        // Two different line end characters in a row are one line end, two equal ones are two:
        // "\r\n" gives one line feed, "\r\r" gives two.
        const bool isPair = i + 1 < text.size() && text[i] != text[i + 1] && (text[i] == '\r' || text[i] == '\n') &&
                            (text[i + 1] == '\r' || text[i + 1] == '\n');
        made += text[i] == '\r' ? '\n' : text[i];
        i += isPair;
    }
    return made;
}

Outcome ValueReader::ReadString(const uint8_t** cursor, const uint8_t* end)
{
    std::string_view text(reinterpret_cast<const char*>(*cursor), size_t(end - *cursor));
    // A single string with 's' takes all the text up to the width, spaces included. Among several
    // outputs it ends at a space, so that the next conversion finds its own text.
    if (m_isSingle && m_how.code == 's')
        *cursor = end;
    else if (text = Token(cursor, end); text.empty())
        return kNotThere;
    // Must live as long as text, which may become a view of it. The cursor has already moved by
    // the length of the unconverted text.
    std::string converted;
    if (m_fromFile && text.find('\r') != text.npos)
        text = converted = WithLineFeeds(text);
    if (m_output)
        OrThrow(LStrFromPtr(static_cast<LStrHandle*>(m_output), int32_t(text.size()), text.data()));
    return kRead;
}

Outcome ValueReader::ReadPath(const uint8_t** cursor, const uint8_t* end)
{
    const std::string_view text = Token(cursor, end);
    if (text.empty())
        return kNotThere;
    const MgErr err = m_output ? FTextToPath(text.data(), int32_t(text.size()), static_cast<Path*>(m_output)) : kNoErr;
    // Running out of memory ends the scan. Other errors mean that the token is no path: it counts
    // as read and the output gets its default.
    if (err == kMemErr)
        OrThrow(err);
    return err ? kUseDefault : kRead;
}

Outcome ValueReader::ReadBooleanWord(const uint8_t** cursor, const uint8_t* end)
{
    static constexpr struct {
        const char* word;
        bool value;
    } words[] = {{"TRUE", true}, {"ON", true}, {"YES", true}, {"FALSE", false}, {"OFF", false},
                 {"NO", false},  {"Y", true},  {"T", true},   {"F", false}};
    // Reads with a cursor of its own, so that an unknown word remains unread for the caller.
    const uint8_t* at = *cursor;
    const std::string_view token = Token(&at, end);
    for (const auto& known : words)
        if (PtrLenStrCaseCmp(token.data(), int32_t(token.size()), known.word, int32_t(std::strlen(known.word))) == 0) {
            if (m_output)
                *static_cast<uint8_t*>(m_output) = known.value;
            *cursor = at;
            return kRead;
        }
    // A single unknown character, such as "?", is consumed and gives the default. A longer unknown
    // word, such as "maybe", isn't there at all.
    if (token.size() != 1)
        return kNotThere;
    *cursor = at;
    return kUseDefault;
}

void StoreItem(const TDR& type, uint32_t item, OrNull<void*> output)
{
    if (output)
        ConvertNum(uL, &item, PlainTypeCode(type.GetTypeCode()), output);
}

// Takes the longest item that the text begins with: with the items "Low" and "Lower", the text
// "Lower 5" gives "Lower" and leaves " 5". Of equal items the first wins. Items may contain
// spaces, since the text isn't split into tokens.
Outcome ValueReader::ReadItem(const uint8_t** cursor, const uint8_t* end)
{
    const CharacterSet set(m_how.set);
    const TDREnum items = TDRBasicNumeric(m_type).GetEnum();
    int32_t longest = 0, found = -1;
    for (int32_t i = 0; i < items.GetNumStrings(); i++) {
        const ConstPStr text = items.GetString(uint32_t(i));
        const int32_t length = text ? text[0] : 0;
        const bool isMember = m_how.code != '[' || std::all_of(text + 1, text + 1 + length, [&](uint8_t c) { return set.has[c]; });
        // The length is compared with the rest of the text before memcmp, which would otherwise
        // read past the end. Empty items never match, as longest starts at 0. Upper and lower case
        // differ.
        if (length > longest && length <= end - *cursor && isMember && !std::memcmp(text + 1, *cursor, size_t(length))) {
            longest = length;
            found = i;
        }
    }
    if (found < 0)
        return kNotThere;
    StoreItem(m_type, uint32_t(found), m_output);
    *cursor += longest;
    return kRead;
}

Outcome ValueReader::ReadTime(const uint8_t** cursor, const uint8_t* end)
{
    int32_t offset = 0;
    // An error is thrown and so stops the scan, while an offset of 0 just means that no time was
    // found.
    if (const MgErr err = TextToTime(m_how, JQSubString(*cursor, int32_t(end - *cursor)), &offset, JQDataPtr(m_type, m_output)))
        throw JQExcept(err, nullptr, nullptr, 0);
    *cursor += offset;
    return offset ? kRead : kNotThere;
}

// Only 'd' reads a signed number; the other integer letters read an unsigned one. The cursor is
// moved by the StrTo functions, and ReadNumber tells from it whether there was a number.
void ValueReader::ReadInteger(const uint8_t** cursor, int32_t length, int32_t base, NumType numType, OrNull<void*> value) const
{
    const bool isSigned = m_how.code == 'd', isInteger = NumClass(numType) <= kUnsignedInt;
    if (isInteger && NumSize(numType) == 8) {
        const int64_t number = isSigned ? StrToInt64Core(cursor, length, numType, base)
                                        : int64_t(StrToUInt64Core(cursor, length, numType, base));
        ConvertNum(isSigned ? iQ : uQ, &number, numType, value);
    } else {
        // Types that aren't integers are read as 32-bit integers and then converted, so with an
        // integer letter even a floating-point output gets no more than 32 bits.
        const NumType readAs = isInteger ? numType : isSigned ? iL : uL;
        const int32_t number = isSigned ? StrToInt32Core(cursor, length, readAs, base)
                                        : int32_t(StrToUInt32Core(cursor, length, readAs, base));
        ConvertNum(isSigned ? iL : uL, &number, numType, value);
    }
}

// Returns 0 for letters that don't stand for an integer, which ReadNumber takes as a sign to read
// a real or complex number.
int32_t BaseOf(uint8_t code) { return code == 'b' ? 2 : code == 'o' ? 8 : code == 'd' || code == 'u' ? 10 : code == 'x' ? 16 : 0; }

Outcome ValueReader::ReadNumber(const uint8_t** cursor, const uint8_t* end)
{
    const ValueKind kind = KindOfValue(m_type);
    // Enums are read with 64 bits, whatever their own size, so that numbers out of range can be
    // limited below instead of being cut to the smaller type first.
    const NumType numType = kind == kBooleanValue ? uB : kind == kEnumValue ? iQ : NumType(PlainTypeCode(m_type.GetTypeCode()));
    const int32_t length = int32_t(end - *cursor);
    const uint8_t* const start = *cursor;
    const int32_t typeAndFlags = numType | (m_how.code == 'p' ? kAllowSIPrefix : 0);
    alignas(8) uint8_t value[16] = {};
    if (const int32_t base = BaseOf(m_how.code))
        ReadInteger(cursor, length, base, numType, value);
    else if (NumClass(numType) == kComplex)
        SciStrToComplex(cursor, length, typeAndFlags, value, m_decimalPoint);
    else
        SciStrToNum(cursor, length, typeAndFlags, value, m_decimalPoint);
    // A cursor that hasn't moved is the sign that no number was found.
    if (*cursor == start)
        return kNotThere;
    // A skipped number must still be parsed, because that is what moves the cursor behind it.
    if (!m_output)
        return kRead;
    if (kind == kBooleanValue)
        *static_cast<uint8_t*>(m_output) = value[0] != 0;
    else if (kind == kEnumValue) {
        int64_t item;
        std::memcpy(&item, value, sizeof item);
        // Limits the number to the items there are: with 3 items, 9 becomes 2 and -4 becomes 0.
        // Without items the result is 0.
        const int64_t last = std::max(TDRBasicNumeric(m_type).GetEnum().GetNumStrings() - 1, 0);
        StoreItem(m_type, uint32_t(std::clamp<int64_t>(item, 0, last)), m_output);
    } else
        std::memcpy(m_output, value, size_t(NumSize(numType)));
    return kRead;
}

// -- The format

class Scanner {
public:
    Scanner(const FormatArguments& outputs, OrNull<const void* const*> defaults, std::string_view format, std::string_view text, bool fromFile)
        : m_outputs(outputs), m_defaults(defaults), m_reader(format), m_start(reinterpret_cast<const uint8_t*>(text.data())), m_at(m_start),
          m_end(m_start + text.size()), m_fromFile(fromFile)
    {}
    ScanResult Run();

private:
    bool Match(std::string_view text, bool hasSpaces);
    bool ReadValue();
    bool ReadPieces();
    const void* DefaultOf(int32_t index) const { return m_defaults ? m_defaults[index] : nullptr; }
    void ResetRest();

    const FormatArguments& m_outputs;
    const void* const* m_defaults;
    FormatReader m_reader;
    // Must be declared before m_at and m_end, which are initialized from it.
    const uint8_t* m_start;
    const uint8_t* m_at;
    const uint8_t* m_end;
    bool m_fromFile;
    int32_t m_begun = 0;       // number of conversions begun
    bool m_hasFailed = false;  // whether the last conversion failed
};

// Returns true if the text continues like the format. At the end of the text, the format may only have white space left.
bool Scanner::Match(std::string_view text, bool hasSpaces)
{
    // A blank in the format matches any amount of white space, even none: "a b" fits "ab" as well
    // as "a \n b". Without hasSpaces every byte must be equal. After a mismatch m_at stays at the
    // byte that differs, and Run counts the text before it as used.
    for (const char c : text) {
        if (hasSpaces && IsFormatSpace(uint8_t(c))) {
            m_at = std::find_if_not(m_at, m_end, IsSpace);
            continue;
        }
        if (m_at == m_end || *m_at != uint8_t(c))
            return false;
        ++m_at;
    }
    return true;
}

bool Scanner::ReadValue()
{
    const int32_t index = m_begun++;
    const TDR& type = m_outputs.TypeOf(index);
    void* const output = m_outputs.DatumOf(index);
    const uint8_t* const start = m_at;
    Outcome outcome = kNotThere;
    // Set in advance so that it also holds if an exception leaves this method.
    m_hasFailed = true;
    const MgErr err = CodeOf([&] {
        outcome = ValueReader(m_reader.Conversion(), m_reader.DecimalPoint(), type, output, m_outputs.IsSingle(), m_fromFile)
                      .Read(&m_at, m_end);
    });
    // The default and the old cursor are restored before the error is thrown again, so the output
    // is defined and the text unread when Run handles it.
    if (err || outcome != kRead)
        SetToDefault(type, DefaultOf(index), output);
    if (err || outcome == kNotThere)
        m_at = start;
    OrThrow(err);
    // For a single value a missing one isn't a failure: it has its default, and the rest of the
    // format is still matched.
    m_hasFailed = outcome == kNotThere && !m_outputs.IsSingle();
    return !m_hasFailed;
}

bool Scanner::ReadPieces()
{
    for (FormatReader::Piece piece = m_reader.Next(); piece != FormatReader::kEnd; piece = m_reader.Next()) {
        const bool isValue = piece == FormatReader::kConversion && m_begun < m_outputs.Count();
        // More conversions than outputs: the surplus ones are compared with the text literally,
        // blanks included.
        if (piece == FormatReader::kConversion && !isValue)
            m_reader.TakeAsText();
        // If the text is used up, the conversion isn't begun. Thus m_begun doesn't count it, and
        // ResetRest gives its output the default.
        if (isValue ? m_at == m_end || !ReadValue() : !Match(m_reader.Text(), piece == FormatReader::kText))
            return false;
    }
    return true;
}

// Sets the outputs that weren't reached to their defaults.
void Scanner::ResetRest()
{
    // Starts at m_begun because ReadValue has already taken care of the outputs before it, the
    // failed one included.
    for (int32_t i = m_begun; i < m_outputs.Count(); i++)
        SetToDefault(m_outputs.TypeOf(i), DefaultOf(i), m_outputs.DatumOf(i));
}

ScanResult Scanner::Run()
{
    ScanResult result;
    bool isRead = false;
    result.err = CodeOf([&] { isRead = ReadPieces(); });
    const bool isSingle = m_outputs.IsSingle();
    // Also covers a format without any conversion, which matches but never touches the output. If
    // the match failed, none of the text counts as used.
    if (isSingle && (!isRead || !m_begun)) {
        (void)CodeOf(
            // Errors of a single value aren't reported.
            [&] { SetToDefault(m_outputs.TypeOf(0), DefaultOf(0), m_outputs.DatumOf(0)); });
        m_at = isRead ? m_at : m_start;
    } else if (!isRead) {
        const MgErr err = CodeOf([&] { ResetRest(); });
        // An error thrown while reading comes first, then one from setting the defaults. A plain
        // mismatch has neither and gets kFormatMatchErr.
        result.err = result.err ? result.err : err ? err : kFormatMatchErr;
        // Counts conversions from 1. With "%d,%d", the text "1," ends before the second conversion
        // and gives 1 + 1 = 2; "1,x" fails within it and gives 2, as it is already counted; "1;2"
        // differs after the first and gives 1. If the text differs before any conversion, the
        // index is 1.
        result.failIndex = m_begun + (!m_hasFailed && (m_at == m_end || !m_begun));
    }
    result.used = int32_t(m_at - m_start);
    return result;
}

}  // namespace

ScanResult ScanValues(const FormatArguments& outputs, OrNull<const void* const*> defaults, std::string_view format, std::string_view text,
                      bool fromFile)
{
    return Scanner(outputs, defaults, format, text, fromFile).Run();
}

// Returns the number of bytes left unread, not of those read: "12 abc" read as a number gives 4.
// The address of byDefault serves as the list of defaults with one element.
int32_t ScanSingleValue(const TDR& type, std::string_view formatOrDefault, std::string_view text, OrNull<const void*> byDefault, OrNull<void*> output)
{
    // With "%s" a single string takes the whole text, spaces included. Other types are read with
    // "%g", for which ValueReader goes by their kind.
    if (formatOrDefault.empty())
        formatOrDefault = type.IsStringOnly() ? "%s" : "%g";
    return int32_t(text.size()) - Scanner(FormatArguments(type, output), &byDefault, formatOrDefault, text, false).Run().used;
}
