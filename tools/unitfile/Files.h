/* Texts and files. Include this file before the unit's own header. What these functions read, write or convert
   must be a kept value, such as "keep line String", "keep lines String[]" or "keep log Path". CopyValue copies
   anything else to one. Functions that return an int return 0 or an error code: 2 no memory, 4 end of file, 6
   disk error, 7 file not found, 8 no permission, 9 disk full. */
#pragma once
#include "unitfile/UnitCode.h"

enum { kOpenOrCreateFile = 3, kReplaceOrCreateFile = 4, kFromStartOfFile = 0, kFromEndOfFile = 1, kAllOfFile = -1 };

static inline const char* TextStart(struct LStr** text) { return text ? (*text)->str : ""; }

/* Sets a path: SetPath(&log, "/c/log.txt"); */
#define SetPath(path, text) SetPathTo(path, TEXT_OF(text))
static inline int SetPathTo(struct PathRef** path, struct GivenText text) { return FTextToPath(text.start, text.length, path); }

/* ReadText(log, line) reads the whole file as one text. ReadLines(log, lines) reads it as an array with a
   text for each line, and without elements if there is nothing to read. Both convert line ends of any kind to LF, and leave out
   a byte order mark. ReadBytes(log, line) reads the file unchanged, also into a U8[]. */
#define ReadText(path, text) ReadFileAs(path, 0, 1, PLACE_OF_TEXT(text), TypeOf_##text)
#define ReadBytes(path, text) ReadFileAs(path, 0, 0, PLACE_OF_TEXT(text), TypeOf_##text)
#define ReadLines(path, lines) ReadFileAs(path, 1, 1, PLACE_IF(HAS_TYPE(lines, struct StringArray**), lines, "ReadLines needs a kept String[]"), TypeOf_##lines)
#define PLACE_OF_TEXT(text) \
    PLACE_IF(HAS_TYPE(text, struct LStr**) || HAS_TYPE(text, struct U8Array**), text, "this needs a kept String or U8[]")
#define HAS_TYPE(value, Type) __builtin_types_compatible_p(__typeof__(value), Type)
#define PLACE_IF(isRight, value, otherwise) ({ _Static_assert(isRight, otherwise); &(value); })
/* Spreadsheets put a byte order mark before the first value, which couldn't be read then. The text is a String or a U8[]: both have the same form. */
static inline void DropByteOrderMark(void* text)
{
    enum { kSize = 3 };
    typedef struct { int length; char bytes[]; } __attribute__((may_alias)) Bytes;
    Bytes* const all = text ? *(Bytes**)text : 0;
    if (!all || all->length < kSize || !HasSameBytes(all->bytes, "\xEF\xBB\xBF", kSize))
        return;
    all->length -= kSize;
    memmove(all->bytes, all->bytes + kSize, all->length + 1);  /* with the 0 behind them */
}
static inline int ReadFileAs(struct PathRef* path, int byLines, int isText, void* to, int type)
{
    const int all = kAllOfFile;
    const int error = FPReadText((unsigned)path, 1, &all, byLines, isText, to, gDataSpace->typeMap, type, type, 0, gDataSpace);
    struct StringArray*** const lines = to;
    if (byLines && !*lines)  /* room for one text, as programs read a heading without asking for the size */
        FlatHandleResize(sizeof(struct LStr**), sizeof(struct StringArray), to, 1, 1);
    if (isText)
        DropByteOrderMark(!byLines ? *(void**)to : *lines && (**lines)->size[0] ? (**lines)->items[0] : 0);
    return error == 4 ? 0 : error;
}

/* WriteText(log, line) creates or replaces the file, and returns when the disk has the text. AppendText(log, line) adds to
   its end, and doesn't wait for the disk: FlushFile(log) does. If either fails to write, the file is unchanged. */
