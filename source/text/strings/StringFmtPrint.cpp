#include "text/strings/StringFmtPrint.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "core/SmallHelpers.h"
#include "text/strings/FormattedText.h"
#include "text/numbers/KCode.h"
#include "text/strings/LString.h"
#include "text/numbers/NumToText.h"
#include "text/numbers/NumericSupport.h"
#include <algorithm>
#include <array>
#include <cstring>
#include <initializer_list>
#include <new>

static PathTextProc gPathTextProc;

void SetPathTextProc(OrNull<PathTextProc> proc) { gPathTextProc = proc; }

namespace {

constexpr int32_t kLongestPathText = 252;
constexpr int32_t kPositions = 10;

// The numbers appear in reports, so they must not change.
enum ArgKind : int32_t {
    kPointArg = -3, kPointerArg = -2, kWordArg = -1, kNoArg = 0, kInt32Arg = 3, kInt64Arg = 4, kDoubleArg = 10,
};

union Argument {
    int32_t word;
    int64_t quad;
    double real;
    const void* pointer;
};

// The kind of argument of each conversion if the format gives no size or width.
constexpr std::array<ArgKind, 256> kPlainKinds = [] {
    std::array<ArgKind, 256> kinds{};
    auto set = [&](const char* conversions, ArgKind kind) {
        for (; *conversions; conversions++)
            kinds[uint8_t(*conversions)] = kind;
    };
    set("qQ", kPointArg);
    set("spPHhzrR", kPointerArg);
    set("cdiuxob", kWordArg);
    set("a", kInt32Arg);
    set("eEfFgG", kDoubleArg);
    return kinds;
}();

struct Position {
    ArgKind kind;
    Argument value;
};

enum SizeModifier : uint8_t { kNoSize, kLong, kLongLong, k32Bits, kTyped };

struct Directive {
    int32_t position = 0;  // 0: takes the next argument
    int32_t width = 0;
    int32_t precision = -1;
    NumType numType = NumType(0);  // type of a typed argument
    SizeModifier size = kNoSize;
    bool leftJustify = false;
    uint8_t pad = ' ';
    uint8_t conversion = 0;
};

// Writes the result. Characters that don't fit are dropped. Without a buffer the characters are only counted.
class Output {
public:
    Output(OrNull<void*> to, int32_t size) : m_to(static_cast<uint8_t*>(to))
    {
        m_room = !to || size == kNoPrintLimit ? INT32_MAX : std::max(size, 0);
    }

    bool IsFull() const { return m_count == m_room; }
    int32_t Count() const { return m_count; }
    void Rewind() { m_count = 0; }

    void Put(const void* text, int32_t length)
    {
        length = Fitting(length);
        if (m_to && length)
            std::memcpy(m_to + m_count, text, uint32_t(length));
        m_count += length;
    }
    void Put(const char* text) { Put(text, StrLen(text)); }
    void Fill(uint8_t c, int32_t count)
    {
        count = Fitting(count);
        if (m_to && count)
            std::memset(m_to + m_count, c, uint32_t(count));
        m_count += count;
    }
    void Put(uint8_t c) { Fill(c, 1); }

private:
    int32_t Fitting(int32_t count) const { return std::clamp(count, 0, m_room - m_count); }

    uint8_t* m_to;
    int32_t m_room;
    int32_t m_count = 0;
};

class Formatter {
public:
    Formatter(OrNull<void*> to, int32_t size, const void* format, int32_t formatLength, va_list args)
        : m_output(to, size), m_format(static_cast<const uint8_t*>(format)), m_end(m_format + formatLength)
    {
        va_copy(m_args, args);
    }
    ~Formatter() { va_end(m_args); }
    int32_t Run();

private:
    bool FormatAll();
    bool FormatDirective();

    bool ParseDirective(Directive* d);
    bool ParseModifiers(Directive* d);
    bool ParseFlagsAndWidth(Directive* d);
    bool NoteSequential();
    bool ParseType(Directive* d);
    int32_t ParseNumber();
    bool AtEnd() const { return m_cursor == m_end; }
    bool IsConversion() const { return kPlainKinds[*m_cursor] != kNoArg; }
    bool Skip(uint8_t c) { return !AtEnd() && *m_cursor == c && ++m_cursor; }

    Argument NextArgument(ArgKind kind);
    bool NotePosition(const Directive& d, ArgKind kind);
    bool FetchPositions();

