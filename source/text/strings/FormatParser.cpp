// Numeric format strings, and functions that time formats use as well.
#include "text/strings/FormatParser.h"
#include "core/DebugStream.h"
#include "text/numbers/NumericSupport.h"
#include "text/numbers/TextToNum.h"
#include <cstring>
#include <utility>

// Literal text

static const uint8_t* EndOfLiteral(const uint8_t* cursor, const uint8_t* end, bool* hasEscapes)
{
    // A percent sign in the last byte is text. In "5%% of %d" the walk passes the pair, reports an
    // escape and stops at the sign before the d.
    for (; cursor != end; ++cursor) {
        if (*cursor != '%' || cursor + 1 == end)
            continue;
        if (cursor[1] != '%')
            break;
        *hasEscapes = true;
        // Passes the second sign of the pair, so that in %%%d the third one is seen as the start
        // of a conversion.
        ++cursor;
    }
    return cursor;
}

static void RemoveEscapes(std::string* text, size_t start)
{
    // Writing never overtakes reading, so the text can be packed in place. The first sign of a
    // pair is copied and the second skipped: a%%b becomes a%b.
    size_t to = start;
    for (size_t from = start; from < text->size(); ++from) {
        (*text)[to++] = (*text)[from];
        if ((*text)[from] == '%' && from + 1 < text->size())
            ++from;
    }
    text->resize(to);
}

// Reads literal text up to the next conversion. The first `plain` bytes are always text, whatever they contain.
static MgErr TakeLiteral(const uint8_t** cursor, const uint8_t* end, uint32_t plain, JQSubString* literal,
                         std::string* storage)
{
    bool hasEscapes = false;
    const uint8_t* const start = *cursor;
    // At least `plain` bytes must be left before the end.
    const uint8_t* const stop = EndOfLiteral(start + plain, end, &hasEscapes);
    *literal = JQSubString(start, int32_t(stop - start));
    // Without escapes the literal stays a view of the format. With escapes it is a view of
    // *storage, and is valid only until that string changes again.
    if (hasEscapes) {
        try {
            storage->assign(start, stop);
        } catch (const std::bad_alloc&) {
            // The cursor hasn't moved yet, so it still points to the start of the literal.
            return kMemErr;
        }
        // Starts behind the plain bytes: with one of them, %q%% becomes %q%. Starting at 0 would
        // take the first sign for half of a pair and drop the q.
        RemoveEscapes(storage, plain);
        *literal = JQSubString(storage->data(), int32_t(storage->size()));
    }
    *cursor = stop;
    return kNoErr;
}

MgErr UnescapeLiteral(const uint8_t** cursor, const uint8_t* end, JQSubString* literal, std::string* storage)
{
    if (!cursor || !*cursor || !end || !literal || !storage) {
        DBG_REPORT(kDWarnInternal, "Bad Args");
        return kArgErr;
    }
    return TakeLiteral(cursor, end, 0, literal, storage);
}

// The walk

void FormatWalker::SetFormat(const JQSubString& format, FormatText text)
{
    m_hasFormat = true;
    m_start = format.dataPtr;
    try {
        if (text == FormatText::kCopied)
            m_start = reinterpret_cast<const uint8_t*>(m_copy.assign(m_start, m_start + format.length).data());
    } catch (const std::bad_alloc&) {
        // Next checks this flag before it looks at the text, so the walk ends with kFormatMemErr.
        m_hasFormat = false;
    }
    m_end = m_start + format.length;
    m_cursor = m_start;
    // HasMore returns false until Restart has read the first piece.
    m_status = kFormatAtEnd;
}

int32_t FormatWalker::Restart()
{
    m_cursor = m_start;
    return Next();
}

int32_t FormatWalker::Next()
{
    m_pieceStart = m_cursor;
    m_isLiteral = true;
    if (!m_hasFormat)
        return m_status = kFormatMemErr;
    if (m_cursor == m_end)
        return m_status = kFormatAtEnd;
    // A literal starts at any other byte, at a percent sign that ends the format, or at %%. What
    // remains is a code.
    if (*m_cursor != '%' || m_cursor + 1 == m_end || m_cursor[1] == '%')
        return m_status = ReadLiteral(false);
    // Must come before ReadCode, because an unknown code can end in ReadLiteral, which sets the
    // flag to true again.
    m_isLiteral = false;
    return m_status = ReadCode();
}

int32_t FormatWalker::ReadLiteral(bool plain)
{
    m_isLiteral = true;
    return TakeLiteral(&m_cursor, m_end, plain, &m_view, &m_storage) ? kFormatMemErr : kFormatOk;
}

// For a literal written as %% this gives both signs, while GetLiteral gives one.
JQSubString FormatWalker::GetPiece() const { return JQSubString(m_pieceStart, int32_t(m_cursor - m_pieceStart)); }

// One conversion

