// Parsing of time formats, including the system's own formats.
#include "core/memory/AutoDeletor.h"
#include "core/DebugStream.h"
#include "text/strings/FormatParser.h"
#include "text/LocaleInfo.h"
#include "text/numbers/NumericSupport.h"
#include "text/numbers/TextToNum.h"
#include <cmath>
#include <cstring>

// Splits time formats into literals and codes, checks them and builds expanded formats. The loops
// walk a format with Restart(), HasMore() and Next(), while ReadCode() sets the code, number and
// flag of a piece. GetExpandedTimeFormat() chooses a default if no format is given. For absolute
// times, ExpandAbsTimeFormat() then replaces c, x and X by the locale's formats, which
// GetOSTimeFormat() adapts to the number and flag of the code. Default relative formats are made
// from the locale's separator and as many units as the text or value needs.
static bool IsOneOf(const char* letters, uint8_t letter) { return letter && std::strchr(letters, letter); }

int32_t TimeFormatParser::Restart()
{
    // Cleared before the base class restarts, because the loops use the first piece right after
    // Restart(). Clearing it later would forget an H at the start.
    m_is24Hour = false;
    return FormatWalker::Restart();
}

// Reads a code after an optional #, number, dot and second number. The last number wins: "%5.2X"
// sets m_number to 2, and "%.3X" sets it to 3. m_cursor moves only on success.
int32_t TimeFormatParser::ReadCode()
{
    const uint8_t* c = m_cursor + 1;
    m_alternate = false;
    m_number = 0;
    if (!m_codes.has[*c]) {
        m_alternate = *c == '#';
        if (m_alternate && ++c == m_end)
            return kFormatCutShortErr;
        ReadNumber(&c);
        if (c != m_end && *c == '.')
            ++c;
        ReadNumber(&c);
        if (c == m_end || !m_codes.has[*c])
            return UnknownCode();
    }
    m_code = *c;
    // Stays set once an H was read, so after a full walk it tells whether the format has one
    // anywhere.
    m_is24Hour = m_is24Hour || m_code == 'H';
    m_cursor = c + 1;
    return kFormatOk;
}

void TimeFormatParser::ReadNumber(const uint8_t** cursor)
{
    if (*cursor != m_end && IsDigit(**cursor))
        m_number = DecStrToNum(cursor, int32_t(m_end - *cursor), iL);
}

bool TimeFormatParser::IsValid(bool strict)
{
    for (Restart(); HasMore(); Next())
        if (!strict && GetStatus() != kFormatOk)
            return false;
    return GetStatus() == kFormatAtEnd;
}

// Needs at least one unit, allows one fraction at most and refuses d. "%M:%S%3u" passes with two
// units and a fraction, but "%3u" alone has no unit and fails.
bool RelTimeFormatParser::IsValid()
{
    int32_t units = 0, fractions = 0;
    for (Restart(); HasMore(); Next()) {
        if (IsLiteral())
            continue;
        if (GetCode() == 'd')
            return false;
        ++(GetCode() == 'u' ? fractions : units);
    }
    return GetStatus() == kFormatAtEnd && units && fractions <= 1;
}

// The system's own formats

static LocaleFormat SystemFormatOf(uint8_t code, int32_t number)
{
    // The number matters only for x: "%1x" is the abbreviated date, "%2x" the long one, and other
    // numbers give the short one. kLocaleFormats means that the code names no system format.
    switch (code) {
    case 'c': return kLocaleDateTime;
    case 'X': return kLocaleTime;
    case 'x': return number == 2 ? kLocaleLongDate : number == 1 ? kLocaleAbbreviatedDate : kLocaleShortDate;
    }
    return kLocaleFormats;
}