#define WriteText(path, text) WriteInTurn(path, kReplaceOrCreateFile, PLACE_OF_WRITTEN(text), TypeOf_##text, kTypeOfPath)
#define AppendText(path, text) WriteInTurn(path, kOpenOrCreateFile, PLACE_OF_WRITTEN(text), TypeOf_##text, kTypeOfPath)
#define PLACE_OF_WRITTEN(text)                                                                       \
    PLACE_IF(HAS_TYPE(text, struct LStr**) || HAS_TYPE(text, struct StringArray**), text,            \
             "this needs a kept String or String[]. SetText(&line, ...) gives one a text, and AddBytes(&line, (char*)(*data)->items, (*data)->size[0]) a U8[]")
static inline int WriteTextAs(struct PathRef* path, int operation, const void* text, int type)
{
    DSTM* types = gDataSpace->typeMap;
    const long long nothing = 0;
    long long before = 0;
    unsigned file = 0;
    int error = FPOpenFilePrim(path, operation, 0, &file, 0);
    if (error)
        return error;
    error = FPEOF(file, types, type, kFromStartOfFile, 0, 0, &before);
    const int isKnown = !error;
    if (!error)
        error = FPSeek(file, types, type, kFromEndOfFile, &nothing, 0, 0);
    if (!error)
        error = FPWriteText(file, 0, text, types, type, 0, 0);
    if (!error)  /* a short text may still be in memory; moving in the file writes it, and returns the disk's error */
        error = FPSeek(file, types, type, kFromStartOfFile, &nothing, 0, 0);
    if (!error && operation == kReplaceOrCreateFile)  /* or a power cut could leave only zeros where the former text was */
        error = FPFlush(file);
    const int closed = RTFPClose(file);
    if (!error)
        error = closed;
    if (error && isKnown)
        FPGetOrSetFileSize((unsigned)path, 1, types, type, kFromStartOfFile, 1, &before, 0);
    return error;
}

/* Returns when the disk has all that was written to the file, so that a power cut can't take it away. */
static inline int FlushFile(struct PathRef* path)
{
    enum { kOpenFile = 0, kReadOnly = 1 };
    unsigned file = 0;
    int error = FPOpenFilePrim(path, kOpenFile, kReadOnly, &file, 0);
    if (error)
        return error;
    error = FPFlush(file);
    const int closed = RTFPClose(file);
    return error ? error : closed;
}

/* AddText(&line, " litres"); appends a text. AddValue(&line, "%8.2f", level); appends a formatted kept value. A variable of C may have the text of
   another value, such as a caller's, which would change. */
#define OWN_TEXT(text) ({ if (__builtin_object_size(text, 0) != (__SIZE_TYPE__)-1) ChangeOtherText(); text; })
void ChangeOtherText(void) __attribute__((error("a variable of C has no text of its own to change. Copy it to a kept String by CopyValue(line, text), and use &line")));
static inline int AddBytes(struct LStr*** text, const char* more, int length)
{
    const int before = TextLength(*text), place = more - TextStart(*text), isOwn = place >= 0 && place < before;
    const int error = FlatHandleResize(1, sizeof(struct LStr), text, before + length, 1);
    if (error)
        return error;
    memcpy((**text)->str + before, isOwn ? (**text)->str + place : more, length);
    (**text)->cnt = before + length;
    return 0;
}
#define AddText(text, more) AddGivenText(OWN_TEXT(text), TEXT_OF(more))
static inline int AddGivenText(struct LStr*** text, struct GivenText more) { return AddBytes(text, more.start, more.length); }

/* Writes a new file beside the old one, and replaces the old one when the new one is complete. */
static inline int ReplaceFileText(struct PathRef* path, const void* text, int type, int typeOfPath)
{
    enum { kOpenFile = 0, kNoSuchFile = 7 };
    struct LStr** name = 0;
    struct PathRef* made = 0;
    unsigned file = 0;
    int error = FPOpenFilePrim(path, kOpenFile, 0, &file, 0);
    if (!error)
        error = RTFPClose(file);
    if (!error || error == kNoSuchFile)
        error = FPathToDSString(path, &name);
    if (!error)
        error = AddGivenText(&name, GivenChars(".unfinished"));
    if (!error)
        error = FStringToPath(name, &made);
    if (!error) {
        error = WriteTextAs(made, kReplaceOrCreateFile, text, type);
        /* Another program may take away the former file meanwhile, and then the new one. */
        if (!error && (error = FPMove(made, path, 0, 1, 0)) == kNoSuchFile)
            error = FPMove(made, path, 0, 1, 0);
        if (error)
            FPDeleteWithContents(made, 0);
        else if ((error = FlushFile(path)) == kNoSuchFile)  /* the disk must also have the new file's name */
            error = 0;
    }
    DSDisposeHandle(name);
    FreeValue(typeOfPath, &made, sizeof made);
    return error;
}

