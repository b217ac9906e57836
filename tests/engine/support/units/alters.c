/*
 * Checks conversions of values between types, flat bytes, XML, variants, defaults and timestamps
 * by comparing each result with a worked-out constant. The values live in variables shared by the
 * steps that Main runs one after another, and some steps use what an earlier one left behind. Most
 * calls return 0 on success, so a leading ! in a CHECK demands success, while a comparison with
 * one of the k constants demands that very error.
 */
#include "Checks.h"
#include "alters.h"

enum { kI8 = 1, kI16, kI32, kI64, kU8, kU16, kU32, kU64, kSGL, kDBL, kEXT, kCSG, kCDB, kCXT };
enum { kBadArgument = 1, kBadFlags = 42, kNotSupported = 53, kNoAttribute = 90, kOtherType = 91, kTextEnds = 116 };
enum { kBigEndian, kNative, kLittleEndian, kFlatVersion = 0x10008000 };

static void Cast(void)
{
    number = 0x41424344;
    /* The number is laid out high byte first, so 0x41 becomes the first character, A. */
    CHECK(!TypeCast(MAP, TypeOf_number, TypeOf_word, &number, &word, 0, gDataSpace->unit) && IsText(word, "ABCD"));
    number = 0;
    CHECK(!TypeCast(MAP, TypeOf_word, TypeOf_number, word, &number, 0, gDataSpace->unit) && number == 0x41424344);
    byte = 0x12;
    /* The single byte fills the first, most significant place and the other three become zero.
       Casting back takes that same high byte. */
    CHECK(!TypeCast(MAP, TypeOf_byte, TypeOf_number, &byte, &number, 0, gDataSpace->unit) && number == 0x12000000);
    CHECK(!TypeCast(MAP, TypeOf_number, TypeOf_byte, &number, &byte, 0, gDataSpace->unit) && byte == 0x12);
    SetText(&word, "ABCDEF");
    /* Six characters hold one whole 4-byte element, so EF is dropped. */
    CHECK(!TypeCast(MAP, TypeOf_word, TypeOf_numbers, word, &numbers, 0, gDataSpace->unit) && HAS(numbers, 1, 0x41424344));
    CHECK(!TypeCast(MAP, TypeOf_numbers, TypeOf_text, numbers, &text, 0, gDataSpace->unit) && IsText(text, "ABCD"));
    real = 1;
    /* The bits are carried over, not the value: 1.0 as an IEEE double has the exponent field 0x3FF
       and an empty fraction. */
    CHECK(!TypeCast(MAP, TypeOf_real, TypeOf_wide, &real, &wide, 0, gDataSpace->unit) && wide == 0x3FF0000000000000);
    CHECK(!TypeCast(MAP, TypeOf_number, TypeOf_word, 0, &word, 0, gDataSpace->unit) && !TextLength(word));
}

static void Convert(void)
{
    /* Halves go to the even neighbour (2.5 to 2, 3.5 to 4), values out of range stop at the
       nearest limit (70000 to 65535), and NaN gives the largest value of the target type. */
    static const struct { double from; int type; long long to; } cases[] = {
        {2.5, kI32, 2}, {3.5, kI32, 4}, {-0.5, kI32, 0}, {NAN_HERE, kI8, 127}, {NAN_HERE, kU8, 255}, {NAN_HERE, kI32, 0x7FFFFFFF},
        {NAN_HERE, kU32, 0xFFFFFFFF}, {-1.7, kU16, 0}, {70000, kU16, 65535}, {-1e30, kI64, (long long)1 << 63}, {-129, kI8, -128}};
    for (int i = 0; i < COUNT_OF(cases); i++) {
        /* The 0x55 filling makes a conversion that writes nothing, or too few bytes, miss the
           expected value. */
        union { signed char i8; unsigned char u8; unsigned short u16; int i32; unsigned u32; long long i64; } to = {.i64 = 0x5555555555555555};
        ConvertNum(kDBL, &cases[i].from, cases[i].type, &to);
        const int type = cases[i].type;
        const long long got = type == kI8 ? to.i8 : type == kU8 ? to.u8 : type == kU16 ? to.u16 : type == kI32 ? to.i32 : type == kU32 ? to.u32 : to.i64;
        CHECK(got == cases[i].to);
    }
    number = 70000;
    ConvertNum(kI32, &number, kU16, &count);
    /* Between integers the value wraps instead of stopping at the limit: 70000 - 65536 = 4464. */
    CHECK(count == 4464);
    wide = ~0ull;
    ConvertNum(kU64, &wide, kDBL, &real);
    /* 2^64 - 1 has no exact double, so it rounds up to 2^64. */
    CHECK(real == 18446744073709551616.0);
    union { double whole[2]; float half[2]; } complex = {{1.5, -2}};
    /* Source and target are the same memory. half[1] lies within the bytes of whole[0], so
       whole[0] has to be read before half[1] is written. */
    ConvertNum(kCDB, &complex, kCSG, &complex);
    CHECK(complex.half[0] == 1.5f && complex.half[1] == -2);
    CHECK(PPCAsmF64ToU32(4e9) == 4000000000u && !PPCAsmF64ToU32(-1) && PPCAsmF64ToU32(NAN_HERE) == 0xFFFFFFFF);
    flag = 1;
}

