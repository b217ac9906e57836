/* Texts and files. Include this file before the unit's own header. What these functions read, write or convert
   must be a kept value, such as "keep line String", "keep lines String[]" or "keep log Path". CopyValue copies
   anything else to one. Functions that return an int return 0 or an error code: 2 no memory, 4 end of file, 6
   disk error, 7 file not found, 8 no permission, 9 disk full. */
#pragma once
#include "unitfile/UnitCode.h"

enum { kOpenOrCreateFile = 3, kReplaceOrCreateFile = 4, kFromStartOfFile = 0, kFromEndOfFile = 1, kAllOfFile = -1 };

static inline int LengthOf(const char* text)
{
    int length = 0;
    while (text[length])
        length++;
    return length;
}
static inline const char* TextStart(struct LStr** text) { return text ? (*text)->str : ""; }

/* Sets a path: SetPath(&log, "/c/log.txt"); */
#define SetPath(path, text) SetPathTo(path, TEXT_OF(text))
static inline int SetPathTo(struct PathRef** path, struct GivenText text) { return FTextToPath(text.start, text.length, path); }

/* ReadText(log, line) reads the whole file as one text. ReadLines(log, lines) reads it as an array with a
   text for each line. Both convert line ends of any kind to LF, and leave out a byte order mark. ReadBytes(log, line) reads the
   file unchanged, also into a U8[]. */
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
    memmove(all->bytes, all->bytes + kSize, all->length);
}
static inline int ReadFileAs(struct PathRef* path, int byLines, int isText, void* to, int type)
{
    const int all = kAllOfFile;
    const int error = FPReadText((unsigned)path, 1, &all, byLines, isText, to, gDataSpace->typeMap, type, type, 0, gDataSpace);
    struct StringArray** const lines = byLines ? *(struct StringArray***)to : 0;
    if (isText)
        DropByteOrderMark(!byLines ? *(void**)to : lines && (*lines)->size[0] ? (*lines)->items[0] : 0);
    return error == 4 ? 0 : error;
}

/* WriteText(log, line) creates or replaces the file, and returns when the disk has the text. AppendText(log, line) adds to
   its end, and doesn't wait for the disk: FlushFile(log) does. If either fails to write, the file is unchanged. */
#define WriteText(path, text) WriteInTurn(path, kReplaceOrCreateFile, &(text), TypeOf_##text, kTypeOfPath)
#define AppendText(path, text) WriteInTurn(path, kOpenOrCreateFile, &(text), TypeOf_##text, kTypeOfPath)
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

/* AddText(&line, " litres"); appends a text. AddValue(&line, "%8.2f", level); appends a formatted kept value. */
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
#define AddText(text, more) AddGivenText(text, TEXT_OF(more))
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
        error = AddText(&name, ".unfinished");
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
#define AddValue(text, format, value) AddValueAs(text, format, PLACE_OF_ONE(value), TypeOf_##value)

enum ValueKind { kTakesSeveral, kTakesOther, kTakesText, kTakesReal, kTakesInteger, kTakesUnsigned };
#define KIND_OF(value)                                                                                                  \
    _Generic((value), struct LStr**: kTakesText, float: kTakesReal, double: kTakesReal, signed char: kTakesInteger,    \
             short: kTakesInteger, int: kTakesInteger, long long: kTakesInteger, unsigned char: kTakesUnsigned,        \
             unsigned short: kTakesUnsigned, unsigned: kTakesUnsigned, unsigned long long: kTakesUnsigned,             \
             struct PathRef*: kTakesOther, struct TimeStamp: kTakesOther, struct ComplexSGL: kTakesOther,              \
             struct ComplexDBL: kTakesOther, default: kTakesSeveral)
#define PLACE_OF_ONE(value) \
    PLACE_IF(KIND_OF(value) != kTakesSeveral, value, "this takes no array or cluster. Copy an element or a field to a kept value first")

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
        while (*letter && *letter >= '+' && *letter <= '9')
            letter++;
        const int widthLength = letter - width;
        while (*letter == 'l')
            letter++;
        if (*letter == 'g')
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
    char own[2 * LengthOf(format) + 1];
    const int length = TakePrintFormat(format, own);
    return FormatConcat(TextLength(*text), TextStart(*text), gDataSpace->typeMap, type, value, length, own, text);
}