/* Clumps write to a file one after the other, also those of different programs: otherwise they would write at the same
   place. While one writes, there is a queue with the file's name, and the clump that created it has its turn. The queue
   belongs to no clump, because other applications wouldn't find it by its name. Others look once a millisecond, and leave an
   element there. Then the clump pauses after its turn: one that writes again at once would keep them waiting for seconds. */
static __attribute__((noinline, unused)) int WriteInTurn(struct PathRef* path, int operation, const void* text, int type, int typeOfPath)
{
    struct LStr** name = 0;
    struct PathRef* element = 0;
    unsigned char hasTurn = 0, isFull = 0;
    unsigned turn = 0;
    int waiting = 0;
    int error = FPathToDSString(path, &name);
    while (!error && !(error = QueueObtain(0, &name, gDataSpace->typeMap, typeOfPath, 1, &hasTurn, &turn, 1, 0)) && !hasTurn) {
        QueueLossyEnqueue(0, turn, &element, &isFull, 0);
        QueueRelease1(0, turn, 0, 0, 0, -1, 0, 0);
        RealWait(0, MilliSecs() + 1, MilliSecs(), 0);
    }
    DSDisposeHandle(name);
    if (error)
        return error;
    error = operation == kOpenOrCreateFile ? WriteTextAs(path, operation, text, type) : ReplaceFileText(path, text, type, typeOfPath);
    QueueStatus(0, turn, 0, 0, 0, &waiting, 0, 0, -1, 0, 0, 0);
    QueueRelease1(0, turn, 1, 0, 0, -1, 0, 0);  /* ends the queue also for clumps that look at it: they would keep it for each other */
    if (waiting)
        RealWait(0, MilliSecs() + 2, MilliSecs(), 0);
    return error;
}
#define AddValue(text, format, value) AddValueAs(OWN_TEXT(text), format, PLACE_OF_ONE(value), TypeOf_##value)

enum ValueKind { kTakesSeveral, kTakesOther, kTakesPath, kTakesText, kTakesReal, kTakesInteger, kTakesUnsigned };
#define KIND_OF(value)                                                                                                  \
    _Generic((value), struct LStr**: kTakesText, float: kTakesReal, double: kTakesReal, signed char: kTakesInteger,    \
             short: kTakesInteger, int: kTakesInteger, long long: kTakesInteger, unsigned char: kTakesUnsigned,        \
             unsigned short: kTakesUnsigned, unsigned: kTakesUnsigned, unsigned long long: kTakesUnsigned,             \
             struct PathRef*: kTakesPath, struct TimeStamp: kTakesOther, struct ComplexSGL: kTakesOther,               \
             struct ComplexDBL: kTakesOther, default: kTakesSeveral)
#define PLACE_OF_ONE(value) \
    PLACE_IF(KIND_OF(value) != kTakesSeveral, value, "this takes no array or cluster, and no address by &. Copy an element or a field to a kept value first")

/* C's letters for sizes, as in "%lld" and "%hhu", mean nothing here: the value's type tells its size. */
#define BEHIND_SIZES(letter) BehindAny(letter, "hlLjzq")
static inline const char* BehindAny(const char* text, const char* characters)
{
    for (const char* next = characters; *next;)
        if (*text == *next++) {
            text++;
            next = characters;
        }
    return text;
}
/* Converts a format as used by Print, with "%lld", "%i" and "%g", to the engine's own. Its "%g" writes no
   zeros at the end. */
