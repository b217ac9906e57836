#include "unitfile/Files.h"
#include "frugal.h"

/* Nothing here reads an array or a text itself, because it may be missing. */
#define DO(call) (failed += (call) != 0)
#define MAP gDataSpace->typeMap
enum { kFlatVersion = 0x10008000, kWithSizes = 4 };

static void UseArrays(void)
{
    int three = 3, sizes[] = {2, 2}, five = 5, order[] = {3, 1, 2};
    const struct { void* first; int count, stride; } view = {order, 3, 4};
    SetText(&word, "a word");
    number = 7;
    DO(InitArray(MAP, TypeOf_word, &word, &words, 1, &three));
    DO(InitArray(MAP, TypeOf_number, &number, &numbers, 1, &three));
    DO(ReshapeArray(MAP, TypeOf_word, &words, &cells, 1, 2, sizes));
    DO(ReshapeArray(MAP, TypeOf_word, &words, &words, 1, 1, &five));
    DO(ReshapeSubArray(MAP, TypeOf_number, &view, &numbers, 1, 1, &three));
    DO(InsertIntoArray(&numbers, 1, 4, 4, 0, 0, 100));
    DO(CopyDataDSTM(MAP, TypeOf_words, &words, &more, 0));
    DO(DeleteFromArray(&more, TypeOf_words, &more, 1 << 16 | 1, 4, 4, 0, 0, 2, 0, 0, MAP, TypeOf_words));
    DO(ArrayToTable(cells, MAP, TypeOf_cells, 0, 0, &text, 0, 0));
    DO(TableToArray(TextLength(text), TextStart(text), 0, 0, MAP, TypeOf_cells, &cells, 0, 0, 0));
    DO(TransposeArray(cells, 4));
    DO(SetArraySzAndInflateNewEltDSTM(MAP, TypeOf_reading, 1, &readings, 0));
    reading.level = 1;
    SetText(&reading.unit, "litres");
    DO(InitArray(MAP, TypeOf_reading, &reading, &readings, 1, &three));
    DO(CopyDataDSTM(MAP, TypeOf_readings, &readings, &others, 0));
    DO(GetCallChain(gDataSpace, &words, 0, 0));
}

static void UseMatrices(void)
{
    const int one = 1, three = 3;
    real = 5;
    DO(RTSetSubmatrixScalar_Real(&matrix, &one, &three, &one, &three, &real));
    DO(RTGetSubmatrix_Real(matrix, 0, 0, &one, &three, &result));
    DO(RTBuildMatrixAppendMatrix_Real(&matrix, result, 1));
    DO(RTSetMatrixDiagonal_Real(&matrix, &three, 0, result));
    DO(RTTransposeMatrix_Real(&matrix));
    DO(RTGetMatrixDiagonal_Real(matrix, 0, 0, &result));
    wave.dt = 1;
    DO(InitArray(MAP, TypeOf_real, &real, &wave.y, 1, (int[]){3}));
    DO(InitArray(MAP, TypeOf_wave, &wave, &few, 1, (int[]){2}));
    DO(MergeSignalsRT(&few, &many, 0));
    DO(MergeSignalsRT(&few, &many, 1));
    DO(SplitSignalsRT(&many, &few, 1));
}

static void UseData(void)
{
    SetText(&word, "limit");
    DO(FlattenInLStrDSTM(&text, MAP, TypeOf_readings, &readings, kFlatVersion, 0, &types, 1, 0));
    DO(UnFlattenFromLStrDSTM(text, MAP, TypeOf_readings, &others, 0, gDataSpace->unit, 1, 0, &rest, 0));
    DO(ConvertFlatGDataToJqVariant(text, types, &value, gDataSpace->unit));
    DO(FlattenJQXMLDSTM(&text, MAP, TypeOf_readings, &readings));
    DO(UnFlattenJQXMLDSTM(text, MAP, TypeOf_readings, &others, 0, gDataSpace->unit));
    DO(ConvertGDataToJqVariantExec(&readings, MAP, TypeOf_readings, &value));
    DO(JqVariantSetAttribute(&value, word, &readings, MAP, TypeOf_readings, 0));
    DO(JqVariantSetAttribute(&value, word, &reading, MAP, TypeOf_reading, 0));
    DO(JqVariantCopy(value, &copy));
    DO(JqVariantGetAttribute(&copy, word, &reading, MAP, TypeOf_reading, 0));
    DO(JqVariantGetAllAttributes(copy, &words, &values));
    DO(ConvertJqVariantToGDataExec(copy, &others, MAP, TypeOf_readings));
    DO(ConvertJqVariantToFlatGData(copy, &text, &types));
    JqVariantCompare(value, copy);
    DO(TypeCast(MAP, TypeOf_numbers, TypeOf_text, numbers, &text, 0, gDataSpace->unit));
    DO(TypeCast(MAP, TypeOf_text, TypeOf_numbers, text, &numbers, 0, gDataSpace->unit));
}

