/*
 * Checks how waveforms are joined, split and converted, how digital tables are compared, and how
 * terminals are read and written by number. Main runs the four parts within one step, and they
 * share the unit's data. JoinSignals has to come before ConvertSignals, because it leaves wave
 * with the samples 1 and 2 at a step of 0.5, which the conversions expect to find.
 */
#include "Checks.h"
#include "signals.h"

enum { kBadArgument = 1, kOtherInterval = -1802, kDigitalTable = 84, kBoolean = 33, kWave = 3, kDynamic = 9, kOfDBL = -10 };

static void SetWave(struct Waveform* to, double step, double first, double second)
{
    CHECK(!FlatVectorResize(8, 8, &to->y, SIZED(2)));
    (*to->y)->items[0] = first;
    (*to->y)->items[1] = second;
    to->dt = step;
    to->t0 = (struct TimeStamp){100, 0};
}

static void JoinSignals(void)
{
    SetWave(&wave, 0.5, 1, 2);
    /* Both arrays start with copies of wave, two in few and three in many. The last sample of few
       is then set to 9, so that its second element can be told from the others. */
    CHECK(!InitArray(MAP, TypeOf_wave, &wave, &few, 1, (int[]){2}) && !InitArray(MAP, TypeOf_wave, &wave, &many, 1, (int[]){3}));
    (*(*few)->items[1].y)->items[1] = 9;
    /* The 3 elements of many and the 2 of few make 5, with those of few at the end. The samples of
       the last one need an array of their own, or a change to many would also reach few. */
    CHECK(!MergeSignalsRT(&few, &many, 0) && (*many)->size[0] == 5 && HAS_REALS((*many)->items[4].y, (2), 1, 9) && (*many)->items[4].y != (*few)->items[1].y);
    /* With 1 as the last argument the five former elements don't stay: only the two of few are
       left. */
    CHECK(!MergeSignalsRT(&few, &many, 1) && (*many)->size[0] == 2 && HAS_REALS((*many)->items[1].y, (2), 1, 9));
    /* Splitting the two waves at 1 leaves one for few, the wave with 1 and 9. */
    CHECK(!SplitSignalsRT(&many, &few, 1) && (*few)->size[0] == 1 && HAS_REALS((*few)->items[0].y, (2), 1, 9) && (*few)->items[0].dt == 0.5);
    /* Index 5 lies behind the last of the two waves. This is no error, but gives nothing. */
    CHECK(!SplitSignalsRT(&many, &few, 5) && (!few || !(*few)->size[0]));
    enum { kSecondIsArray = 2, kChecks = 4 };
    CHECK(!PrimitiveDDTFixup(&wave, &many, 0, kSecondIsArray | kChecks));
    (*many)->items[1].dt = 0.6;
    /* One element with a step of 0.6 beside the 0.5 of wave is enough for the error. */
    CHECK(PrimitiveDDTFixup(&wave, &many, 0, kSecondIsArray | kChecks) == kOtherInterval);
}

static void ConvertSignals(void)
{
    CHECK(!CopyConvertMeasureData(&wave, &twin, kWave, kWave, 0) && HAS_REALS(twin.y, (2), 1, 2) && twin.dt == 0.5 && twin.t0.seconds == 100);
    FreeValue(TypeOf_many, &many, sizeof many);
    CHECK(!CopyConvertMeasureData(&wave, &many, kWave, kDynamic, 0) && many && (*many)->size[0] == 1 && HAS_REALS((*many)->items[0].y, (2), 1, 2));
    /* A source that is null, of type 0, has to clear the samples that twin got above. */
    CHECK(!CopyConvertMeasureData(0, &twin, 0, kWave, 0) && (!twin.y || !(*twin.y)->size[0]));
    CHECK(!CopyConvertMeasureData(&many, &twin, kDynamic, kWave, 0) && HAS_REALS(twin.y, (2), 1, 2));
    real = 7;
    /* A single number becomes one wave with one sample. real is set to 0 afterwards, so that the 7
       can only come back out of many. */
    CHECK(!CopyConvertDynamicData(&real, &many, kOfDBL, kDynamic, 0) && (*many)->size[0] == 1 && HAS_REALS((*many)->items[0].y, (1), 7));
    real = 0;
    CHECK(!CopyConvertDynamicData(&many, &real, kDynamic, kOfDBL, 0) && real == 7);
    CHECK(GetComVTable(1) && GetComVTable(2) && GetComVTable(3) && !GetComVTable(4));
}

static void SetSamples(struct DigitalTable* to, const char* states, int count)
{
    /* The table has count rows of one column, a byte each. The count has to be given, since the
       samples themselves may be 0. */
    CHECK(!FlatArrayResize(1, 8, 2, &to->data, SIZED(count, 1)));
    memcpy((*to->data)->items, states, count);
}
static void CompareTables(void)
{
    const unsigned char no = 0, yes = 1;
    FreeValue(TypeOf_packed, &packed, sizeof packed);
    SetSamples(&table, "\0\0\0\0\0\1", 6);
    CHECK(!CmpDigitalTableData(kDigitalTable, &table, kDigitalTable, &table) && CmpDigitalTableData(kDigitalTable, &table, kBoolean, &no));
    SetSamples(&packed, "\0\1", 2);
    /* Without transitions the two samples of packed are just two samples, and differ from the six
       of table. */
    CHECK(CmpDigitalTableData(kDigitalTable, &table, kDigitalTable, &packed));
    /* The transitions 0 and 5 say where each sample begins: 0 holds for the places 0 to 4 and 1
       for place 5, which equals the six samples of table. */
    CHECK(!FlatVectorResize(4, 4, &packed.transitions, SIZED(2)));
    (*packed.transitions)->items[1] = 5;
    CHECK(!CmpDigitalTableData(kDigitalTable, &table, kDigitalTable, &packed));
    SetSamples(&table, "\4\1", 2);
    CHECK(!CmpDigitalTableData(kDigitalTable, &table, kBoolean, &yes) && CmpDigitalTableData(kBoolean, &no, kDigitalTable, &table));
}

/* Terminals by their order on the panel. */
static void UseTerminals(void)
{
    enum { kLevel = 1, kList, kWanted, kAnySize = 0 };
    CHECK(!ReadFlatTransferData(gDataSpace, kWanted, &real, 0, 0) && real == 2.5);
    real = 6.5;
    CHECK(!WriteFlatTransferData(gDataSpace, kLevel, &real, 0, 0) && !ReadFlatTransferData(gDataSpace, kLevel, &real, 0, 0) && real == 6.5);
    real = 3;
    CHECK(!InitArray(MAP, TypeOf_real, &real, &numbers, -1, (int[]){0}));
    CHECK(!FlatVectorResize(4, 4, &numbers, SIZED(2)));
    (*numbers)->items[0] = 11;
    (*numbers)->items[1] = 12;
    CHECK(!WriteFlatHandleTransferData(gDataSpace, kList, &numbers, 0, 0, kAnySize));
    /* got receives an array of its own, so the two handles have to differ. */
    CHECK(!ReadFlatHandleTransferData(gDataSpace, kList, &got, 0, 0, kAnySize) && HAS(got, 2, 11, 12) && got != numbers);
}

ResumePoint Main(struct QElement* element)
{
    JoinSignals();
    ConvertSignals();
    CompareTables();
    UseTerminals();
    return ChecksAreDone();
}