static inline int TakePrintFormat(const char* format, char* own)
{
    int length = 0;
    for (; *format; format++) {
        own[length++] = *format;
        if (*format == '\\')  /* for the engine one begins a code, such as "\41", and two are a backslash */
            own[length++] = '\\';
        if (*format != '%')
            continue;
        const char *width = format + 1, *letter = width;
        while (*letter == '^' || (*letter >= '+' && *letter <= '9'))
            letter++;
        const int widthLength = letter - width;
        letter = BEHIND_SIZES(letter);
        if (*letter == 'g' || *letter == 'G')
            own[length++] = '#';
        memcpy(own + length, width, widthLength);
        length += widthLength;
        format = letter - !*letter;
        if (*letter)
            own[length++] = *letter == 'i' ? 'd' : *letter;
        while (*letter == '<' && *format != '>' && format[1])  /* the format of a time has no such codes */
            own[length++] = *++format;
    }
    return length;
}
static inline int AddValueAs(struct LStr*** text, const char* format, const void* value, int type)
{
    char own[2 * GivenChars(format).length + 1];
    const int length = TakePrintFormat(format, own);
    return FormatConcat(TextLength(*text), TextStart(*text), gDataSpace->typeMap, type, value, length, own, text);
}

/* -- Taking values from texts. The reader goes through format and text from left to right: the text before the value, the value, and the text
   behind it. The engine reads only what has a form of its own, such as times and the names of enums, and the digits of real numbers. */

/* C can't tell a Boolean or an enum from a U8 or U16. So the unit's header says for each kept value, as in NamesOf_mode, how many names its enum has,
   or one of these. It is 0 for all other types. */
enum { kIsBoolean = -1, kHasNoFormat = -2 };
struct TakenValue { void* place; int size, type, names; enum ValueKind kind; };
#define TAKEN_VALUE(value, type, names) ((struct TakenValue){PLACE_OF_ONE(value), sizeof(value), type, names, KIND_OF(value)})

static inline int IsLatinLetter(int character) { return (character | 32) >= 'a' && (character | 32) <= 'z'; }
static inline int BelongsToWord(int character) { return IsLatinLetter(character) || (character >= '0' && character <= '9'); }
static inline int EndsColumn(int character) { return character == ',' || character == ';' || character == '|'; }
static inline int SetsPoint(const char* percent) { return (percent[1] == ',' || percent[1] == '.') && percent[2] == ';'; }
enum { kAlsoLineEnds = 1, kNoTabs = 2 };
static __attribute__((noinline)) const char* BehindBlanks(const char* text, const char* end, int which)
{
    while (text < end && *text <= ' ' && (which & kAlsoLineEnds || *text != '\n') && (!(which & kNoTabs) || *text != '\t'))
        text++;
    return text;
}

static const char kBlanksInFormats[] = " \t\r\n";
struct ValueFormat {
    const char *percent, *letter, *behind;  /* the format from its "%" to its letter or "]", and the text behind it. The letter is 0 without a value */
    int width, hasTextBefore;               /* the value's greatest length, or 0 */
    char point;                             /* the decimal point, if the format sets it, as by "%,;" */
    char last;                              /* the character at which a word ends, besides blanks */
    char tabs;                              /* kNoTabs if the column ends at a tab: the next one then belongs to the next column */
};
static inline int TabsBefore(const char* format) { return *BehindAny(format, " \r") == '\t' ? kNoTabs : 0; }
static inline struct ValueFormat PartsOfFormat(const char* format)
{
    struct ValueFormat parts = {0};
    for (; *format && (*format != '%' || format[1] == '%' || SetsPoint(format)); format++)
        if (*format == '%' && *++format != '%')
            parts.point = *format++;
        else
            parts.hasTextBefore |= *format > ' ';
    parts.percent = format;
    for (int isWidth = 1; *format && *format != '[' && !IsLatinLetter(*format); format++) {
        isWidth &= *format != '.' && *format != '_';
        if (isWidth && *format >= '0' && *format <= '9')
            parts.width = 10 * parts.width + *format - '0';
        if (*format == '<')  /* the form of a time */
            while (format[1] && *format != '>')
                format++;
    }
    parts.letter = format = BEHIND_SIZES(format);
    if (*format == '[')
        for (format += 1 + (format[1] == '^'); *format && *++format != ']';) {  /* the first character belongs to the set, also a "]" */
        }
    parts.behind = format + !!*format;
    if (*parts.letter != '[' && *parts.behind)  /* then it is the width that Print gives the column, and longer values aren't cut */
        parts.width = 0;
    const char* const last = BehindAny(parts.behind, kBlanksInFormats);
    if (last == parts.behind || *last == '=' || EndsColumn(*last))  /* "%s =" also reads "rate=", but "%s - " all of "2026-03-14 - " */
        parts.last = *last;
    parts.tabs = parts.hasTextBefore ? 0 : TabsBefore(parts.behind);
    return parts;
}

