#include "words.h"

struct Value { int type; void* datum; };
struct Text { int count; char text[36]; };
#define TEXT(text) {sizeof text - 1, text}
struct Cache { int **operators, **delimiters, **places, patterns; };

/* Functions that use this return the line of the first failed step, or 0. */
#define CHECK(condition) if (!(condition)) return __LINE__

static int Is(struct LStr** string, const char* text)
{
    const char* at = (const char*)*string + 4;
    int count = *(int*)*string;
    while (count && *text == *at)
        count--, text++, at++;
    return !count && !*text;
}

static int PrintAndRead(void)
{
    static const struct Text print = TEXT("%05d %.2f [%s]"), read = TEXT("%d %f %s"), tooLong = TEXT("%2147483647d %f %99s"), none = TEXT("%9$d ");
    const struct Text *format = &print;
    struct Value values[] = {{TypeOf_number, &number}, {TypeOf_real, &real}, {TypeOf_word, &word}};
    struct DSTM* const types = gDataSpace->typeMap;
    int fail = 7, past = 0;
    number = -42;
    real = 1.5;
    CHECK(!RTMakeIntStr(4, 3, &number, &word, 10, 1) && Is(word, " -42"));
    CHECK(!DoStrPrintfNode((void*)&format, 0, &before, 3, &fail, values, types) && !fail);
    CHECK(Is(before, "-0042 1.50 [ -42]"));
    format = &read;
    CHECK(!DoStrScanfNode((void*)&format, before, &after, 0, &past, 3, &fail, 0, values, types) && past == 12);
    CHECK(number == -42 && real == 1.5 && Is(word, "[") && Is(after, " -42]"));
    format = &tooLong;
    CHECK(DoStrPrintfNode((void*)&format, 0, &match, 3, &fail, values, types) == 2 && !match);
    format = &none;
    CHECK(DoStrPrintfNode((void*)&format, 0, &match, 3, &fail, values, types) == -84 && !match);
    return 0;
}

static int FindAndCut(void)
{
    int past = 0, offset = 0, index = 0, tokens = 0;
    struct Cache cache = {0, 0, 0, 0};
    CHECK(!MakePattern(6, "[0-9]+", &code));
    CHECK(!MatchPattern(code, 9, "abc 123 x", 0, &before, &match, &after, &past, 0) && past == 7);
    CHECK(Is(before, "abc ") && Is(match, "123") && Is(after, " x"));
    while (!TokenizeString("one two three", 13, 0, 0, &offset, 0, &word, &index, &cache) && index != -2 && ++tokens && offset >= 0)
        ;
    CHECK(tokens == 3 && Is(word, "three"));
    return 0;
}

static int Replace(void)
{
    static const struct Text names = TEXT("(\\w+) (\\w+)"), swapped = TEXT("$2, $1"), endless = TEXT("(a+)+$"), print = TEXT("aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaab");
    const struct Text *pattern = &names, *with = &swapped, *format = &print;
    struct DSTM* const types = gDataSpace->typeMap;
    int count = 0, past = 0;
    CHECK(!MatchPattern(code, 10, "first last", 0, &before, &match, &after, &past, 0) && past == -1);
    CHECK(!RegExpReplace((void*)&pattern, (void*)&with, &before, 0, 0, 0, 0, 1, &count, &past) && count == 1 && Is(before, "last, first"));
    CHECK(DoStrPrintfNode((void*)&format, 0, &after, 0, 0, 0, types) == 0);
    pattern = &endless;
    CHECK(RegExpReplace((void*)&pattern, (void*)&with, &after, 0, 0, 0, 0, 1, &count, &past) == -4701 && !count);
    return 0;
}

static int UseAFile(void)
{
    static const struct Text line = TEXT("%s=%d\\n"), both = TEXT("%[^=]=%d");
    const struct Text* format = &line;
    struct Value values[] = {{TypeOf_word, &word}, {TypeOf_number, &number}};
    struct DSTM* const types = gDataSpace->typeMap;
    int fail = 7;
    CHECK(!FTextToPath("/c/words.txt", 12, &place));
    number = 77;
    CHECK(!DoFilPrintfNode((void*)&format, (unsigned)place, 1, 0, 2, &fail, values, types));
    number = 0;
    format = &both;
    CHECK(!DoFilScanfNode((void*)&format, (unsigned)place, 1, 0, 2, &fail, 0, values, types) && !fail && number == 77 && Is(word, "three"));
    CHECK(DoFilScanfNode((void*)&format, 4711, 0, 0, 2, &fail, 0, values, types) == -1);
    return 0;
}

ResumePoint Main(struct QElement* element)
{
    const int line = PrintAndRead();
    const int second = line ? line : FindAndCut();
    const int third = second ? second : UseAFile();
    Set_failed(third ? third : Replace());
    return RunIsDone();
}