static void CopyTexts(void)
{
    SetText(&word, "abcdef");
    CHECK(!CopyLStr(word, &text) && IsText(text, "abcdef") && text != word);
    /* inside points into the buffer of text, which is also the target of the copy, so source and
       target overlap. Starting at index 2 with length 3 gives cde. A step other than 1, as in
       gaps, is refused. */
    const struct { const char* start; int length, step; } inside = {(*text)->str + 2, 3, 1}, gaps = {"xyz", 2, 2};
    CHECK(!CopySString(&inside, &text) && IsText(text, "cde") && CopySString(&gaps, &text) == kBadArgument);
    CHECK(!CopyLStr(0, &text) && !TextLength(text));
    FreeValue(TypeOf_text, &text, sizeof text);
    /* The 8 bytes are a 4-byte count and room for 4 characters, so the bound of 4 cuts abcdef to
       abcd, and a bound of 5 is refused below. */
    CHECK(!FlatHandleResize(1, 0, &text, 8, 1) && !CopyBndFixString(word, &text, 4) && IsText(text, "abcd"));
    const struct { const char* start; int length, step; } view = {"xy", 2, 1};
    CHECK(!CopySBndFixString(&view, &text, 4) && IsText(text, "xy") && CopyBndFixString(word, &text, 5) == kBadArgument);
    char plain[8];
    SetText(&text, "C");
    /* Mode 2 writes a C string with a closing zero, mode 3 a Pascal string whose first byte is the
       length, here 1. */
    CHECK(!LStrToXStr(text, plain, 2) && plain[0] == 'C' && !plain[1] && !LStrToXStr(text, plain, 3) && plain[0] == 1 && plain[1] == 'C');
    /* The length byte 4 decides how much is read, so only Pasc of Pascal arrives. */
    CHECK(!XStrToLStr("from C", &text, 2) && IsText(text, "from C") && !XStrToLStr("\4Pascal", &text, 3) && IsText(text, "Pasc"));
    /* The inner form counts its closing zero: 4 characters make a length of 5. */
    CHECK(!LStrToInnerLStrXStr(text, &rest, 0) && TextLength(rest) == 5 && !TextStart(rest)[4]);
    CHECK(!InnerLStrXStrToLStr(rest, &text, 0) && IsText(text, "Pasc") && InnerLStrXStrToLStr(rest, &text, 2) == kBadFlags);
    SetPath(&place, "/c/one/two");
    CHECK(!CopyPath(place, &copied) && copied != place && !FPathCmpLexical(copied, place));
    CHECK(!CopyPath(0, &copied) && FIsEmptyPath(copied));
    CHECK(ConvertSystemStringToUTF8(word, &text) == kNotSupported && ConvertUTF8StringToSystem(word, &text) == kNotSupported);
}