static void UseTexts(void)
{
    int past = 0, token = 0;
    double moment = 3.1e9;
    SetText(&text, "one two");
    SetText(&word, "[a-z]+");
    SetText(&rest, "longer than that");
    DO(SearchReplaceString(&text, "o", 1, "0000", 4, 0, 1, 0, 0, 0));
    DO(ReplaceSubString(&text, "more", 4, 0, 1, &rest));
    DO(RegExpReplace(word, rest, &text, 0, 0, 0, 0, 1, 0, 0));
    DO(TokenizeString((const unsigned char*)"a b", 3, 0, 0, &past, 0, &rest, &token, 0));
    DO(MakePattern(6, "[a-z]+", &rest));
    DO(MatchPattern(rest, 3, "1ab", 0, 0, &text, 0, &past, 0));
    DO(RTMakeFraStr(100, 2, 0, &text, 10, &real));
    DO(FormatConcat(3, "is ", MAP, TypeOf_real, &real, 4, "%.2f", &text));
    DO(FormatDateTimeString(0, 10, &moment, 1, &text));
    DO(DateLStr(&text, 0, 1));
    SetText(&text, "of the pump");
    DO(SetErrorIOClust(&failure, 1, 7, 48, text, gDataSpace, 0));
    DO(SetErrorIOClustWithArgAndSrc(&failure, 1, 7, 1920, 1, text, gDataSpace, 1, 1, "\3No1", 0));
    DO(SetErrorIOClustWithRsrcAndErrString(&failure, 1, 7, 1920, &text, gDataSpace, 0));
}

static void UseFiles(void)
{
    SetPath(&yard, "/c/sparing");
    DO(FPDeleteWithContents(yard, 1) == 2);
    DO(FPCreateFolder(yard));
    SetText(&word, "one.txt");
    DO(FPBuildPath(yard, word, MAP, TypeOf_word, file));
    DO(FPWriteText((unsigned)file, 1, &word, MAP, TypeOf_word, 0, 0));
    SetText(&word, "two.txt");
    DO(FPBuildPath(yard, word, MAP, TypeOf_word, target));
    DO(FPCopy(file, target, place, 0, 0));
    DO(FPListFolder(yard, 0, 0, 0, &words, &more));
    DO(FPPathToArr(file, 0, &words));
    DO(FPArrToPath(words, 0, place));
    DO(FPStripPath(file, place, &word));
    DO(FPTypeAndCreator(file, 0, 0, &word, &text));
    DO(FPInfo(file, 0, 0, 0, place, 0));
    DO(FPOpenFilePrim(file, 0, 0, &refnum, 0));
    DO(refnum && FPReadText(refnum, 0, 0, 0, 0, &text, MAP, TypeOf_text, TypeOf_refnum, 0, gDataSpace));
    DO(RTFPOpen(target, 4, 0, 0, MAP, TypeOf_word, &log, 0, gDataSpace));
    for (int i = 0; i < 3; i++)
        DO(FPWriteDatalog(log, MAP, TypeOf_log, TypeOf_word, &word));
    DO(FPSetNumRecords(log, MAP, TypeOf_log, 1));
    SetFileIOErrorText(&text, log, 0, 7);
    /* the end of the run closes them */
}

