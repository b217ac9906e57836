/*
 * Calls the engine's routines for texts, arrays, data and paths with null or empty values and
 * checks that they give empty results or the expected error codes. Main runs the four groups in a
 * fixed order, and they share the unit's values: what one call leaves is often the input of the
 * next. A new call put in between can therefore change what later checks see.
 */
#include "Checks.h"
#include "blanks.h"

/* kOtherType follows kNoAttribute and so is 91. */
enum { kBadArgument = 1, kNoVariant = 42, kNoAttribute = 90, kOtherType, kNoPath = 1430, kFlatVersion = 0x10008000 };

/* A null handle counts as empty, and so does an array whose first size is 0. For a table only that
   first size is looked at. */
static int IsEmpty(const void* array) { return !array || !**(int* const*)array; }

static void UseNoText(void)
{
    /* These begin at 7, which no check below accepts, so a routine that leaves its output alone is
       found out. */
    int count = 7, place2 = 7;
    unsigned char isFirst = 7;
    LStrToUpper(0);
    LStrToLower(0);
    StrToUpper(0, 0);
    CHECK(!LHStrCmp(0, 0) && !LHStrCaseCmp(0, 0) && !PtrLenStrCmp(0, 0, "", 0) && !SubStrCmp(0, 0));
    CHECK(!CopyLStr(0, &text) && !TextLength(text) && !IndexLineConcat(0, 0, 0, 0, 0, &text) && !TextLength(text));
    CHECK(!SelectStrip(0, 0, 4, "TRUE", 5, "FALSE", &isFirst, &rest, 0) && !isFirst && !TextLength(rest));
    CHECK(!IndexStrip(0, 0, 0, &number, &rest, 0) && number == -1 && !TextLength(rest));
    /* The inner form of no text has one byte, and turning it back gives a text of length 0. */
    CHECK(!LStrToInnerLStrXStr(0, &text, 0) && TextLength(text) == 1 && !InnerLStrXStrToLStr(text, &text, 0) && !TextLength(text));
    /* A text of length 0 can still have a handle; the next call is to start without one. */
    FreeValue(TypeOf_text, &text, sizeof text);
    CHECK(!ReplaceSubString(&text, "a", 1, 0, 0, &rest) && IsText(text, "a") && !rest);
    FreeValue(TypeOf_text, &text, sizeof text);
    /* Nothing is found in no text: the count goes from 7 to 0 and the place to -1. */
    CHECK(!SearchReplaceString(&text, "a", 1, "b", 1, 0, 1, 0, &count, &place2) && !count && place2 == -1 && !TextLength(text));
    count = 0;
    /* Without a text the count comes back as -1, not 0. */
    CHECK(!TokenizeString(0, 0, 0, 0, &count, 0, &text, &number, 0) && count == -1 && !TextLength(text));
    CHECK(!MakePattern(0, 0, &rest) && !MatchPattern(rest, 0, 0, 0, 0, 0, 0, &count, 0));
    CHECK(!FormatConcat(0, 0, MAP, TypeOf_word, &word, 0, 0, &text) && !TextLength(text));
    CHECK(!DoStrPrintfNode(0, 0, &text, 0, 0, 0, MAP) && !TextLength(text));
    CHECK(!RTStrToNumTDR(0, 0, 0, 0, MAP, TypeOf_number, &number) && !number);
    const char* at = 0;
    /* The reading position is null and must stay so, as there is nothing to move along. */
    CHECK(!DecStrToNum(&at, 0, 3) && !at);
    RTSciStrToNum(&at, 0, 0, 10, &real);
    CHECK(!real && !LocaleAwareStringArraySort(0, 0, 4));
}

static void UseNoArray(void)
{
    int sizes[] = {0, 0};
    CHECK(!TransposeArray(0, 4) && !ReshapeArray(MAP, TypeOf_number, &numbers, &table, 1, 2, sizes) && IsEmpty(table));
    sizes[0] = sizes[1] = 2;
    /* Two by two elements from an empty array: all four must be filled with zeros. */
    CHECK(!ReshapeArray(MAP, TypeOf_number, &numbers, &table, 1, 2, sizes) && HAS(table, 2, 2, 0, 0, 0, 0));
    CHECK(DeleteFromArray(&numbers, -1, &numbers, 1 << 16 | 1, 4, 4, 0, 0, 1, 0, 0, MAP, TypeOf_numbers) == kBadArgument);
    CHECK(!ArrayToTable(0, MAP, TypeOf_others, 0, 0, &text, 0, 0) && !TextLength(text));
    CHECK(!CopyDataDSTM(MAP, TypeOf_words, &words, &more, 0) && IsEmpty(more));
    CHECK(!MergeSignalsRT(&few, &many, 0) && IsEmpty(many) && !SplitSignalsRT(&few, &many, 0) && IsEmpty(many));
    /* These have no result to check; it is enough that they return. */
    ReverseArray(0, 0, 4);
    RotateArray(1, 0, 0, 4);
    QSort2((void*)0, 0, 4, 4, LHStrCmp);
    VectorSwapReplaceElt(0, 4, 4, 0, &number, &refnum);
    /* UseNoText left number at 0, so the -1 comes from VectorSwapReplaceElt. */
    CHECK(number == -1 && !RTTransposeMatrix_Real(0) && !RTTransposeMatrix_Complex(0));
    FreeValue(TypeOf_table, &table, sizeof table);
}