static void Flatten(void)
{
    const int three = 3;
    number = 7;
    int sizes[] = {3};
    CHECK(!InitArray(MAP, TypeOf_number, &number, &numbers, 1, sizes));
    /* 16 bytes are a 4-byte element count and three 4-byte numbers. */
    CHECK(!FlattenInLStrDSTM(&text, MAP, TypeOf_numbers, &numbers, kFlatVersion, 0, 0, 1, kBigEndian) && TextLength(text) == 16);
    /* The prefix is big-endian, so it equals an int in memory only where ints are stored high byte
       first. */
    CHECK(AreBytes(TextStart(text), &three, 4));
    /* Without the count 12 bytes remain, and in little-endian order the 7 comes first. */
    CHECK(!FlattenInLStrDSTM(&text, MAP, TypeOf_numbers, &numbers, kFlatVersion, 0, 0, 0, kLittleEndian) && TextLength(text) == 12 && TextStart(text)[0] == 7);
    AddText(&text, "xy");
    FreeValue(TypeOf_numbers, &numbers, sizeof numbers);
    /* With no count in the data, the number of elements follows from its length: 14 bytes give
       three numbers, and the 2 left over go to rest. */
    CHECK(!UnFlattenFromLStrDSTM(text, MAP, TypeOf_numbers, &numbers, 0, gDataSpace->unit, 0, kLittleEndian, &rest, 0));
    CHECK(HAS(numbers, 3, 7, 7, 7) && IsText(rest, "xy"));
    reading.level = 2.5;
    SetText(&reading.unit, "l");
    /* 13 bytes are 8 for the double, 4 for the text length and 1 for the letter. */
    CHECK(!FlattenInLStrDSTM(&text, MAP, TypeOf_reading, &reading, kFlatVersion, 0, &types, 1, kBigEndian) && TextLength(text) == 13 && types && (*types)->size[0] > 4);
    CHECK(!UnFlattenFromLStrDSTM(text, MAP, TypeOf_another, &another, 0, gDataSpace->unit, 1, kBigEndian, 0, 0) && another.level == 2.5 && IsText(another.unit, "l"));
    (*text)->cnt = 10;
    /* A count of 10 leaves only 2 of the 4 length bytes after the double. The call must fail and
       also leave the text empty rather than half read. */
    CHECK(UnFlattenFromLStrDSTM(text, MAP, TypeOf_another, &another, 0, gDataSpace->unit, 1, kBigEndian, 0, 0) && !TextLength(another.unit));
    (*text)->cnt = 13;
    CHECK(!ConvertFlatGDataToJqVariant(text, types, &value, gDataSpace->unit) && !ConvertJqVariantToGDataExec(value, &another, MAP, TypeOf_another));
    CHECK(another.level == 2.5 && IsText(another.unit, "l"));
    CHECK(!ConvertJqVariantToFlatGData(value, &rest, &types) && TextLength(rest) == 13 && AreBytes(TextStart(rest), TextStart(text), 13));
    int handles = 0;
    /* Only unit is a handle; level is a plain double and isn't counted. */
    CHECK(!CountDSHandlesDSTM(MAP, TypeOf_reading, &reading, &handles) && handles == 1);
    struct { int used; void* handle; } list = {0}, *inList = &list;
    struct LStr** const unit = reading.unit;
    /* Locking swaps the handle in unit for a direct pointer to its characters and notes the handle
       in list, which has room for just this one. */
    LockFlat(&reading, 0, MAP, TypeOf_reading, &inList);
    CHECK(list.used == 1 && (const char*)reading.unit == (*unit)->str && *(const char*)reading.unit == 'l');
    /* Unlocking goes through the list from its start again to put the handles back, so used has to
       return to 0 first. */
    list.used = 0;
    UnlockUnflat(&reading, 0, MAP, TypeOf_reading, &inList);
    CHECK(reading.unit == unit);
}