    void Print(const Directive& d, ArgKind kind, const Argument& arg);
    void PrintText(const Directive& d, const void* text, int32_t length);
    void PrintPointer(const Directive& d, OrNull<const void*> pointer);
    void PrintCharacters(const Directive& d, int32_t characters);
    void PrintNumber(const Directive& d, const char* text, int32_t length);
    void PrintInteger(const Directive& d, NumType numType, const void* value);
    void PrintValue(const Directive& d, NumType numType, OrNull<const void*> value);
    void PrintFields(const char* name, const char* separator, std::initializer_list<int16_t> fields);
    void PrintPath(OrNull<const void*> path);

    Output m_output;
    const uint8_t* m_format;
    const uint8_t* m_end;
    const uint8_t* m_cursor = nullptr;
    va_list m_args;
    uint8_t m_decimalPoint = 0;

    // If the format has positions, it is processed twice: first to collect the kinds of all arguments, then to print.
    enum { kNoPositions, kCollecting, kPrinting } m_positions = kNoPositions;
    bool m_sequential = false;
    Position m_table[kPositions];  // cleared when the first position appears
};

// -- Walking the format

int32_t Formatter::Run()
{
    if (!FormatAll())
        return m_output.Count();
    if (m_positions == kCollecting) {
        if (!FetchPositions())
            return 0;
        m_positions = kPrinting;
        m_output.Rewind();
        FormatAll();
    }
    return m_output.Count();
}

bool Formatter::FormatAll()
{
    m_decimalPoint = gDecimalPoint;
    m_cursor = m_format;
    // The collecting pass must process all positions, even those after the end of the buffer.
    while (!AtEnd() && (!m_output.IsFull() || m_positions == kCollecting)) {
        const uint8_t* text = m_cursor;
        while (!AtEnd() && *m_cursor != '%' && *m_cursor != '\\')
            m_cursor++;
        m_output.Put(text, int32_t(m_cursor - text));
        if (AtEnd())
            break;
        if (*m_cursor == '\\') {
            m_output.Put(ParseEscapeChar(&m_cursor, m_end));
        } else if (++m_cursor == m_end || *m_cursor == '%') {
            m_output.Put('%');
            m_cursor += !AtEnd();
        } else if (!IsConversion() && ParseDecimalSeparatorCode(&m_cursor, m_end, &m_decimalPoint)) {
            continue;
        } else if (!FormatDirective()) {
            DBG_REPORT(kDWarn, "Unknown Conversion");
            return false;
        }
    }
    return true;
}

ArgKind KindOfArgument(const Directive& d)
{
    ArgKind kind = kPlainKinds[d.conversion];
    if (kind <= kPointerArg)
        return kind;
    if (d.conversion == 'c')
        return d.width == 4 ? kInt32Arg : kWordArg;
    if (d.size == kTyped && kind != kNoArg)
        return kPointerArg;
    if (kind == kWordArg && d.size >= kLongLong)
        return d.size == kLongLong ? kInt64Arg : kInt32Arg;
    return kind;
}

// Prints one conversion. Returns false if the text after the percent sign isn't a valid one.
bool Formatter::FormatDirective()
{
    Directive d;
    if (!ParseDirective(&d))
        return false;
    if (!d.conversion) {  // a "%-" at the end of the format
        m_output.Put('-');
        return true;
    }
    ArgKind kind = KindOfArgument(d);
    if (kind == kNoArg)
        return false;
    if (m_positions == kCollecting)
        return NotePosition(d, kind);
    Print(d, kind, d.position ? m_table[d.position - 1].value : NextArgument(kind));
    return true;
}

// -- Parsing a directive

bool Formatter::ParseDirective(Directive* d)
{
    if (!IsConversion() && !ParseModifiers(d))
        return false;
    if (!d->position && !NoteSequential())
        return false;
    if (AtEnd())  // only "%-" is allowed at the end of a format
        return d->leftJustify && m_cursor[-1] == '-';
    d->conversion = *m_cursor++;
    if (d->conversion == 'a') {
        d->width = 8;
        d->pad = '0';
    }
    return true;
}

bool Formatter::ParseModifiers(Directive* d)
{
    if (!ParseFlagsAndWidth(d))
        return false;
    if (Skip('.'))
        d->precision = ParseNumber();
    if (Skip('{'))
        return ParseType(d);
    if (Skip('I'))
        d->size = k32Bits;
    else if (Skip('l'))
        d->size = Skip('l') ? kLongLong : kLong;
    return true;
}

bool Formatter::ParseFlagsAndWidth(Directive* d)
{
    d->leftJustify = Skip('-');
    d->pad = !AtEnd() && *m_cursor == '0' ? '0' : ' ';
    const uint8_t* digits = m_cursor;
    d->width = ParseNumber();
    bool mayHavePosition = !d->position && !m_sequential && !d->leftJustify && m_cursor > digits;
    if (!mayHavePosition || !Skip('$'))
        return true;
    if (m_positions == kNoPositions) {
        m_positions = kCollecting;
        std::fill(std::begin(m_table), std::end(m_table), Position{});
    }
    d->position = d->width;
    return d->position >= 1 && d->position <= kPositions && ParseFlagsAndWidth(d);
}

bool Formatter::NoteSequential()
{
    m_sequential = true;
    if (m_positions != kNoPositions)
        DBG_REPORT(kDPrintf, "Can't mix ANSI and %n$ specifiers");
    return m_positions == kNoPositions;
}

int32_t Formatter::ParseNumber()
{
    constexpr int32_t kLargest = 1'000'000'000;  // larger than any useful width, and additions to it can't overflow
    int32_t number = 0;
    for (; !AtEnd() && *m_cursor >= '0' && *m_cursor <= '9'; m_cursor++)
        number = number < kLargest / 10 ? number * 10 + (*m_cursor - '0') : kLargest;
    return number;
}

bool Formatter::ParseType(Directive* d)
{
    static constexpr char kTypes[] = "iBiWiLiQuBuWuLuQfSfDfXcScDcX";  // ORDER NUMTYPE
    d->size = kTyped;
    if (Skip('*')) {
        if (d->position)
            return false;
        d->numType = NumType(NextArgument(kInt32Arg).word & 0xFFFF);
    } else {
        for (const char* type = kTypes; *type && !d->numType; type += 2)
            if (m_end - m_cursor >= 2 && !std::memcmp(m_cursor, type, 2))
                d->numType = NumType(int32_t(type - kTypes) / 2 + 1);
        if (!d->numType)
            return false;
        m_cursor += 2;
    }
    Skip('}');
    return true;
}

// -- Arguments

Argument Formatter::NextArgument(ArgKind kind)
{
    Argument value;
    if (kind == kDoubleArg)
        value.real = va_arg(m_args, double);
    else if (kind == kInt64Arg)
        value.quad = va_arg(m_args, int64_t);
    else if (kind <= kPointerArg)
        value.pointer = va_arg(m_args, const void*);
    else
        value.word = va_arg(m_args, int32_t);
    return value;
}

bool Formatter::NotePosition(const Directive& d, ArgKind kind)
{
    ArgKind& noted = m_table[d.position - 1].kind;
    if (noted != kNoArg && noted != kind) {
        DBG_REPORT(kDPrintf, "Parameter " << d.position - 1 << " type info [" << kind << "] redefined (was ["
                                          << noted << "])");
        return false;
    }
    noted = kind;
    return true;
}

bool Formatter::FetchPositions()
{
    int32_t used = 0;
    for (int32_t i = 0; i < kPositions; i++) {
        if (m_table[i].kind == kNoArg)
            continue;
        if (i > used) {
            DBG_REPORT(kDPrintf, "Not all parameters between 1 and " << i << " specified");
            return false;
        }
        m_table[i].value = NextArgument(m_table[i].kind);
        used = i + 1;
    }
    return true;
}

// -- Printing

// Prints a text. A precision limits the whole field, including its padding.
void Formatter::PrintText(const Directive& d, const void* text, int32_t length)
{
    length = std::max(length, 0);  // an invalid text may have a negative length
    int32_t room = d.precision < 0 ? INT32_MAX : d.precision;
    int32_t padding = std::max(d.width - length, 0);
    int32_t before = d.leftJustify ? 0 : std::min(padding, room);
    int32_t shown = std::min(length, room - before);
    int32_t after = d.leftJustify ? std::min(padding, room - shown) : 0;
    m_output.Fill(d.pad, before);
    m_output.Put(text, shown);
    m_output.Fill(' ', after);
}

void Formatter::PrintCharacters(const Directive& d, int32_t characters)
{
    uint8_t bytes[4];
    WriteBE32(bytes, uint32_t(characters));
    if (d.width == 2 || d.width == 4)
        PrintText(d, bytes + sizeof bytes - d.width, d.width);
    else
        m_output.Put(bytes[3]);
}

// Prints texts and records.
void Formatter::PrintPointer(const Directive& d, OrNull<const void*> pointer)
{
    if (!pointer)
        return d.conversion == 'H' ? PrintText(d, "", 0) : void();  // an empty text may be null, and keeps its width
    const uint8_t* bytes = static_cast<const uint8_t*>(pointer);
    const int16_t* fields = static_cast<const int16_t*>(pointer);
    bool counted = d.conversion == 'P' || (d.size != kNoSize && d.size != kLong);
    switch (d.conversion) {
    case 's': {
        int32_t length = StrLen(static_cast<const char*>(pointer));
        return PrintText(d, pointer, d.precision > 0 ? std::min(length, d.precision) : length);
    }
    case 'p':
    case 'P':
        return counted ? PrintText(d, bytes + 4, int32_t(ReadBE32(bytes))) : PrintText(d, bytes + 1, *bytes);
    case 'H': {
        const LStr* text = *static_cast<const LStr* const*>(pointer);
        return PrintText(d, text->str, text->cnt);
    }
    case 'h': {
        struct View { const void* text; int32_t length; };
        const View* view = static_cast<const View*>(pointer);
        return PrintText(d, view->text, view->length);
    }
    case 'q': return PrintFields("", ",", {fields[1], fields[0]});
    case 'Q': return PrintFields("hv", ",", {fields[1], fields[0]});
    case 'r': return PrintFields("", ", ", {fields[0], fields[1], fields[2], fields[3]});
    case 'R': return PrintFields("tlbr", ", ", {fields[0], fields[1], fields[2], fields[3]});
    }
}

void Formatter::PrintFields(const char* name, const char* separator, std::initializer_list<int16_t> fields)
{
    m_output.Put(name);
    const char* before = "(";
    for (int16_t field : fields) {
        char digits[8];
        m_output.Put(before);
        m_output.Put(digits, Int32ToDecStr(field, digits, sizeof digits));
        before = separator;
    }
    m_output.Put(")");
}

void Formatter::PrintPath(OrNull<const void*> path)
{
    char text[256];
    if (!path)
        m_output.Put("NULL");
    else if (gPathTextProc)
        m_output.Put(text, gPathTextProc(static_cast<const PathRef*>(path), text, kLongestPathText));
}

// Prints a number. Unlike for texts, a precision doesn't limit the field.
void Formatter::PrintNumber(const Directive& d, const char* text, int32_t length)
{
    if (d.conversion == 'a')
        m_output.Put("0x");
    int32_t padding = d.width - length;
    if (d.leftJustify) {
        m_output.Put(text, length);
        m_output.Fill(' ', padding);
        return;
    }
    int32_t sign = d.pad == '0' && *text == '-';  // the sign comes before the zeros
    m_output.Put(text, sign);
    m_output.Fill(d.pad, padding);
    m_output.Put(text + sign, length - sign);
}

void Formatter::PrintInteger(const Directive& d, NumType numType, const void* value)
{
    char text[72];
    int32_t base = 10;
    switch (d.conversion) {
    case 'x': case 'a': base = 16; break;
    case 'o': base = 8; break;
    case 'b': base = 2; break;
    }
    bool isSigned = d.conversion == 'd' || d.conversion == 'i';
    PrintNumber(d, text, IntToStr(value, text, sizeof text, base, isSigned, numType));
}

int16_t KCodeOfConversion(const Directive& d, NumType numType, OrNull<const void*> value)
{
    switch (d.conversion) {
    case 'd': case 'i': return kDecimalKCode;
    case 'u': return kUnsignedKCode;
    case 'x': case 'a': return kHexKCode;
    case 'o': return kOctalKCode;
    case 'b': return kBinaryKCode;
    case 'f': case 'F':
        // Who asks for two digits behind the point wants to see 0.00 in place of 1.2E-12.
        if (FitsFixedNotation(value, numType, d.width ? d.width - 1 : 18, d.width || d.precision >= 0 ? 1 : 0))
            return FixedKCode(d.precision < 0 ? 6 : std::min<int32_t>(d.precision, kMaxKCodePrecision));
    }
    int32_t digits = d.precision >= 0 ? d.precision : d.width > 6 ? d.width - 6 : 6;
    return ScientificKCode(std::min(digits, 16));
}

void Formatter::PrintValue(const Directive& d, NumType numType, OrNull<const void*> value)
{
    char text[256];
    int16_t kCode = KCodeOfConversion(d, numType, value);
    PrintNumber(d, text, NumToTextEx(value, numType, &kCode, text, sizeof text, m_decimalPoint));
}

void Formatter::Print(const Directive& d, ArgKind kind, const Argument& arg)
{
    if (d.conversion == 'z')
        PrintPath(arg.pointer);
    else if (kPlainKinds[d.conversion] <= kPointerArg)
        PrintPointer(d, arg.pointer);
    else if (d.conversion == 'c')
        PrintCharacters(d, arg.word);
    else if (kind == kPointerArg)
        PrintValue(d, d.numType, arg.pointer);
    else if (kind == kDoubleArg)
        PrintValue(d, fD, &arg.real);
    else
        PrintInteger(d, kind == kInt64Arg ? iQ : iL, &arg);
}

bool IsEscapeDigit(uint8_t c) { return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'F'); }

}  // namespace