// Appends one code of a system format. It takes the number and the flag from the code that refers to the system format.
static MgErr AppendSystemCode(const TimeFormatParser& piece, const TimeFormatParser& asker, JQSubString* format)
{
    // ExpandAbsTimeFormat() doesn't expand its result again, so such a code would remain in the
    // finished format.
    if (IsOneOf("cxX", piece.GetCode())) {
        DBG_REPORT(kDWarnInternal, "Infinite Loop seems likely.");
        return kArgErr;
    }
    // For "%.3X", a system "%S" becomes "%S%3u". No literal goes between them, as the text read
    // for u includes the decimal point.
    if (piece.GetCode() == 'S' && asker.GetNumber() > 0)
        return AppendPrintf(format, "%%S%%%du", asker.GetNumber());
    // "%#x" turns a system "%d" into "%#d". A piece that has the flag already is appended
    // unchanged.
    if (IsOneOf("djmHI", piece.GetCode()) && asker.HasAlternate() && !piece.HasAlternate())
        return AppendPrintf(format, "%%#%c", piece.GetCode());
    return format->Append(piece.GetPiece());
}

MgErr TimeFormatParser::GetOSTimeFormat(JQSubString* format) const
{
    const LocaleFormat systemFormat = IsLiteral() ? kLocaleFormats : SystemFormatOf(m_code, m_number);
    if (systemFormat == kLocaleFormats) {
        DBG_REPORT(kDWarnInternal, "GetOSTimeFormat bad Arg");
        return kFormatSystemErr;
    }
    AutoDSHandle<LStrHandle> text;
    MgErr err = GetLocaleInstance().GetFormat(systemFormat, text.Slot());
    // Has to come after GetFormat(), which fills `text`. The format is walked once to check it and
    // again to copy it.
    TimeFormatParser parser{JQSubString(text.Get())};
    (void)format->Resize(0);  // shrinking needs no memory
    if (err || !parser.IsValid(true)) {
        DBG_REPORT(kDPrintf, "Invalid tfp");
        return kFormatSystemErr;
    }
    for (parser.Restart(); parser.HasMore() && !err; parser.Next())
        err = parser.IsLiteral() ? format->Append(parser.GetPiece()) : AppendSystemCode(parser, *this, format);
    return err;
}

// Expanded formats

static MgErr ExpandAbsTimeFormat(const JQSubString& format, JQSubString* expanded)
{
    TimeFormatParser parser(format);
    JQLocalString system;
    MgErr err = kNoErr;
    for (parser.Restart(); parser.HasMore() && !err; parser.Next()) {
        if (!parser.IsLiteral() && IsOneOf("cxX", parser.GetCode())) {
            // `system` can serve for several codes because GetOSTimeFormat() empties it before
            // appending.
            err = parser.GetOSTimeFormat(&system);
            if (!err)
                err = expanded->Append(system);
        } else if (!parser.IsLiteral() && parser.GetCode() == 'S' && parser.GetNumber() > 0)
            err = AppendPrintf(expanded, "%%S%%%du", parser.GetNumber());
        else
            err = expanded->Append(parser.GetPiece());
    }
    // A bad format shows in the parser's status and not in err, so both are checked.
    return err || parser.GetStatus() >= 0 ? err : kArgErr;
}

// Appends the last `count` of the codes for hours, minutes and seconds, with the system's separator between them.
static MgErr MakeRelTimeFormat(const JQSubString& separator, int32_t count, JQSubString* format)
{
    static constexpr char units[] = {'H', 'M', 'S'};
    MgErr err = kNoErr;
    // A count of 2 starts at M and, with ":", gives "%M:%S".
    for (int32_t i = 3 - count; i < 3 && !err; ++i) {
        // Only the first unit goes without a separator, which requires `format` to be empty at the
        // start.
        if (format->length)
            err = format->Append(separator);
        if (!err)
            err = AppendPrintf(format, "%%%c", units[i]);
    }
    return err;
}