int32_t SkipTimeFormatBrackets(const uint8_t** cursor, const uint8_t* end)
{
    if (*cursor == end || **cursor != '<')
        return 0;
    const uint8_t* c = *cursor + 1;
    // A percent sign takes the next byte with it, so the > in %> doesn't close the brackets.
    while (c != end && *c != '>')
        c += *c == '%' && c + 1 != end ? 2 : 1;
    *cursor = c == end ? end : c + 1;
    return 1;
}

static bool ReadSeparator(const uint8_t** cursor, const uint8_t* end, FormatSpec* spec)
{
    const uint8_t* c = *cursor;
    // Works on a copy of the cursor, because %.3f begins like %.; and must be read again from the
    // point if no semicolon follows.
    const uint8_t separator = c != end && (*c == '.' || *c == ',') ? *c++ : 0;
    if (c == end || *c != ';')
        return false;
    spec->conversion = '.';
    spec->decimalSeparator = separator;
    *cursor = c + 1;
    return true;
}

// The position of a letter is its index in the arrays of ReadFlags and FlagText, so a change of
// order has to be made in all three places.
constexpr std::string_view kFlagLetters = "-+^#0";  // ORDER FORMATFLAG, in which they are written

static bool ReadFlags(const uint8_t** cursor, const uint8_t* end, FormatSpec* spec)
{
    bool flags[kFlagLetters.size()] = {};
    // Flags may come in any order. In %08d the 0 is a flag and 8 the width; in %10d the 1 ends the
    // loop, and the 0 stays part of the width.
    for (; *cursor != end; ++*cursor) {
        const size_t flag = kFlagLetters.find(char(**cursor));
        if (flag == std::string_view::npos)
            break;
        if (std::exchange(flags[flag], true))
            return false;
    }
    spec->leftJustify = flags[0];  // ORDER FORMATFLAG
    spec->plus = flags[1];
    spec->engineering = flags[2];
    spec->alternate = flags[3];
    spec->pad = flags[4] ? '0' : ' ';
    return true;
}

static std::string FlagText(const FormatSpec& spec)
{
    // The flags come out in a fixed order, so a conversion read from %0-8d is written as %-08d.
    const bool flags[] = {spec.leftJustify, spec.plus, spec.engineering, spec.alternate,
                          spec.pad == '0'};  // ORDER FORMATFLAG
    std::string text;  // short enough not to allocate memory
    for (size_t i = 0; i < std::size(flags); ++i)
        if (flags[i])
            text += kFlagLetters[i];
    return text;
}

static void ReadWidthAndPrecision(const uint8_t** cursor, const uint8_t* end, FormatSpec* spec)
{
    const auto atDigit = [&] { return *cursor != end && IsDigit(**cursor); };
    if (atDigit())
        spec->width = DecStrToNum(cursor, int32_t(end - *cursor), iL);
    // The mark is taken only if another byte follows it. In %.f it is taken without digits, and
    // the precision stays -1, which means the default.
    if (end - *cursor < 2 || (**cursor != '.' && **cursor != '_'))
        return;
    spec->significantDigits = *(*cursor)++ == '_';
    if (atDigit())
        spec->precision = DecStrToNum(cursor, int32_t(end - *cursor), iL);
}

int32_t ParseFormatSpec(const uint8_t** cursor, const uint8_t* end, FormatSpec* spec)
{
    if (!cursor || !*cursor || !end || !spec) {
        DBG_REPORT(kDWarnInternal, "Bad Arguments");
        return kFormatArgErr;
    }
    *spec = FormatSpec();
    const uint8_t* const start = *cursor;
    const uint8_t* c = start;
    if (c == end || *c++ != '%') {
        DBG_REPORT(kDWarnInternal, "Must start with %");
        return kFormatNoPercentErr;
    }
    // Tried first, because otherwise the point of %.; would be read as the start of a precision.
    if (!ReadSeparator(&c, end, spec)) {
        if (!ReadFlags(&c, end, spec))
            return kFormatFlagTwiceErr;
        ReadWidthAndPrecision(&c, end, spec);
        const uint8_t* const bracket = c;
        if (SkipTimeFormatBrackets(&c, end)) {
            // For %<%H:%M>T the bracket is at offset 1, so the embedded text starts at 2. The
            // cursor has moved 7 bytes, and without the two brackets 5 remain.
            spec->embeddedOffset = int32_t(bracket + 1 - start);
            spec->embeddedLength = int32_t(c - bracket) - (c[-1] == '>' ? 2 : 1);
        }
        // An unclosed < has moved the cursor to the end, and so fails here as well. After an error
        // the caller's cursor is unchanged, but *spec has been overwritten.
        if (c == end || !IsAlpha(*c))
            return kFormatConversionErr;
        spec->conversion = *c++;
    }
    *cursor = c;
    return kFormatOk;
}