int32_t SPrintfv(OrNull<void*> to, int32_t capacityOrAny, const void* format, int32_t formatLength, va_list args)
{
    return Formatter(to, capacityOrAny, format, formatLength, args).Run();
}

int32_t SPrintf(OrNull<char*> to, const char* format, ...)
{
    va_list args;
    va_start(args, format);
    int32_t length = SPrintfv(to, kNoPrintLimit, format, StrLen(format), args);
    va_end(args);
    if (to)
        to[length] = 0;
    return length;
}

int32_t SPrintfp(OrNull<char*> to, ConstPStr format, ...)
{
    va_list args;
    va_start(args, format);
    int32_t length = SPrintfv(to, kNoPrintLimit, format + 1, *format, args);
    va_end(args);
    if (to)
        to[length] = 0;
    return length;
}

int32_t SNPrintf(OrNull<char*> to, int32_t size, const char* format, ...)
{
    va_list args;
    va_start(args, format);
    int32_t length = SPrintfv(to, std::max(size, 0), format, StrLen(format), args);
    va_end(args);
    if (to && size > 0)
        to[std::min(length, size - 1)] = 0;
    return length;
}

char** HPrintf(OrNull<char**> h, const char* format, ...)
{
    va_list args;
    va_start(args, format);
    FormattedText text(format, args);
    va_end(args);
    uint32_t length = uint32_t(text.Length());
    if (text.Error() || DSSetHandleSizeOrNewHandle(&h, length + 1))
        return h;
    std::memcpy(*h, text.Text(), length);
    (*h)[length] = 0;
    return h;
}

