/*
 * Sends cargo through two linked stream ends for five rounds and checks that it arrives complete
 * and in order. Main opens the reading end harbour and the writing end away, then links them. Load
 * writes three elements, and Unload, after a wait, takes them in two reads and goes back to Load.
 * The ends and the round number are kept between these steps.
 */
#include "Checks.h"
#include "ferries.h"
#include "Streams.h"

enum { kCargo = 3, kWithPeer = 0, kAll = -1, kRounds = 5 };

static ResumePoint Load(struct QElement* element);

static ResumePoint End(struct QElement* element)
{
    CHECK(IsStopped() || !GMCloseSesn((void*)itsRef));
    Set_problems(found);
    /* Cleared for the next run, once it has been reported. */
    found = 0;
    return CloseEnd(0);
}

/* Reads count elements into landed, or those still there for kAll. */
static int Take(int count, unsigned char* isEmpty)
{
    const unsigned stream = harbour;
    unsigned char mustWait = 0;
    unsigned wait = 0;
    int isError = 0;
    return StreamMultiElementReadWithTimeoutCallback(1, &count, &stream, gDataSpace, TypeOf_landed, 0, 0, &landed, 0, isEmpty, &mustWait, &wait, &isError);
}

/* Whether the other end still has elements to read. */
static int IsUnderWay(void)
{
    const unsigned stream = away;
    unsigned char isPending = 7;
    int isError = 0;
    CHECK(!FlushAndWaitUntilEmptyStreamCallback(&stream, &isPending, kWithPeer, &isError));
    return isPending;
}

static ResumePoint Unload(struct QElement* element)
{
    /* Starts at 7, so a call that leaves the flag alone fails the check. */
    unsigned char isEmpty = 7;
    if (IsStopped())
        return End;
    /* In round 2 the levels are 2, 3 and 4: the first read takes 2 and leaves the stream under
       way, the second takes 3 and 4 and empties it. */
    CHECK(!Take(1, &isEmpty) && !isEmpty && landed && (*landed)->size[0] == 1 && (*landed)->items[0].level == rounds);
    CHECK(IsUnderWay());
    CHECK(!Take(kAll, &isEmpty) && !isEmpty && (*landed)->size[0] == kCargo - 1 && (*landed)->items[1].level == rounds + 2);
    CHECK(IsName((*landed)->items[1].unit, rounds + 2) && !IsUnderWay());
    return ++rounds < kRounds ? Load : End;
}

static ResumePoint Load(struct QElement* element)
{
    const unsigned stream = away;
    unsigned char isFull = 7, mustWait = 0;
    unsigned wait = 0;
    int isError = 0;
    CHECK(!InitArray(MAP, TypeOf_reading, &reading, &cargo, 1, (int[]){kCargo}));
    for (int i = 0; i < kCargo; i++) {
        /* The element is copied into the cargo before the next Fill changes reading. */
        CHECK(!Fill(rounds + i));
        CopyDataDSTM(MAP, TypeOf_reading, &reading, &(*cargo)->items[i], 0);
    }
    CHECK(!StreamMultiElementWriteWithTimeoutCallback(1, &stream, gDataSpace, TypeOf_cargo, 0, &cargo, &isFull, &mustWait, &wait, &isError) && !isFull);
    CHECK(!SetFlushStreamCallback(&stream, &wait, kWithPeer, &isError));
    return WaitFor(pause, 1, Unload);
}

ResumePoint Main(struct QElement* element)
{
    int isError = 0;
    rounds = 0;
    pause = NewWaiter(0);
    if (!CHECK(!OpenEnd("fq.dex:/harbour", kReads)))
        return ChecksAreDone();
    /* Copied before the second OpenEnd, which puts its own result in end. */
    harbour = end;
    itsRef = reference;
    CHECK(!OpenEnd("fq.dex:/away", kWrites));
    away = end;
    const unsigned stream = away;
    CHECK(!LinkTimedOutCallback(&stream, &isError));
    CHECK(!PutText(&place, "/harbour") && !LinkStreamCallback(&stream, gDataSpace, &place, &isError));
    return Load;
}