/* -- Taking values from texts */

struct TakenValue { void* place; int size, type; enum ValueKind kind; };
#define TAKEN_VALUE(value, type) ((struct TakenValue){PLACE_OF_ONE(value), sizeof(value), type, KIND_OF(value)})

/* Count characters other than blanks and control characters. TakeValue compares the count in the text it took
   with the count in the format. If both are equal, there was no value, as when "%f;" meets an empty column. */
static inline int MarksInText(const char* text, int length)
{
    int marks = 0;
    while (length--)
        marks += (unsigned char)*text++ > ' ';
    return marks;
}
/* The format of a value, from its "%" to its letter or "]". Both are null if there is none. */
struct ValueFormat { const char *percent, *letter; int marksBefore, marks; };
static inline struct ValueFormat FindValueFormat(const char* format)
{
    struct ValueFormat found = {0};
    for (; *format; format++)
        if (*format != '%' || format[1] == '%') {
            found.marks += (unsigned char)*format > ' ';
            format += *format == '%';
        } else {
            const char* const percent = format;
            for (format++; *format && !((*format | 32) >= 'a' && (*format | 32) <= 'z'); format++) {
                const char end = *format == '<' ? '>' : *format == '[' ? ']' : 0;
                while (end && format[1] && *format != end)
                    format++;
                if (end == ']')
                    break;
            }
            if (!*format)
                break;
            if (!found.letter)
                found = (struct ValueFormat){percent, format, found.marks, found.marks};
        }
    return found;
}

/* For "%s" the engine reads the whole text. The format that this makes reads a word, which ends at a blank, or at the
   character behind "%s". For an enum it reads one of its names. In both cases it skips blanks before that. */
enum { kLongestSet = 16 };
static inline void AskForWord(const char* format, const struct ValueFormat* word, int isText, char* own)
{
    const char* const behind = word->letter + 1;
    while (format < word->percent)
        *own++ = *format++;
    *own++ = ' ';
    if (!isText) {
        memcpy(own, format, LengthOf(format) + 1);
        return;
    }
    while (format < word->letter)
        *own++ = *format++;
    *own++ = '[';
    *own++ = '^';
    if ((unsigned char)*behind > ' ' && *behind != '\\')
        *own++ = *behind;
    for (const char* blanks = " \t\r\n]"; *blanks;)
        *own++ = *blanks++;
    memcpy(own, behind, LengthOf(behind) + 1);
}

/* Returns the place behind blanks. The line end given, if any, isn't one of them. */
static inline int PlaceBehindBlanks(const char* text, int length, int place, int lineEnd)
{
    while (place < length && (unsigned char)text[place] <= ' ' && text[place] != lineEnd)
        place++;
    return place;
}
/* Returns the place behind what the format has after a value, or 0 if the text has something else. People type blanks before it, but behind a
   line end begins the next row. The text's last column may lack a separator. */
static inline int PlaceBehindColumn(const char* text, int length, int place, const char* format)
{
    for (; *format; format += 1 + (*format == '%' && format[1])) {
        place = PlaceBehindBlanks(text, length, place, '\n');
        if (*format == ' ' || *format == '\t')
            continue;
        if (place == length || text[place] != *format)
            break;
        place++;
    }
    const int isAtSeparator = *format == ',' || *format == ';' || *format == '|';
    const int isAtEnd = PlaceBehindBlanks(text, length, place, 0) == length && !MarksInText(format + isAtSeparator, LengthOf(format + isAtSeparator));
    return !*format ? place : isAtEnd ? length : 0;
}

/* Returns the whole number at the beginning of the text, in 64 bits. If it may be a real one, such as -2.6e3, it is rounded;
   *isTooLarge tells whether that needs more bits. */