/* Returns the place behind what the format asks for up to its value, or, if that is null, up to its end. Returns null if the text has something else.
   People type blanks before each character, but behind a line end begins the next row, except in JSON. A tab is a single one, so that columns between
   tabs can be empty; `tabs` is that of the format's parts. The text's last column may lack its separator or line end, and the last one in brackets its
   comma. */
static inline const char* BehindText(const char* format, const char* value, const char* text, const char* end, int tabs)
{
    const char* const start = text;
    for (; *format && format != value; format++) {
        if (*format == '%' && format[1] && *++format != '%') {
            if (!value)  /* a second value */
                return 0;
            format++;  /* "%,;" */
            continue;
        }
        const int isLineEnd = *format == '\n', isBlank = *format <= ' ' && !isLineEnd, isFirst = value && text == start;
        const int mayBeginRow = (isFirst && !isLineEnd) || (isBlank && !format[1]) || BehindAny(format, "\"{}[]") > format;
        text = BehindBlanks(text, end, (mayBeginRow ? kAlsoLineEnds : 0) | tabs | TabsBefore(format));
        if (*format == '\t' && text < end && *text == '\t')
            text = BehindBlanks(text + 1, end, kNoTabs);
        if (isBlank)
            continue;
        if (text < end && *text == *format) {
            text++;
            if (*format == '[' && BehindBlanks(text, end, 0) < BehindBlanks(text, end, kAlsoLineEnds))
                text = BehindBlanks(text, end, kAlsoLineEnds);
            continue;
        }
        if (value || (!EndsColumn(*format) && !isLineEnd) || *BehindAny(format + 1, kBlanksInFormats))
            return 0;
        const char* const next = BehindBlanks(text, end, kAlsoLineEnds);
        if (next == end || (*format == ',' && (*next == ']' || *next == '}')))
            return next;
        if (format[1] != '\n')
            return 0;
    }
    return text;
}

static inline int IsInSetOfFormat(int character, const char* set, const char* end)
{
    const int isOther = *set == '^';
    int isIn = 0;
    for (set += isOther; set < end; set++) {
        const char first = *set;
        if (set + 2 < end && set[1] == '-')
            set += 2;
        isIn |= character >= first && character <= *set;
    }
    return isIn != isOther;
}
/* Returns the end of a word, or of the characters that the set has. */
static __attribute__((noinline)) const char* BehindWord(const char* text, const char* end, const struct ValueFormat* format, int mayBeInBrackets)
{
    for (; text < end; text++)
        if (*format->letter == '[' ? !IsInSetOfFormat(*text, format->letter + 1, format->behind - 1)
                                   : *text <= ' ' || *text == format->last || (mayBeInBrackets && format->last == ',' && (*text == ']' || *text == '}')))
            break;
    return text;
}
/* Returns which of the words the text is, or -1. */
static inline int IndexOfKnownWord(const char (*words)[9], int count, const char* text, const char* end)
{
    while (count--) {
        const char *word = words[count], *next = text;
        for (; *word && next < end && (*next | 32) == *word; word++)
            next++;
        if (!*word && next == end)
            break;
    }
    return count;
}

