/* Texts and files. The code includes this before its unit's own header. What the calls take are kept values: "keep line String",
   "keep lines String[]", "keep log Path", or an element, such as (*lines)->items[0]. What returns an int gives 0, or the code of an
   error: 2 no memory, 4 the end of the file, 6 the disk's, 7 no such file, 8 no right to it, 9 the disk is full. */
#pragma once
#include "unitfile/UnitCode.h"

enum { kOpenOrCreateFile = 3, kFromEndOfFile = 1, kAllOfFile = -1 };

static inline int LengthOf(const char* text)
{
    int length = 0;
    while (text[length])
        length++;
    return length;
}
static inline int TextLength(struct LStr** text) { return text ? (*text)->cnt : 0; }
static inline const char* TextStart(struct LStr** text) { return text ? (*text)->str : ""; }

/* SetPath(&log, "/c/log.txt"); */
static inline int SetPath(struct PathRef** path, const char* text) { return FTextToPath(text, LengthOf(text), path); }

/* ReadText(log, line) takes the whole file, ReadLines(log, lines) a text for each line. */
#define ReadText(path, text) ReadFileAs(path, 0, &(text), TypeOf_##text)
#define ReadLines(path, lines) ReadFileAs(path, 1, &(lines), TypeOf_##lines)
static inline int ReadFileAs(struct PathRef* path, int byLines, void* to, int type)
{
    const int all = kAllOfFile;
    const int error = FPReadText((unsigned)path, 1, &all, byLines, 1, to, gDataSpace->typeMap, type, type, 0, gDataSpace);
    return error == 4 ? 0 : error;
}

/* WriteText(log, line) makes a new file of it, AppendText(log, line) puts it behind what the file has. */
#define WriteText(path, text) FPWriteText((unsigned)(path), 1, &(text), gDataSpace->typeMap, TypeOf_##text, 0, 0)
#define AppendText(path, text) AppendTextAs(path, &(text), TypeOf_##text)
static inline int AppendTextAs(struct PathRef* path, struct LStr*** text, int type)
{
    const long long end = 0;
    unsigned file = 0;
    int error = FPOpenFilePrim(path, kOpenOrCreateFile, 0, &file, 0);
    if (error)
        return error;
    error = FPSeek(file, gDataSpace->typeMap, type, kFromEndOfFile, &end, 0, 0);
    if (!error)
        error = FPWriteText(file, 0, text, gDataSpace->typeMap, type, 0, 0);
    const int closed = RTFPClose(file);
    return error ? error : closed;
}

/* AddText(&line, " litres"); AddValue(&line, "%8.2f", level); puts a kept value behind it. */
static inline int AddText(struct LStr*** text, const char* more)
{
    const int before = TextLength(*text), length = LengthOf(more);
    const int error = FlatHandleResize(1, sizeof(struct LStr), text, before + length, 1);
    for (int i = 0; !error && i < length; i++)
        (**text)->str[before + i] = more[i];
    if (!error)
        (**text)->cnt = before + length;
    return error;
}
#define AddValue(text, format, value) AddValueAs(text, format, &(value), TypeOf_##value)
static inline int AddValueAs(struct LStr*** text, const char* format, const void* value, int type)
{
    return FormatConcat(TextLength(*text), TextStart(*text), gDataSpace->typeMap, type, value, LengthOf(format), format, text);
}

/* TakeValue(&line, "%f", level) takes a value off the beginning of the text. 0: there is none, and all stays. */
#define TakeValue(text, format, value) TakeValueAs(text, format, &(value), TypeOf_##value)
static inline int TakeValueAs(struct LStr*** text, const char* format, void* value, int type)
{
    const int before = TextLength(*text);
    FormatStrip(before, TextStart(*text), gDataSpace->typeMap, type, value, value, LengthOf(format), format, text, 0);
    return TextLength(*text) < before;
}