MgErr StdAppendPrintf(std::string* s, const char* format, ...)
{
    va_list args;
    va_start(args, format);
    FormattedText text(format, args);
    va_end(args);
    if (text.Error())
        throw std::bad_alloc();
    s->append(reinterpret_cast<const char*>(text.Text()), uint32_t(text.Length()));
    return kNoErr;
}

uint8_t ParseEscapeChar(const uint8_t** cursor, const uint8_t* end)
{
    uint8_t c = *(*cursor)++;
    if (c != '\\' || *cursor == end)
        return c;
    c = *(*cursor)++;
    switch (c) {
    case 'b': return 8;
    case 'f': return 12;
    case 'n': return 10;
    case 'r': return 13;
    case 's': return ' ';
    case 't': return 9;
    }
    if (!IsEscapeDigit(c))
        return c;
    int32_t value = HexDigitValue(char(c));
    if (*cursor < end && IsEscapeDigit(**cursor))
        value = value * 16 + HexDigitValue(char(*(*cursor)++));
    return uint8_t(value);
}

int32_t ParseDecimalSeparatorCode(const uint8_t** cursor, const uint8_t* end, uint8_t* decimalPoint)
{
    const uint8_t* at = *cursor;
    if (at == end || *at == '[' || *at == '%')
        return 0;
    uint8_t separator = gDecimalPoint;
    if (*at != ';') {
        separator = ParseEscapeChar(&at, end);
        if (at == end || *at != ';' || !IsPunct(separator))
            return 0;
    }
    *cursor = at + 1;
    *decimalPoint = separator;
    return 1;
}