static void TellAsXML(void)
{
    SetText(&reading.unit, "a<b");
    CHECK(!FlattenJQXMLDSTM(&text, MAP, TypeOf_reading, &reading) && TextLength(text) > 50 && AreBytes(TextStart(text), "<Cluster>\n<Name>", 16));
    /* level is still 2.5 from Flatten, so this step has to run after it. The < in the text must
       survive the trip through markup. */
    CHECK(!UnFlattenJQXMLDSTM(text, MAP, TypeOf_another, &another, 0, gDataSpace->unit) && another.level == 2.5 && IsText(another.unit, "a<b"));
    SetText(&text, "<Cluster>\n<Name></Name>\n<NumElts>2</NumElts>\n<DBL>");
    /* The text breaks off inside the DBL element, which must be reported as an error. */
    CHECK(UnFlattenJQXMLDSTM(text, MAP, TypeOf_another, &another, 0, gDataSpace->unit));
}

static void UseVariants(void)
{
    unsigned char is = 7;
    number = 5;
    CHECK(!JqVariantSetToEmpty(&value) && JqVariantIsEmpty(value) && !value);
    CHECK(!ConvertGDataToJqVariantExec(&number, MAP, TypeOf_number, &value) && !JqVariantIsEmpty(value));
    /* A number may be read back as another numeric type, but reading it as text is refused with
       kOtherType. */
    CHECK(!ConvertJqVariantToGDataExec(value, &real, MAP, TypeOf_real) && real == 5);
    CHECK(ConvertJqVariantToGDataExec(value, &word, MAP, TypeOf_word) == kOtherType);
    CHECK(!JqVariantCopy(value, &other) && !JqVariantCompare(value, other) && JqVariantCompare(value, 0));
    number = 6;
    void* at = 0;
    int buffer = 0;
    /* number has changed to 6 since, so finding 5 proves that the variant holds its own copy. With
       a matching type the pointer leads into the variant; for a null variant the default 6 is put
       in buffer and the pointer leads there. */
    CHECK(!GetVariantPtrIfValid(value, &at, &number, &buffer, MAP, TypeOf_number) && at != &buffer && *(int*)at == 5);
    CHECK(!GetVariantPtrIfValid(0, &at, &number, &buffer, MAP, TypeOf_number) && at == &buffer && buffer == 6);

    SetText(&word, "limit");
    SetText(&text, "high");
    /* is tells whether the attribute existed before the call: 0 on the first set, 1 when it is
       replaced. It starts as 7 so that an untouched flag would show. */
    CHECK(!JqVariantSetAttribute(&value, word, &text, MAP, TypeOf_text, &is) && !is);
    SetText(&text, "low");
    CHECK(!JqVariantSetAttribute(&value, word, &text, MAP, TypeOf_text, &is) && is == 1);
    /* Emptied so that low can only come from the attribute. */
    SetText(&text, "");
    CHECK(!JqVariantGetAttribute(&value, word, &text, MAP, TypeOf_text, &is) && is == 1 && IsText(text, "low"));
    CHECK(JqVariantGetAttribute(&value, word, &number, MAP, TypeOf_number, &is) == kOtherType && !is);
    /* text now holds low, which serves here as the name of a second attribute whose value is the
       variant other. */
    CHECK(!JqVariantSetAttribute(&value, text, &other, 0, 0, 0));
    CHECK(!JqVariantGetAllAttributes(value, &names, &values) && (*names)->size[0] == 2 && IsText((*names)->items[0], "limit") && IsText((*names)->items[1], "low"));
    CHECK((*values)->size[0] == 2 && !JqVariantCompare((*values)->items[1], other));
    CHECK(!JqVariantAttributeDestroy(&value, word, &is) && is == 1 && JqVariantAttributeDestroy(&value, word, &is) == kNoAttribute && !is);
    /* A null name removes all attributes, after which both lists come back as null. */
    CHECK(!JqVariantAttributeDestroy(&value, 0, 0) && !JqVariantGetAllAttributes(value, &names, &values) && !names && !values);

    SetText(&word, "moves");
    struct LStr** const moved = word;
    /* The swap moves the handle into the variant instead of copying the text, so word no longer
       holds it. */
    CHECK(!SwapGDataWithJqVariant(&word, MAP, TypeOf_word, &other) && word != moved);
    CHECK(!SwapJqVariantWithGData(other, &word, MAP, TypeOf_word) && IsText(word, "moves"));
    /* On a type mismatch the target is emptied as well as the error returned. */
    CHECK(SwapJqVariantWithGData(value, &word, MAP, TypeOf_word) == kOtherType && !TextLength(word));
}

