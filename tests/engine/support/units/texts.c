#include "Checks.h"
#include "texts.h"

enum { kI8 = 1, kI16, kI32, kI64, kU8, kU16, kU32, kU64, kSGL, kDBL, kEXT, kTimeStamp = 84 };
enum { kBadArgument = 1 };
#define BYTES(text) sizeof(text) - 1, text
struct View { const char* start; int length, step; };

static int IsView(const struct View* view, const char* expected) { return view->length == GivenChars(expected).length && AreBytes(view->start, expected, view->length); }

static void Compare(void)
{
    const struct View ab = {"ab", 2, 1}, abc = {"abc", 3, 1}, b = {"b", 1, 1};
    CHECK(SubStrCmp(&ab, &abc) < 0 && SubStrCmp(&b, &abc) > 0 && !SubStrCmp(&ab, &ab) && SubStrCmp(0, &ab) == -1);
    CHECK(!PtrLenStrCmp("ab", 2, "abc", 2) && PtrLenStrCmp("ab", 2, "aB", 2) > 0 && !PtrLenStrCaseCmp("ab", 2, "aB", 2));
    SetText(&word, "Speed");
    SetText(&text, "sPEED");
    CHECK(!LHStrCaseCmp(word, text) && LHStrCmp(word, text) < 0 && LHStrCaseCmp(word, 0) == 5);
    CHECK(!LHStrCmp(word, "Speed") && LHStrCmp("Speeds", word) > 0 && !LHStrCaseCmp(word, "speed") && !LHStrCmp((void*)word, word) && !LHStrCmp("", 0));
    LStrToUpper(word);
    LStrToLower(text);
    CHECK(IsText(word, "SPEED") && IsText(text, "speed"));
    StrToLower((*word)->str, 2);
    StrToUpper((*text)->str, 2);
    CHECK(IsText(word, "spEED") && IsText(text, "SPeed") && ToUpper('q') == 'Q' && ToLower('Q') == 'q' && ToUpper('1') == '1');
    static const struct { unsigned char letter, type; } classes[] = {{'A', 4}, {'z', 5}, {'7', 3}, {' ', 2}, {'+', 6}, {127, 1}, {200, 0}};
    for (int i = 0; i < COUNT_OF(classes); i++)
        CHECK(LexClass(classes[i].letter) == classes[i].type);
}

static void Change(void)
{
    SetText(&word, "hello");
    CHECK(!ReplaceSubString(&word, "EY", 2, 1, 3, &rest) && IsText(word, "hEYo") && IsText(rest, "ell"));
    CHECK(!ReplaceSubString(&word, "!", 1, 4, 0, 0) && IsText(word, "hEYo!"));
    CHECK(!ReplaceSubString(&word, "!", 1, 9, 1, &rest) && IsText(word, "hEYo!") && !rest);
    int count = 0, past = 0;
    CHECK(!SearchReplaceString(&word, "ey", 2, "..", 2, 0, 1, 1, &count, &past) && IsText(word, "h..o!") && count == 1 && past == 3);
    CHECK(!IndexLineConcat(BYTES("x:"), 1, BYTES("a\r\nb\nc"), &text) && IsText(text, "x:b"));
    CHECK(!IndexLineConcat(BYTES("x:"), 5, BYTES("a\r\nb\nc"), &text) && IsText(text, "x:"));
    unsigned char isFirst = 7;
    struct View left;
    CHECK(!SelectStrip(BYTES("TRUE rest"), BYTES("TRUE"), BYTES("FALSE"), &isFirst, &rest, 0) && isFirst == 1 && IsText(rest, " rest"));
    CHECK(!SelectStrip(BYTES("FALSE"), BYTES("TRUE"), BYTES("FALSE"), &isFirst, &left, 1) && !isFirst && IsView(&left, ""));
    const int three = 3;
    SetText(&word, "x");
    CHECK(!InitArray(MAP, TypeOf_word, &word, &parts, 1, (int[]){three}));
    SetText(&(*parts)->items[1], "ab");
    SetText(&(*parts)->items[2], "a");
    const struct View strings = {(const char*)(*parts)->items, 3, 4};
    CHECK(!IndexStrip(BYTES("abc"), &strings, &number, &rest, 0) && number == 1 && IsText(rest, "c"));
    CHECK(!IndexStrip(BYTES("none"), &strings, &number, &left, 1) && number == -1 && IsView(&left, "none"));
    int place = 0, token = 0;
    CHECK(!TokenizeString((const unsigned char*)"one two", 7, 0, 0, &place, 0, &word, &token, 0) && IsText(word, "one") && place > 0);
}