// Counts numbers joined by the separator, up to three. With ":", "1:30" gives 2 and "5:" gives 1.
// Text without a number at its start gives 1 too, so that the format has at least the seconds.
static int32_t UnitsInText(const JQSubString& text, const JQSubString& separator)
{
    const uint8_t* cursor = text.dataPtr;
    const uint8_t* end = cursor + text.length;
    int32_t units = 0;
    while (units < 3) {
        const uint8_t* const number = cursor;
        DecStrToNum(&cursor, int32_t(end - cursor), iL);  // a minus sign is read as part of the number
        if (cursor == number)
            break;
        ++units;
        if (JQSubString(cursor, Min(separator.length, int32_t(end - cursor))).Compare(separator))
            break;
        cursor += separator.length;
    }
    return Max(units, 1);
}

// The sign doesn't matter: -75 gives 2, for minutes and seconds. NaN fails both comparisons and
// gives 1.
static int32_t UnitsOfValue(double seconds)
{
    const double size = std::fabs(seconds);
    return size >= 3600 ? 3 : size >= 60 ? 2 : 1;
}

static MgErr GetSeparator(AutoDSHandle<LStrHandle>* separator)
{
    return GetLocaleInstance().GetFormat(kLocaleTimeSeparator, separator->Slot());
}

MgErr ExpandRelTimeSeparators(LStrHandle* format)
{
    AutoDSHandle<LStrHandle> separator;
    JQLocalString made;
    MgErr err = GetSeparator(&separator);
    // Built in `made` first, so `format` is untouched if the separator or the codes can't be
    // obtained.
    if (!err)
        err = MakeRelTimeFormat(JQSubString(separator.Get()), 3, &made);
    return err ? err : JQSubString(format).Set(made);
}

static MgErr DefaultRelTimeFormat(const JQSubString& text, double value, int32_t precision, JQSubString* format)
{
    AutoDSHandle<LStrHandle> handle;
    if (const MgErr err = GetSeparator(&handle))
        return err;
    const JQSubString separator(handle.Get());
    // Text decides the number of units if there is any, otherwise the size of the value does. With
    // ":", a value of 75 and a precision of 3 give "%M:%S%3u".
    const int32_t units = text.length ? UnitsInText(text, separator) : UnitsOfValue(value);
    const MgErr err = MakeRelTimeFormat(separator, units, format);
    return err || precision <= 0 ? err : AppendPrintf(format, "%%%du", precision);
}

static MgErr DefaultAbsTimeFormat(int32_t precision, JQSubString* format)
{
    // A precision of 3 gives "%.3X %x", which still has to go through ExpandAbsTimeFormat().
    return Printf(format, "%%.%dX %%x", precision);
}

MgErr GetExpandedTimeFormat(OrNull<const FormatStringParser*> parser, const JQSubString& textOrNone, LStrHandle* format, double value)
{
    if (!format) {
        DBG_REPORT(kDWarnInternal, "Bad arg");
        return kArgErr;
    }
    const uint8_t conversion = parser ? parser->GetSpec().conversion : 'T';
    const int32_t precision = parser ? parser->GetPrecision() : DefaultPrecision('T');
    // Without a parser, `textOrNone` is the format itself. With one, the embedded format is used,
    // and `textOrNone` only helps to choose the units of a default for t.
    const JQSubString given = parser ? parser->GetEmbedded() : textOrNone;
    JQLocalString standard, expanded;
    MgErr err = kNoErr;
    if (conversion == 'T') {
        if (!given.length)
            err = DefaultAbsTimeFormat(precision, &standard);
        if (!err)
            err = ExpandAbsTimeFormat(given.length ? given : standard, &expanded);
    } else if (conversion == 't')
        err = given.length ? expanded.Set(given) : DefaultRelTimeFormat(textOrNone, value, precision, &expanded);
    else {
        DBG_REPORT(kDWarnInternal, "Bad Arg/Unhandled Case");
        err = kArgErr;
    }
    return err ? err : JQSubString(format).Set(expanded);
}