/* These functions read a value. They return the place behind it, or null if there is none, or if the type doesn't have it. */
static inline const char* BehindOwnForm(const char* text, const char* end, const char* format, const char* formatEnd, int type, void* taken)
{
    struct { const char* start; int length, step; } rest = {0};  /* refers to the text, and is only used during this call */
    FormatStrip(end - text, text, gDataSpace->typeMap, type, 0, taken, formatEnd - format, format, &rest, 1);
    return rest.length < end - text ? end - rest.length : 0;
}

static __attribute__((noinline)) const char* BehindWhole(const char* text, const char* end, int base, unsigned long long* number)
{
    const char* next = text;
    unsigned high = 0, low = 0, isTooLarge = 0;
    for (; next < end; next++) {
        const int letter = *next | 32, digit = letter >= 'a' ? letter - 'a' + 10 : *next <= '9' ? *next - '0' : base;
        if (digit < 0 || digit >= base)
            break;
        const unsigned long long lower = (unsigned long long)low * base + digit, upper = (unsigned long long)high * base + (lower >> 32);
        low = lower;
        high = upper;
        isTooLarge |= upper >> 32;
    }
    *number = (unsigned long long)high << 32 | low;
    return next > text && !isTooLarge ? next : 0;
}

/* All bits of an I32 can be read as "FFFFFFFF". */
static inline int StoreWhole(unsigned long long number, int isNegative, int base, const struct TakenValue* value, void* taken)
{
    const int isBelowZero = isNegative && number;
    number = value->names == kIsBoolean ? !!number : isNegative ? -number : number;
    const char *next = (const char*)&number, *const first = next + sizeof number - value->size;
    while (next < first)
        if (*next++ != (isBelowZero ? 0xFF : 0))
            return 0;
    memcpy(taken, first, value->size);
    if (value->kind == kTakesInteger)
        return *first >> 7 == isBelowZero || (base != 10 && !isBelowZero);
    return !isBelowZero && (value->names <= 0 || number < value->names);
}

/* Lets the engine read the digits of a real number. */
static inline const char* BehindDigits(const char* text, const char* end, int point, int type, void* number)
{
    enum { kLongest = 400 };  /* "%f" writes no more */
    char own[kLongest];
    const char *digits = text, *next;
    int length = end - text;
    if (point == ',') {
        for (length = 0; length < kLongest && text + length < end && text[length] > ' ' && text[length] != ';'; length++)
            own[length] = text[length] == ',' ? '.' : text[length] == '.' ? ',' : text[length];
        digits = own;
    }
    next = digits;
    RTSciStrToNum(&next, length, !point, type, number);
    return next > digits ? text + (next - digits) : 0;
}
static inline const char* BehindReal(const char* text, const char* end, int point, int size, void* taken)
{
    enum { kSGL = 9, kDBL = 10 };
    static const char words[][9] = {"nan", "inf", "infinity"};
    const int isWord = IsLatinLetter(*text);
    const char* next = text;
    while (isWord && next < end && BelongsToWord(*next))
        next++;
    if (isWord && IndexOfKnownWord(words, 3, text, next) < 0)
        return 0;
    const char* const behind = BehindDigits(text, end, point, size == sizeof(float) ? kSGL : kDBL, taken);
    unsigned short first;
    memcpy(&first, taken, sizeof first);
    const int exponent = size == sizeof(float) ? 0x7F80 : 0x7FF0, isTooLarge = (first & exponent) == exponent;
    return isWord ? next : isTooLarge ? 0 : behind;
}