static void WriteNumbers(void)
{
    static const struct { int width, type, value, base; const char* digits; } integers[] = {
        {4, kI32, -5, 10, "  -5"}, {4, kI8, -1, 16, "00FF"}, {0, kI32, -1, 16, "FFFFFFFF"}, {0, kI32, 9, 8, "11"}, {6, kI32, 5, 2, "000101"}};
    for (int i = 0; i < COUNT_OF(integers); i++) {
        number = integers[i].value;
        CHECK(!RTMakeIntStr(integers[i].width, integers[i].type, &number, &text, integers[i].base, 1) && IsText(text, integers[i].digits));
    }
    real = 3.14159;
    CHECK(!RTMakeFraStr(6, 2, 0, &text, kDBL, &real) && IsText(text, "  3.14"));
    real = 15000;
    CHECK(!RTMakeExpStr(0, 2, 0, &text, kDBL, &real) && IsText(text, "1.50E+4"));
    CHECK(!RTMakeEngStr(9, 2, 0, &text, kDBL, &real) && IsText(text, " 15.00E+3"));
    number = 255;
    CHECK(!RTMakeStrTDR(MAP, TypeOf_number, &number, 4, 66, 0, &text) && IsText(text, "00FF"));
    CHECK(RTMakeStrTDR(MAP, TypeOf_word, &word, 4, 66, 0, &text) == kBadArgument && IsText(text, "00FF"));
    CHECK(!FormatConcat(BYTES("is "), MAP, TypeOf_real, &real, BYTES("%.1f"), &text) && IsText(text, "is 15000.0"));
}

static void ReadNumbers(void)
{
    static const struct { const char* digits; int type, isHex, value, length; } integers[] = {
        {"  -42x", kI32, 0, -42, 5}, {"x", kI32, 0, 0, 0}, {"300", kI8, 0, 127, 3}, {"-300", kI8, 0, -128, 4}, {"FFFFFFFF", kI32, 1, -1, 8}, {"12G", kI32, 1, 18, 2}};
    for (int i = 0; i < COUNT_OF(integers); i++) {
        const char* at = integers[i].digits;
        const int length = GivenChars(at).length;
        CHECK((integers[i].isHex ? HexStrToNum(&at, length, integers[i].type) : DecStrToNum(&at, length, integers[i].type)) == integers[i].value);
        CHECK(at == integers[i].digits + integers[i].length);
    }
    const char* at = "178";
    CHECK(OctStrToNum(&at, 3, kI32) == 15 && *at == '8');
    at = "4294967295";
    CHECK(UDecStrToNum(&at, 10, kU32) == 4294967295u);
    at = "-9000000000";
    long long large = 0;
    CHECK(RTStrToNum64(&at, 11, kI64, 10, 0, &large) == -9000000000ll && large == -9000000000ll);
    const char* micro = at = "4.7u";
    RTSciStrToNum(&at, 4, 0, 1 << 16 | kDBL, &real);
    CHECK(real > 4.69e-6 && real < 4.71e-6 && at == micro + 4);
    at = micro;
    RTSciStrToNum(&at, 4, 0, kDBL, &real);
    CHECK(real == 4.7 && *at == 'u');
    SetText(&text, "at 12.5 km");
    int place = 3;
    CHECK(!RTStrToNumTDR(&place, text, 0, 0, MAP, TypeOf_real, &real) && real == 12.5 && place == 7);
}