MgErr ParseFormatSpecInView(const JQSubString& text, int32_t* offsetInOut, FormatSpec* spec)
{
    if (*offsetInOut < 0 || *offsetInOut >= text.length)
        return kFailureErr;
    const uint8_t* cursor = text.dataPtr + *offsetInOut;
    // Every parse error becomes kFailureErr, and the offset keeps its value.
    if (ParseFormatSpec(&cursor, text.dataPtr + text.length, spec))
        return kFailureErr;
    *offsetInOut = int32_t(cursor - text.dataPtr);
    return kNoErr;
}

MgErr FormatSpecToString(const FormatSpec* spec, LStrHandle* text, bool append)
{
    if (!spec->conversion)
        return kFailureErr;
    // Built separately, so that an error on the way leaves *text as it was.
    JQLocalString made;
    MgErr err = Printf(&made, "%%%s", FlagText(*spec).c_str());
    if (!err && spec->width > 0)
        err = AppendPrintf(&made, "%d", spec->width);
    // Compared with -1 because 0 is a valid precision, as in %.0f. An underscore without digits is
    // kept too, since it still asks for significant digits.
    if (!err && spec->precision != -1)
        err = AppendPrintf(&made, spec->significantDigits ? "_%d" : ".%d", spec->precision);
    else if (!err && spec->significantDigits)
        err = made.Append("_");
    if (!err)
        err = made.Append(&spec->conversion, 1);
    if (err)
        return err;
    JQSubString target(text);
    return append ? target.Append(made) : target.Set(made);
}

int32_t DefaultPrecision(uint8_t conversion)
{
    switch (conversion) {
    case 'b': case 'd': case 'h': case 'o': case 'u': case 'x':
        return 0;
    case 't': case 'T':
        return 3;
    case 'e': case 'f': case 'g': case 'p':
        return 6;
    }
    // Letters without a default of their own, such as s, are reported and get 0.
    DBG_REPORT(kDWarnInternal, "What is default precision?");
    return 0;
}

// Numeric format strings

bool FormatStringParser::Init(const JQSubString& format, bool toFirstCode)
{
    SetFormat(format, FormatText::kCopied);
    int32_t codes = 0;
    bool areValid = true;
    // Walks the whole format once to check it. An invalid piece ends the walk with a negative
    // status, which the test for kFormatAtEnd below detects. A format without conversions, such as
    // 100%%, isn't valid either.
    for (Restart(); HasMore(); Next()) {
        codes += !IsLiteral();
        areValid = areValid && !Validate();
    }
    m_isValid = codes && areValid && GetStatus() == kFormatAtEnd;
    if (toFirstCode)
        NextCode();
    else
        Restart();
    return m_isValid;
}

int32_t FormatStringParser::NextCode()
{
    // Calling this again returns to the same conversion; Next is the way to go further. Without a
    // conversion the result is kFormatAtEnd.
    for (Restart(); HasMore() && IsLiteral();)
        Next();
    return GetStatus();
}

static bool IsTimeConversion(uint8_t conversion) { return conversion == 'T' || conversion == 't'; }

int32_t FormatStringParser::ReadCode()
{
    // Keeps the text of the previous piece from passing for an embedded format if parsing fails.
    m_view = JQSubString();
    if (const int32_t err = ParseFormatSpec(&m_cursor, m_end, &m_spec))
        return err;
    m_view = JQSubString(m_pieceStart + m_spec.embeddedOffset, m_spec.embeddedLength);
    // Only text between the brackets counts: %<%H>f is an error here, %<>f is not.
    return m_view.length && !IsTimeConversion(m_spec.conversion) ? kFormatEmbeddedErr : kFormatOk;
}

int32_t FormatStringParser::Validate() const
{
    if (IsLiteral() || GetStatus() < 0)
        return GetStatus();
    // The length 13 leaves out the terminator of the list.
    bool isValid = std::memchr("bdefgopstuxT.", m_spec.conversion, 13);
    // ReadCode has rejected embedded formats in other conversions, so anything but T is t here.
    if (m_view.length)
        isValid = m_spec.conversion == 'T' ? TimeFormatParser(m_view).IsValid(true)
                                           : RelTimeFormatParser(m_view).IsValid();
    return isValid ? kFormatOk : kFormatConversionErr;
}

int32_t FormatStringParser::GetPrecision() const
{
    if (!m_view.length)
        return m_spec.precision == -1 ? DefaultPrecision(m_spec.conversion) : m_spec.precision;
    if (!IsTimeConversion(m_spec.conversion)) {
        DBG_REPORT(kDWarnInternal, "Need to handle custom format's precision");
        return 0;
    }
    TimeFormatParser embedded(m_view);
    // The first of these codes with a number decides: %<%H:%M:%S%3u>T gives 3. If none has a
    // number, the result is 0.
    for (embedded.Restart(); embedded.HasMore(); embedded.Next())
        if (!embedded.IsLiteral() && embedded.GetNumber() && std::memchr("XScu", embedded.GetCode(), 4))
            return embedded.GetNumber();
    return 0;
}