static inline long long WholeNumberIn(const char* text, const char* end, int base, int mayBeReal, int* isTooLarge)
{
    enum { kI64 = 4, kU64 = 8 };
    const int isNegative = text < end && *text == '-';
    const long long most = isNegative ? -0x7FFFFFFFFFFFFFFF - 1 : -1;
    unsigned long long number = 0;
    for (const char* next = text + (text < end && (*text == '-' || *text == '+')); next < end; next++) {
        const int letter = *next | 32, digit = letter >= 'a' ? letter - 'a' + 10 : *next <= '9' ? *next - '0' : base;
        if (mayBeReal && (*next == '.' || letter == 'e')) {
            RTSciStrToNum(&text, end - text, 0, isNegative ? kI64 : kU64, &number);
            *isTooLarge = number == most;
            return number;
        }
        if (digit < 0 || digit >= base)
            break;
        *isTooLarge |= __builtin_mul_overflow(number, base, &number) | __builtin_add_overflow(number, digit, &number);
    }
    return isNegative ? -number : number;
}

/* The engine stores the nearest number that the type has. Returns whether that is the one in the text, apart from rounding. */
static inline int IsSameNumber(const char* text, int length, const struct ValueFormat* format, const struct TakenValue* value, const unsigned char* taken)
{
    const char* const end = text + length;
    const int letter = *format->letter | 32, base = letter == 'x' ? 16 : letter == 'o' ? 8 : letter == 'b' ? 2 : 10, size = value->size;
    if (letter == 's' || letter == 't' || letter == 'p' || (size == 1 && *taken == 1))  /* a Boolean is 1 for all numbers but 0 */
        return 1;
    for (int marks = format->marksBefore; text < end && (marks || (unsigned char)*text <= ' '); text++)
        marks -= (unsigned char)*text > ' ';
    if (value->kind == kTakesReal) {
        float single;
        double real;
        memcpy(size == sizeof single ? (void*)&single : &real, taken, size);
        real = size == sizeof single ? single : real;
        text += text < end && (*text == '-' || *text == '+');
        return real - real == 0 || text == end || *text > '9';  /* the text itself may say "inf" */
    }
    int isTooLarge = 0;
    const long long number = WholeNumberIn(text, end, base, base == 10 && letter != 'd' && letter != 'u', &isTooLarge);
    if (value->kind == kTakesUnsigned && number && *text == '-')  /* large U64 numbers are below 0 here, too */
        return 0;
    const unsigned char* const bytes = (const unsigned char*)&number;
    for (int i = 0; i < (int)sizeof number - size; i++)
        if (bytes[i] != (number < 0 && *text == '-' ? 0xFF : 0))
            return 0;
    return !isTooLarge && HasSameBytes((const char*)bytes + sizeof number - size, (const char*)taken, size);
}

static inline int ReadTakenValue(const char* text, int length, const char* format, int formatLength, const struct TakenValue* value, void* taken)
{
    struct { const char* start; int length, step; } rest = {0};  /* refers to the text, and is only used during this call */
    FormatStrip(length, text, gDataSpace->typeMap, value->type, 0, taken, formatLength, format, &rest, 1);
    return length - rest.length;
}
/* Returns whether the text begins with a value. *used receives the length of what has been read: also without a value, this
   is an empty column with its end. */