static void UseDefaults(void)
{
    SetText(&reading.unit, "kept");
    reading.level = 3;
    /* This call keeps data that is already there, whereas InflateDefDataDSTM on the next line
       overwrites it with defaults. */
    CHECK(!InflateDefDataForCINDSTM(MAP, TypeOf_reading, &reading) && IsText(reading.unit, "kept"));
    CHECK(!InflateDefDataDSTM(MAP, TypeOf_reading, &reading) && !TextLength(reading.unit) && !reading.level);
    SetText(&reading.unit, "gone");
    CHECK(!ResetToDefaultDataDSTM(MAP, TypeOf_reading, &reading) && !TextLength(reading.unit));
    CHECK(ResetToDefaultDataDSTM(MAP, TypeOf_reading, 0) == kBadArgument);
    void* type = 0;
    MakeTDRFromDSTM(MAP, TypeOf_reading, &type);
    CHECK(type);
    ClearTDR(&type);
    CHECK(!type);
}

static void UseTimes(void)
{
    double seconds = 1.5;
    moment = (struct TimeStamp){0, 0};
    ConvertTime(&moment, kDBL, &seconds, 1);
    /* fraction counts units of 2^-64 of a second, so a half is 1 << 63. */
    CHECK(moment.seconds == 1 && moment.fraction == 1ull << 63);
    CHECK(!CmpTime(84, &moment, kDBL, &seconds));
    /* The fraction of a half stays, and it counts upwards, so the time is now -1.5: later than -2
       but earlier than 1.5. */
    moment.seconds = -2;
    ConvertTime(&moment, kI32, &number, 0);
    CHECK(number == -2 && CmpTime(84, &moment, kI32, &number) == 1 && CmpTime(kDBL, &seconds, 84, &moment) == 1);
    moment.seconds = 300;
    ConvertTime(&moment, kI8, &byte, 0);
    CHECK(byte == 127);
    struct TimeStamp later;
    AddAbsTime(&moment, kDBL, &seconds, &later);
    /* 300.5 + 1.5: the two halves carry into the seconds and leave no fraction. */
    CHECK(later.seconds == 302 && !later.fraction);
    SubAbsTime(&later, 84, &moment, &seconds);
    CHECK(seconds == 1.5);
    number = 2;
    SubAbsTime(&later, kI32, &number, &moment);
    CHECK(moment.seconds == 300 && !moment.fraction);
    GetCurrentATime128(&moment);
    const unsigned now = TimeInSecs();
    CHECK(moment.seconds > 3700000000ll && (unsigned)moment.seconds <= now + 1 && now - (unsigned)moment.seconds < 100);
    struct { double fraction; int second, minute, hour, day, month, year, weekday, dayOfYear, isSummer; } date;
    /* Seconds count from the start of 1904, and 3029529600 of them are the 35064 days up to 1
       January 2000. Another 59 days lead to 29 February, 3661 seconds to 01:01:01, and 1 << 62 is
       a quarter second. Days of the year count from 1, hence 60. */
    moment = (struct TimeStamp){3029529600ll + 86400 * 59 + 3661, 1ull << 62};
    CHECK(!ATime128ToJQDateRec(&moment, 1, &date) && date.fraction == 0.25 && date.second == 1 && date.minute == 1 && date.hour == 1);
    CHECK(date.day == 29 && date.month == 2 && date.year == 2000 && date.weekday == 3 && date.dayOfYear == 60);
    CHECK(!JQDateRecToATime128(&date, 1, &later) && later.seconds == moment.seconds && later.fraction == moment.fraction);
}

ResumePoint Main(struct QElement* element)
{
    Cast();
    Convert();
    CopyTexts();
    Flatten();
    TellAsXML();
    UseVariants();
    UseDefaults();
    UseTimes();
    return ChecksAreDone();
}