static void UseNoData(void)
{
    /* number is still -1 from UseNoArray, so the 0 shows that the cast wrote it. */
    CHECK(!TypeCast(MAP, TypeOf_word, TypeOf_number, 0, &number, 0, gDataSpace->unit) && !number);
    /* An empty array becomes just the 4 bytes of its size, which the next line reads back with
       nothing left over. */
    CHECK(!FlattenInLStrDSTM(&text, MAP, TypeOf_words, &words, kFlatVersion, 0, 0, 1, 0) && TextLength(text) == 4);
    CHECK(!UnFlattenFromLStrDSTM(text, MAP, TypeOf_words, &more, 0, gDataSpace->unit, 1, 0, &rest, 0) && IsEmpty(more) && !TextLength(rest));
    CHECK(!UnFlattenFromLStrDSTM(0, MAP, TypeOf_word, &word, 0, gDataSpace->unit, 0, 0, &rest, 0) && !TextLength(word));
    /* No bytes will do for an empty text, as above, but not for a number, so here an error is
       expected. */
    CHECK(UnFlattenFromLStrDSTM(0, MAP, TypeOf_number, &number, 0, gDataSpace->unit, 1, 0, 0, 0));
    CHECK(!FlattenJQXMLDSTM(&text, MAP, TypeOf_value, &value) && TextLength(text));
    /* A null variant counts as empty, equals another null one, and its copy is null as well. */
    CHECK(JqVariantIsEmpty(value) && !JqVariantCompare(value, other) && !JqVariantCopy(value, &other) && !other);
    CHECK(JqVariantGetAttribute(&value, word, &number, MAP, TypeOf_number, 0) == kNoAttribute && JqVariantAttributeDestroy(&value, 0, 0) == kNoAttribute);
    /* An attribute without a name is refused, and no variant may be made on the way. */
    CHECK(JqVariantSetAttribute(&value, 0, &number, MAP, TypeOf_number, 0) == kBadArgument && !value);
    CHECK(!JqVariantGetAllAttributes(0, &words, 0) && IsEmpty(words));
    CHECK(!ConvertJqVariantToFlatGData(0, &text, &types) && !TextLength(text));
    CHECK(!ConvertFlatGDataToJqVariant(text, types, &value, gDataSpace->unit) && !value);
    /* The same null variant gives 42 when it is converted and 91 when it is swapped. */
    CHECK(ConvertJqVariantToGDataExec(0, &number, MAP, TypeOf_number) == kNoVariant && SwapJqVariantWithGData(0, &word, MAP, TypeOf_word) == kOtherType);
    /* Even an empty text makes a variant that is not null, so it is emptied again. */
    CHECK(!ConvertGDataToJqVariantExec(&word, MAP, TypeOf_word, &value) && value && !JqVariantSetToEmpty(&value));
    CHECK(!SetErrorIOClust(&failure, 1, 5, 48, 0, gDataSpace, 0) && failure.code == 5);
    CHECK(!SetErrorIOClustWithArgAndSrc(&failure, 1, 5, 1920, 0, 0, 0, 1, 1, 0, 0) && !SetErrorIOClustForPropNode(&failure, 1, 5, 1920, 0, 0, 0));
    CHECK(!SetErrorIOClustWithRsrcAndErrString(&failure, 1, 5, 99, 0, 0, 0) && !TextLength(failure.source));
}

static void UseNoPath(void)
{
    unsigned char isRelative = 7;
    int type = 7;
    /* No parts give an empty path, and that path gives no parts back; isRelative must go from 7 to
       0. */
    CHECK(!FPArrToPath(0, 0, result) && FIsEmptyPath(result) && !FPPathToArr(result, &isRelative, &words) && !isRelative && IsEmpty(words));
    /* place is null up to here, which is not a path at all, unlike the empty path in result. */
    CHECK(FPStripPath(result, place, &word) && !FIsAPath(place) && !word);
    CHECK(!FIsAPath(0) && !FIsEmptyPath(0) && !FPathCmpLexical(0, 0) && !FPPathType(result, &type) && !type);
    /* Now place is made from no text. Opening it and making a folder there must both give 1430,
       and refnum must stay 0. */
    CHECK(!FStringToPath(0, &place) && FPOpenFilePrim(place, 0, 0, &refnum, 0) == kNoPath && !refnum && FPCreateFolder(place) == kNoPath);
    /* The error code is handed back as it came, and no text is made for it. */
    CHECK(SetFileIOErrorText(&text, 0, 0, 7) == 7 && !text);
    CHECK(RTFPClose(0) == kBadArgument && FPFlush(0) == kBadArgument && FPDenyAccess(0, 0) == kBadArgument);
}

ResumePoint Main(struct QElement* element)
{
    UseNoText();
    UseNoArray();
    UseNoData();
    UseNoPath();
    return ChecksAreDone();
}