static __attribute__((noinline)) const char* BehindNumber(const char* text, const char* end, const struct ValueFormat* format,
                                                          const struct TakenValue* value, void* taken)
{
    enum { kU64 = 8 };
    const int letter = *format->letter | 32, base = letter == 'x' ? 16 : letter == 'o' ? 8 : letter == 'b' ? 2 : 10;
    const int isWhole = base != 10 || letter == 'd' || letter == 'i' || letter == 'u', isNegative = *text == '-';
    text += isNegative || *text == '+';
    if (!isWhole)
        text = BehindBlanks(text, end, format->tabs);
    if (text == end || *text == '-' || *text == '+')
        return 0;
    if (base == 16 && end - text > 2 && *text == '0' && (text[1] | 32) == 'x')
        text += 2;
    unsigned long long whole = 0, rounded;
    if (value->kind == kTakesReal) {
        const char* const next = isWhole ? BehindWhole(text, end, base, &whole) : BehindReal(text, end, format->point, value->size, taken);
        const double real = whole;
        const float single = real;
        if (isWhole)
            memcpy(taken, value->size == sizeof single ? (const void*)&single : &real, value->size);
        *(char*)taken ^= isNegative << 7;
        return next;
    }
    const char* next = BehindWhole(text, end, base, &whole);
    if (!isWhole) {  /* numbers with a point or an exponent are rounded, and have fewer exact digits */
        const char* const behind = BehindDigits(text, end, format->point, kU64, &rounded);
        if (behind != next) {
            next = ~rounded ? behind : 0;
            whole = rounded;
        }
    }
    return next && StoreWhole(whole, isNegative, base, value, taken) ? next : 0;
}

static inline const char* BehindValue(const char* text, const char* end, const struct ValueFormat* format, const struct TakenValue* value, void* taken)
{
    static const char words[][9] = {"false", "no", "off", "0", "f", "n", "true", "yes", "on", "1", "t", "y"};
    const int letter = *format->letter, isWord = letter == 's' || letter == '[';
    if (value->kind == kTakesOther || (letter | 32) == 't' || (value->names > 0 && isWord)) {
        const int pointLength = format->point && format->percent[-1] == ';' ? 3 : 0;  /* of the "%,;" before it, if any */
        const char* const next = BehindOwnForm(text, end, format->percent - pointLength, format->behind, value->type, taken);
        return next && value->names > 0 && next < end && BelongsToWord(*next) ? 0 : next;  /* "Off" isn't "Offside" */
    }
    if (value->names != kIsBoolean || !isWord)
        return BehindNumber(text, end, format, value, taken);
    const char* const next = BehindWord(text, end, format, 1);
    const int index = IndexOfKnownWord(words, 12, text, next);
    *(char*)taken = index >= 6;
    return index < 0 ? 0 : next;
}

/* Returns the place behind a column without a value, which ends at its separator, or, behind a name such as "T=", also with its row. Returns null if
   something else stands there. */
static inline const char* BehindEmptyColumn(const char* column, const char* end, const struct ValueFormat* format)
{
    const char *const next = BehindText(format->behind, 0, column, end, 0), *const rest = BehindBlanks(column, end, 0);
    return next > column || (format->hasTextBefore && (rest == end || *rest == '\n')) ? next : 0;
}

/* Takes a value at a place in the text, and moves the place behind it. Also moves it behind an empty column, which makes a String empty: otherwise it
   would keep the text of the former row. */