static void TellTimes(void)
{
    real = 3029529600.0 + 86400 * 59 + 3661;  /* 2000-02-29, 1:01:01 */
    SetText(&format, "%Y-%m-%d %H:%M:%S");
    CHECK(!FormatDateTimeString(format, kDBL, &real, 1, &text) && IsText(text, "2000-02-29 01:01:01"));
    moment = (struct TimeStamp){3029529600ll, 1ull << 63};
    SetText(&format, "%d.%m.%y %H:%M:%S%2u");
    CHECK(!FormatDateTimeString(format, kTimeStamp, &moment, 1, &text) && IsText(text, "01.01.00 00:00:00.50"));
    CHECK(!FormatDateTimeString(0, kDBL, &real, 1, &text) && IsText(text, "01:01:01 02/29/2000"));
    CHECK(FormatDateTimeString(0, 0x30, &real, 1, &text) == kBadArgument);
    const unsigned seconds = 3029529600u + 86400 * 59 + 43200;
    CHECK(!DateLStr(&text, seconds, 0) && TextLength(text) == 8 && AreBytes(TextStart(text), "02/", 3));
    CHECK(!DateLStr(&text, seconds, 2) && TextLength(text) == 17 && AreBytes(TextStart(text) + 3, ", ", 2));
    CHECK(!TimeLStr(&text, seconds, 0) && TextLength(text) == 8 && !TimeLStr(&text, seconds, 1) && TextLength(text) == 11);
}

static void TellErrors(void)
{
    enum { kOfDrivers = 1920, kLStr = 48, kCStr = 52, kPStr = 53 };
    CHECK(!SetErrorIOClust(&failure, 1, 7, kCStr, "Open", gDataSpace, 0) && failure.status == 1 && failure.code == 7 && IsText(failure.source, "Open:  texts.kq"));
    CHECK(!SetErrorIOClust(&failure, 0, 0, 0, 0, 0, 0) && !failure.status && !failure.code && !TextLength(failure.source));
    CHECK(!SetErrorIOClustFromRsrc(&failure, 1, 8, kOfDrivers, gDataSpace, 0) && IsText(failure.source, "Instrument driver:  texts.kq"));
    CHECK(!SetErrorIOClustWithArg(&failure, 1, 8, kOfDrivers, 3, 0, 0) && IsText(failure.source, "Instrument driver (arg 3)"));
    SetText(&text, "of the pump");
    CHECK(!SetErrorIOClustWithArgAndSrc(&failure, 1, 8, kOfDrivers, 0, text, 0, 0, 0, 0, 0) && IsText(failure.source, "of the pump Instrument driver"));
    SetText(&text, "of the pump");
    CHECK(!SetErrorIOClustWithArgAndSrc(&failure, 1, 8, kOfDrivers, 0, text, 0, 1, 1, "\3No1", 0) && IsText(failure.source, "Instrument driver No1 of the pump"));
    int block[16] = {0};
    SetText((struct LStr***)&block[7], "more");
    block[15] = 2;
    CHECK(!SetErrorIOClustForPropNode(&failure, 1, 9, kOfDrivers, block, 0, 0) && IsText(failure.source, "Instrument driver (arg 2)<APPEND>\nmore") && !block[7]);
    SetText((struct LStr***)&block[7], "<ERR>x");
    CHECK(!SetErrorIOClustWithRsrcAndParamBlock(&failure, 1, 9, kOfDrivers, block, 0, 0) && IsText(failure.source, "Instrument driver\n<ERR>x") && !block[7]);
    SetText(&rest, "all");
    CHECK(!SetErrorIOClustWithRsrcAndErrString(&failure, 1, 9, kOfDrivers, &rest, 0, 0) && IsText(failure.source, "Instrument driver<APPEND>\nall") && !rest);
}

ResumePoint Main(struct QElement* element)
{
    Compare();
    Change();
    WriteNumbers();
    ReadNumbers();
    TellTimes();
    TellErrors();
    return ChecksAreDone();
}
