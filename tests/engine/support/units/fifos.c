/*
 * Exercises the real-time FIFOs with numbers, arrays and waveforms: creation, writing, reading,
 * timeouts and deletion. Main initialises the system and then runs one pass per kind. The passes
 * share first as their refnum, so each deletes that FIFO before the next pass creates its own.
 * isTimedOut starts at 7, which the checks don't accept, to show that the calls set it.
 */
#include "Checks.h"
#include "fifos.h"

enum { kNumbers = 1, kArrays, kWaves };  /* the kinds of FIFOs, as compiled code numbers them */
enum { kBadArgument = 1, kOtherShape = -2201, kNoSuchFifo = -2202, kNoName = -2203, kOtherKind = -2204, kBadRef = -2206, kOtherOptions = -2211 };

/* Opens a FIFO of numbers, with two slots. */
static int OpenNumbers(struct LStr*** name, int mayCreate, unsigned char* isNew, unsigned* refnum)
{
    return RTFIFOCreate(gDataSpace, TypeOf_number, 2, 1, 0, name, kNumbers, 4, 0, 0, mayCreate, isNew, refnum, 0);
}

static void PassNumbers(void)
{
    unsigned char isNew = 7, isTimedOut = 7;
    const unsigned short options[] = {1, 0};
    SetText(&word, "speed");
    /* The name is not in use yet and mayCreate is 0, so this must fail and clear both first and
       isNew. */
    CHECK(OpenNumbers(&word, 0, &isNew, &first) == kNoSuchFifo && !first && !isNew);
    CHECK(OpenNumbers(0, 0, &isNew, &first) == kNoName);
    /* Opening the name twice gives two refnums for one FIFO, and isNew is set for the creating
       call alone. */
    CHECK(!OpenNumbers(&word, 1, &isNew, &first) && isNew == 1 && !OpenNumbers(&word, 0, &isNew, &second) && !isNew && first != second);
    unsigned none = 7;
    /* Opening the name with another element type, kind or set of options has to fail, even where
       creation is permitted, and must not disturb the FIFO used below. */
    CHECK(RTFIFOCreate(gDataSpace, TypeOf_real, 2, 1, 0, &word, kNumbers, 8, 0, 0, 1, &isNew, &none, 0) == kOtherShape && !none);
    CHECK(RTFIFOCreate(gDataSpace, TypeOf_number, 2, 1, 0, &word, kArrays, 4, 0, 0, 0, &isNew, &none, 0) == kOtherKind);
    CHECK(RTFIFOCreate(gDataSpace, TypeOf_number, 2, 1, 0, &word, kNumbers, 4, 0, 0, 1, &isNew, &none, options) == kOtherOptions);
    /* A FIFO with zero slots is refused. */
    CHECK(RTFIFOCreate(gDataSpace, TypeOf_number, 0, 1, 0, 0, kNumbers, 4, 0, 0, 1, &isNew, &none, 0) == kBadArgument);
    for (int i = 1; i <= 3; i++) {
        number = i;
        moment.seconds = i;
        /* The two slots take 1 and 2; the third write finds no room and times out, so 3 is lost. */
        CHECK(!RTFIFOWrite(&first, &number, &moment, &isTimedOut, 0, 0, 0) && isTimedOut == (i == 3));
    }
    for (int i = 1; i <= 3; i++) {
        number = 0;
        /* The reads give 1, 2 and then a timeout. 3 % 3 is the 0 put in number beforehand, and
           received still has the 2 of the read before. */
        CHECK(!RTFIFORead(&second, &number, &received, &isTimedOut, 0, 0, 0) && isTimedOut == (i == 3) && number == i % 3 && received.seconds == (i == 3 ? 2 : i));
    }
    /* Deleting through first ends that refnum alone; second still accepts a write. */
    CHECK(!RTFIFODelete(&first, 0, 1) && RTFIFODelete(&first, 0, 1) == kBadRef && RTFIFOWrite(&first, &number, 0, 0, 0, 0, 0) == kBadRef);
    CHECK(!RTFIFOWrite(&second, &number, 0, 0, 0, 0, 0));
    CHECK(!RTFIFOReset(0) && !RTFIFOUnreserve(0));
    /* the end of the run deletes the other one */
}

static void PassArrays(void)
{
    unsigned char isNew, isTimedOut = 7;
    CHECK(!RTFIFOCreate(gDataSpace, TypeOf_number, 2, 3, 0, 0, kArrays, 4, 0, 4, 1, &isNew, &first, 0) && isNew);
    number = 7;
    CHECK(!InitArray(MAP, TypeOf_number, &number, &sent, 1, (int[]){2}));
    /* A null array is a valid element: it takes a slot and comes back as an empty array without a
       timeout. The third read finds no element, and that one times out. */
    CHECK(!RTFIFOWriteArray(&first, sent, 0, &isTimedOut, 0, 0, 0) && !isTimedOut && !RTFIFOWriteArray(&first, 0, 0, &isTimedOut, 0, 0, 0));
    CHECK(!RTFIFOReadArray(&first, &got, 0, &isTimedOut, 0, 0, 0) && !isTimedOut && HAS(got, 2, 7, 7));
    CHECK(!RTFIFOReadArray(&first, &got, 0, &isTimedOut, 0, 0, 0) && !isTimedOut && HAS(got, 0));
    CHECK(!RTFIFOReadArray(&first, &got, 0, &isTimedOut, 0, 0, 0) && isTimedOut == 1);
    CHECK(!RTFIFODelete(&first, 1, 1));
}

/* Each slot has a waveform of two numbers, after its start and its step. */
static void PassWaves(void)
{
    enum { kStartAndStep = 24 };
    unsigned char isNew, isTimedOut = 7;
    CHECK(!RTFIFOCreate(gDataSpace, TypeOf_wave, 2, 1, 2, 0, kWaves, kStartAndStep, 8, 0, 1, &isNew, &first, 0) && isNew);
    /* y needs room for two numbers before its items are set. */
    CHECK(!FlatVectorResize(8, 8, &wave.y, SIZED(2)));
    (*wave.y)->items[0] = 1.5;
    (*wave.y)->items[1] = -2;
    wave.dt = 0.5;
    wave.t0.seconds = 99;
    CHECK(!RTFIFOWriteWaveform(&first, &wave, 0, &isTimedOut, 0, 0, 0) && !isTimedOut);
    CHECK(!RTFIFOReadWaveform(&first, &copied, 0, &isTimedOut, 0, 0, 0) && !isTimedOut);
    /* The samples, the step and the start have to come through the slot unchanged. */
    CHECK(HAS_REALS(copied.y, (2), 1.5, -2) && copied.dt == 0.5 && copied.t0.seconds == 99);
    CHECK(!RTFIFODelete(&first, 0, 1));
}

ResumePoint Main(struct QElement* element)
{
    CHECK(!RTFIFOSysInit());
    PassNumbers();
    PassArrays();
    PassWaves();
    return ChecksAreDone();
}