static __attribute__((noinline, unused)) int TakeValueFrom(struct LStr** text, int* place, const char* format, const struct TakenValue* value)
{
    const struct ValueFormat parts = PartsOfFormat(format);
    const int isText = value->kind == kTakesText || value->kind == kTakesPath;
    const char *const start = TextStart(text) + *place, *const end = TextStart(text) + TextLength(text);
    const char *const column = BehindText(format, parts.percent, start, end, parts.tabs), *first = column, *last = 0, *next = 0;
    unsigned char taken[16] __attribute__((aligned(8))) = {0};
    if (column && (!isText || *parts.letter != '['))
        first = BehindBlanks(column, end, (parts.hasTextBefore ? 0 : kAlsoLineEnds) | parts.tabs);
    if (first && first < end && *parts.letter && value->names != kHasNoFormat) {
        const char* const most = parts.width && parts.width < end - first ? first + parts.width : end;
        last = isText ? BehindWord(first, most, &parts, 0) : *first == '\t' ? 0 : BehindValue(first, most, &parts, value, taken);
        next = last ? BehindText(parts.behind, 0, last, end, 0) : 0;
        if (next && next == last && parts.point == ',' && value->kind >= kTakesReal && end - last > 1 && *last == '.' && last[1] >= '0' && last[1] <= '9')
            next = 0;  /* "1.234,56" isn't 1 */
    }
    const int isFilled = next && (!isText || BehindBlanks(first, last, kAlsoLineEnds) < last);
    /* An empty text is a value, too, but only if its column has an end: a loop over the columns has to end. */
    int isThere = isFilled || (value->kind == kTakesText && !parts.hasTextBefore && BehindBlanks(last, next, kNoTabs) < next);
    if (!next && column)
        next = BehindEmptyColumn(column, end, &parts);
    const int isOver = !next && BehindBlanks(start, end, kAlsoLineEnds) == end;
    if (isOver && !parts.hasTextBefore)
        next = first = end;
    *place += next ? next - start : isOver ? end - start : 0;
    if (value->kind == kTakesText && (isThere || (next && *(struct LStr***)value->place != text))) {
        const char* const whole = "%s";  /* it is the whole text for the engine, which also stores an empty one */
        isThere &= !!BehindOwnForm(first, isFilled ? last : first, whole, whole + 2, value->type, value->place) || !isFilled;
    } else if (isThere && value->kind == kTakesPath)
        isThere = !FTextToPath(first, last - first, value->place);
    else if (isThere)
        memcpy(value->place, taken, value->size);
    return isThere;
}

/* TakeValue(&line, "%f;", level) reads a value from the beginning of the text and removes it there. For a String, "%s" is a
   word. Returns 0 if there is no value, if it doesn't fit the type, or if something else stands around it. The value is then unchanged,
   and so is the text, except that an empty or blank column is removed: "%f;" removes the ";". For a String, an empty column is a value.
   At the text's end the String becomes empty, too, but the result is 0. */
#define TakeValue(text, format, value) TakeValueAs(OWN_TEXT(text), format, TAKEN_VALUE(value, TypeOf_##value, NamesOf_##value))
static inline int TakeValueAs(struct LStr*** text, const char* format, struct TakenValue value)
{
    int used = 0;
    const int isThere = TakeValueFrom(*text, &used, format, &value);
    if (used && value.place != text) {
        (**text)->cnt -= used;
        memmove((**text)->str, (**text)->str + used, (**text)->cnt + 1);  /* with the 0 behind them */
    }
    return isThere;
}

/* TakeValueAt(line, &place, "%f;", level) reads a value at a place in the text and moves the place behind it.
   Use it for long texts, because TakeValue moves the whole rest of the text on each call. Declare "keep place
   I32" and start with 0. If the text has become shorter than the place, nothing is read. */
static inline int PlaceWithin(struct LStr** text, int place) { return place >= 0 && place < TextLength(text) ? place : TextLength(text); }
#define TakeValueAt(text, place, format, value) TakeValueAtAs(text, place, format, TAKEN_VALUE(value, TypeOf_##value, NamesOf_##value))
static inline int TakeValueAtAs(struct LStr** text, int* place, const char* format, struct TakenValue value)
{
    *place = PlaceWithin(text, *place);
    return TakeValueFrom(text, place, format, &value);
}
/* Copies the next count bytes, or all that are left, to another text, and moves the place behind them:
   TakeBytesAt(line, &place, 12, &packet); If both texts are the same, only these bytes remain in it. Returns 4 if none were left. */
static inline int TakeBytesAt(struct LStr** text, int* place, int count, struct LStr*** to)
{
    const int before = PlaceWithin(text, *place), left = TextLength(text) - before, taken = count < 0 ? 0 : count < left ? count : left;
    enum { kEndOfText = 4 };
    int error = 0;
    if (text && *to == text)
        SetTextTo(to, (struct GivenText){(*text)->str + before, taken});
    else {
        SetText(to, "");
        error = AddBytes(to, TextStart(text) + before, taken);
    }
    *place = before + (error ? 0 : taken);
    return !error && count > 0 && !left ? kEndOfText : error;
}