static void UseReferences(void)
{
    unsigned char isNew;
    SetText(&word, "frugal");
    DO(RTFIFOCreate(gDataSpace, TypeOf_number, 2, 1, 0, &word, 1, 4, 0, 0, 1, &isNew, &fifo, 0));
    DO(InitArray(MAP, TypeOf_word, &word, &words, 1, (int[]){2}));
    DO(CpyCvtStrArrayToUDRefnumArrayDSTM(MAP, TypeOf_tags, &words, &tags));
    DO(CpyCvtUDRefnumArrayToStrArrayDSTM(MAP, TypeOf_tags, &tags, &more, 0));
    FreeValue(TypeOf_tags, &tags, sizeof tags);
    unsigned own = 0;
    DO(JQObjGetThisKQRef(gDataSpace->unit, &own));
    DO(KQRefPtrRelease(&own));
}

#define FORGET(kept) FreeValue(TypeOf_##kept, &kept, sizeof kept)
static void ForgetAll(void)
{
    FORGET(word), FORGET(text), FORGET(rest), FORGET(words), FORGET(more), FORGET(cells), FORGET(reading), FORGET(readings), FORGET(others);
    FORGET(numbers), FORGET(matrix), FORGET(result), FORGET(wave), FORGET(few), FORGET(many), FORGET(value), FORGET(copy), FORGET(values);
    FORGET(types), FORGET(failure), FORGET(tags);
}

/* What these steps leave is released at the end of the run. */
static void UseSharedThings(void)
{
    unsigned char isNew, hasLost;
    struct { unsigned call[8], address[20]; } door = {{0}};
    unsigned short port = 0;
    void* object = 0;
    SetText(&word, "frugal");
    DO(QueueObtain(gElement, &word, MAP, TypeOf_reading, 1, &isNew, &refnum, 0xFFFFFFFF, 0));
    for (int i = 0; refnum && i < 5; i++) {
        reading.level = i;
        SetText(&reading.unit, "metres");
        DO(QueueLossyEnqueue(gElement, refnum, &reading, &hasLost, 0));
    }
    DO(QueueStatus(gElement, refnum, &text, 0, 0, 0, 0, MAP, TypeOf_others, &others, 1, 0));
    DO(QueueFlush(gElement, refnum, MAP, TypeOf_readings, &readings, 0));
    DO(refnum && QueueRelease1(gElement, refnum, 1, &others, MAP, TypeOf_others, &text, 0));
    DO(NotifierObtain(gElement, &word, MAP, TypeOf_reading, 1, &isNew, &refnum, 0));
    DO(refnum && NotifierSend(gElement, refnum, &reading, MAP, TypeOf_reading, 0));
    DO(refnum && NotifierCancel(gElement, refnum, MAP, TypeOf_reading, &reading, 0));
    DO(NewDataValueReference(gDataSpace, &refnum, &readings, TypeOf_readings));
    DO(refnum && DeleteDataValueReference(gDataSpace, &refnum, &readings, TypeOf_readings));
    refnum = UserEventCreate(MAP, TypeOf_reading);
    DO(!refnum || UserEventPost(0, refnum, MAP, TypeOf_reading, &reading, 0));
    DO(UDPOpenCover(&door, 1000, 0, 0, &refnum, &port));
    DO(refnum && NCClose(refnum));
    DO(ConvertJQDataToInterface(MAP, TypeOf_numbers, &numbers, &object, 1));
    DO(object && CopyArrayInterfaceToHandle(0, object, &numbers));
    ReleaseInterfaceToData(&object);
    refnum = 0;
    DO(GMRegisterSesn(0, 77, &refnum, &refnum, MAP, TypeOf_tag, -1));  /* sessions with a name remain */
    DO(GMDisposeSesnPrivate(&refnum));
    DO(CopyConvertMeasureData(&wave, &many, 3, 9, 0));
    DO(CopyConvertDynamicData(&real, &many, -10, 9, 0));
    DO(CopyConvertMeasureData(&many, &wave, 9, 3, 0));
    DO(FPWriteBinary((unsigned)file, 1, &words, MAP, TypeOf_words, 0, kWithSizes, 0));
    DO(FPReadBinary((unsigned)file, 1, 0, 0, &more, MAP, TypeOf_number, TypeOf_more, TypeOf_refnum, 0, 0, gDataSpace));
}

ResumePoint Main(struct QElement* element)
{
    failed = 0;
    if (!RTFIFOSysInit())
        UseReferences();
    UseArrays();
    UseMatrices();
    UseData();
    UseTexts();
    UseFiles();
    UseSharedThings();
    ForgetAll();
    Set_failures(failed);
    return RunIsDone();
}