static __attribute__((noinline, unused)) int TakeValueFrom(const char* text, int length, const char* format, struct TakenValue value, int* used)
{
    char word[LengthOf(format) + kLongestSet];
    unsigned char taken[value.size] __attribute__((aligned(8)));
    struct ValueFormat found = FindValueFormat(format);
    if (found.letter && *found.letter == 'l') {  /* "%lld" and "%lf", as in C: the value's type tells its size */
        const char* letter = found.letter;
        while (*letter == 'l')
            letter++;
        memcpy(word, format, found.letter - format);
        memcpy(word + (found.letter - format), letter, LengthOf(letter) + 1);
        found = FindValueFormat(format = word);
    } else if (found.letter && *found.letter == 's') {
        AskForWord(format, &found, value.kind == kTakesText, word);
        found = FindValueFormat(format = word);
    }
    const int start = found.marksBefore && *format != '\\' ? PlaceBehindBlanks(text, length, 0, '\n') : 0;  /* "\\t%f" wants its tab */
    text += start;
    length -= start;
    memset(taken, 0, value.size);
    *used = ReadTakenValue(text, length, format, LengthOf(format), &value, taken);
    int isThere = MarksInText(text, *used) > found.marks;
    if (!*used && found.letter) {
        const char* const behind = found.letter + 1;
        const int end = ReadTakenValue(text, length, format, behind - format, &value, taken);
        *used = end ? PlaceBehindColumn(text, length, end, behind) : 0;
        isThere = *used && MarksInText(text, end) > found.marksBefore;
        if (!*used)  /* a loop over the columns must also pass an empty one */
            *used = PlaceBehindBlanks(text, length, 0, 0) == length ? length : found.marksBefore ? 0 : PlaceBehindColumn(text, length, 0, behind);
    }
    if (isThere && value.kind >= kTakesReal && found.letter && !IsSameNumber(text, *used, &found, &value, taken))
        isThere = *used = 0;
    *used += *used || !length ? start : 0;  /* also if only blanks are left */
    void* const left = isThere ? value.place : taken;
    if (value.kind < kTakesReal)
        FreeValue(value.type, left, value.size);
    if (isThere)
        memcpy(value.place, taken, value.size);
    return isThere;
}

/* TakeValue(&line, "%f;", level) reads a value from the beginning of the text and removes it there. For a String, "%s" is a
   word. Returns 0 if there is no value, or if it doesn't fit the type. The value is then unchanged, and so is the text, except
   that an empty or blank column is removed: "%f;" removes the ";". The last column needs no ";", but any other text of the format. */
#define TakeValue(text, format, value) TakeValueAs(text, format, TAKEN_VALUE(value, TypeOf_##value))
static inline int TakeValueAs(struct LStr*** text, const char* format, struct TakenValue value)
{
    int used;
    const int isThere = TakeValueFrom(TextStart(*text), TextLength(*text), format, value, &used);
    if (used && value.place != text) {
        (**text)->cnt -= used;
        memmove((**text)->str, (**text)->str + used, (**text)->cnt);
    }
    return isThere;
}

/* TakeValueAt(line, &place, "%f;", level) reads a value at a place in the text and moves the place behind it.
   Use it for long texts, because TakeValue moves the whole rest of the text on each call. Declare "keep place
   I32" and start with 0. If the text has become shorter than the place, nothing is read. */
static inline int PlaceIn(struct LStr** text, int place) { return place >= 0 && place < TextLength(text) ? place : TextLength(text); }
#define TakeValueAt(text, place, format, value) TakeValueAtAs(text, place, format, TAKEN_VALUE(value, TypeOf_##value))
static inline int TakeValueAtAs(struct LStr** text, int* place, const char* format, struct TakenValue value)
{
    int used;
    const int before = PlaceIn(text, *place), isThere = TakeValueFrom(TextStart(text) + before, TextLength(text) - before, format, value, &used);
    *place = before + used;
    return isThere;
}
/* Copies the next count bytes, or all that are left, to another text, and moves the place behind them:
   TakeBytesAt(line, &place, 12, &packet); If both texts are the same, only these bytes remain in it. Returns 4 if none were left. */
static inline int TakeBytesAt(struct LStr** text, int* place, int count, struct LStr*** to)
{
    const int before = PlaceIn(text, *place), left = TextLength(text) - before, taken = count < 0 ? 0 : count < left ? count : left;
    enum { kEndOfText = 4 };
    int error = 0;
    if (text && *to == text) {
        memmove((*text)->str, (*text)->str + before, taken);
        (*text)->cnt = taken;
    } else {
        SetText(to, "");
        error = AddBytes(to, TextStart(text) + before, taken);
    }
    *place = before + (error ? 0 : taken);
    return !error && count > 0 && !left ? kEndOfText : error;
}
