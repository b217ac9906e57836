/* Texts and files. Include this file before the unit's own header. The arguments of these functions must be
   kept values, such as "keep line String", "keep lines String[]" and "keep log Path", or elements of one,
   such as (*lines)->items[0]. Functions that return an int return 0 or an error code: 2 no memory, 4 end of
   file, 6 disk error, 7 file not found, 8 no permission, 9 disk full. */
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
static inline int TextLength(struct LStr** text) { return text ? (*text)->cnt : 0; }
static inline const char* TextStart(struct LStr** text) { return text ? (*text)->str : ""; }

/* Sets a path: SetPath(&log, "/c/log.txt"); */
#define SetPath(path, text) SetPathTo(path, TEXT_OF(text))
static inline int SetPathTo(struct PathRef** path, struct GivenText text) { return FTextToPath(text.start, text.length, path); }

/* ReadText(log, line) reads the whole file as one text. ReadLines(log, lines) reads it as an array with a
   text for each line. Both convert line ends of any kind to LF. ReadBytes(log, line) reads the file unchanged. */
#define ReadText(path, text) ReadFileAs(path, 0, 1, &(text), TypeOf_##text)
#define ReadBytes(path, text) ReadFileAs(path, 0, 0, &(text), TypeOf_##text)
#define ReadLines(path, lines) ReadFileAs(path, 1, 1, &(lines), TypeOf_##lines)
static inline int ReadFileAs(struct PathRef* path, int byLines, int convertsEnds, void* to, int type)
{
    const int all = kAllOfFile;
    const int error = FPReadText((unsigned)path, 1, &all, byLines, convertsEnds, to, gDataSpace->typeMap, type, type, 0, gDataSpace);
    return error == 4 ? 0 : error;
}

/* WriteText(log, line) creates or replaces the file. AppendText(log, line) adds to its end. If either fails,
   the file is unchanged. */
#define WriteText(path, text) ReplaceText(path, &(text), TypeOf_##text, kTypeOfPath)
#define AppendText(path, text) WriteTextAs(path, kOpenOrCreateFile, &(text), TypeOf_##text)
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
    const int closed = RTFPClose(file);
    if (!error)
        error = closed;
    if (error && isKnown)
        FPGetOrSetFileSize((unsigned)path, 1, types, type, kFromStartOfFile, 1, &before, 0);
    return error;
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
static inline int ReplaceText(struct PathRef* path, const void* text, int type, int typeOfPath)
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
        if (!error)
            error = FPMove(made, path, 0, 1, 0);
        if (error)
            FPDeleteWithContents(made, 0);
    }
    DSDisposeHandle(name);
    FreeValue(typeOfPath, &made, sizeof made);
    return error;
}
#define AddValue(text, format, value) AddValueAs(text, format, &(value), TypeOf_##value)

/* Converts a format as used by Print, with "%lld", "%i" and "%g", to the engine's own. Its "%g" writes no
   zeros at the end. */
static inline int TakePrintFormat(const char* format, char* own)
{
    int length = 0;
    for (; *format; format++) {
        own[length++] = *format;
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
    }
    return length;
}
static inline int AddValueAs(struct LStr*** text, const char* format, const void* value, int type)
{
    char own[2 * LengthOf(format) + 1];
    const int length = TakePrintFormat(format, own);
    return FormatConcat(TextLength(*text), TextStart(*text), gDataSpace->typeMap, type, value, length, own, text);
}

/* Count characters other than blanks and control characters. TakeValue compares the count in the text it took
   with the count in the format. If both are equal, there was no value, as when "%f;" meets an empty column. */
static inline int MarksInText(const char* text, int length)
{
    int marks = 0;
    while (length--)
        marks += (unsigned char)*text++ > ' ';
    return marks;
}
static inline int MarksInFormat(const char* format)
{
    int marks = 0;
    for (; *format; format++)
        if (*format != '%' || format[1] == '%') {
            marks += (unsigned char)*format > ' ';
            format += *format == '%';
        } else {
            for (format++; *format && !((*format | 32) >= 'a' && (*format | 32) <= 'z'); format++) {
                const char end = *format == '<' ? '>' : *format == '[' ? ']' : 0;
                while (end && format[1] && *format != end)
                    format++;
                if (end == ']')
                    break;
            }
            if (!*format)
                break;
        }
    return marks;
}

/* TakeValue(&line, "%f", level) reads a value from the beginning of the text and removes it there. Returns 0
   if there is none. The value is then unchanged, and so is the text, except that an empty column is removed:
   "%f;" removes the ";". */
#define TakeValue(text, format, value) TakeValueAs(text, format, &(value), TypeOf_##value)
static inline int TakeValueAs(struct LStr*** text, const char* format, void* value, int type)
{
    const int before = TextLength(*text), marks = MarksInText(TextStart(*text), before);
    FormatStrip(before, TextStart(*text), gDataSpace->typeMap, type, value, value, LengthOf(format), format, text, 0);
    return TextLength(*text) < before && marks - MarksInText(TextStart(*text), TextLength(*text)) > MarksInFormat(format);
}

/* TakeValueAt(line, &place, "%f", level) reads a value at a place in the text and moves the place behind it.
   Use it for long texts, because TakeValue moves the whole rest of the text on each call. Declare "keep place
   I32" and start with 0. If the text has become shorter than the place, nothing is read. */
static inline int PlaceIn(struct LStr** text, int place) { return place >= 0 && place < TextLength(text) ? place : TextLength(text); }
#define TakeValueAt(text, place, format, value) TakeValueAtAs(text, place, format, &(value), TypeOf_##value)
static inline int TakeValueAtAs(struct LStr** text, int* place, const char* format, void* value, int type)
{
    struct { const char* start; int length, step; } rest = {0};  /* refers to the text, and is only used during this call */
    const int length = TextLength(text), before = PlaceIn(text, *place);
    FormatStrip(length - before, TextStart(text) + before, gDataSpace->typeMap, type, value, value, LengthOf(format), format, &rest, 1);
    *place = length - rest.length;
    return MarksInText(TextStart(text) + before, *place - before) > MarksInFormat(format);
}
/* Copies the next count bytes, or all that are left, to another text, and moves the place behind them:
   TakeBytesAt(line, &place, 12, &packet); If both texts are the same, only these bytes remain in it. */
static inline int TakeBytesAt(struct LStr** text, int* place, int count, struct LStr*** to)
{
    const int before = PlaceIn(text, *place), left = TextLength(text) - before, taken = count < 0 ? 0 : count < left ? count : left;
    int error = 0;
    if (text && *to == text) {
        memmove((*text)->str, (*text)->str + before, taken);
        (*text)->cnt = taken;
    } else {
        SetText(to, "");
        error = AddBytes(to, TextStart(text) + before, taken);
    }
    *place = before + (error ? 0 : taken);
    return error;
}
