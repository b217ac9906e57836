/*
 * Plays a number back and forth over a feed link: each write adds 1 to `ball`, and each read
 * replaces it. IsOpen picks the first step by Get_begins, then HasRead and HasWritten alternate
 * until the last round, an error, a timeout or a stop leads to Close.
 */
#include "rallies.h"
#include "Feeds.h"

#define BLOCK ((struct FeedBlock*)&feed)

static ResumePoint End(struct QElement* element) { return RunIsDone(); }

static ResumePoint Close(void)
{
    /* The results are set first, because closing uses the same block again. */
    Set_failed(BLOCK->result);
    Set_late(isLate);
    BLOCK->timedOut = 0;
    return Wait(RTFeedlinkRefClose(BLOCK->refnum, 5000, Prepare(BLOCK, End)), End);
}
static int IsOver(void) { return BLOCK->result || isLate || IsStopped(); }

static ResumePoint Write(void);

static ResumePoint HasRead(struct QElement* element)
{
    if (IsOver())
        return Close();
    Set_last(ball);
    if (Get_begins())
        Set_done(++round);
    /* The beginning side ends a round by reading, the other by writing. With 2 rounds, one side
       writes 1 and 3, and the other answers 2 and 4. */
    return Get_begins() && round == Get_rounds() ? Close() : Write();
}
static ResumePoint Read(void)
{
    return Wait(RTFeedlinkRefRead((void*)BLOCK->refnum, kRefnum, Get_limit(), 1, Prepare(BLOCK, HasRead)), HasRead);
}

static ResumePoint HasWritten(struct QElement* element)
{
    if (IsOver())
        return Close();
    if (!Get_begins())
        Set_done(++round);
    return !Get_begins() && round == Get_rounds() ? Close() : Read();
}
static ResumePoint Write(void)
{
    ball += 1;
    return Wait(RTFeedlinkRefWrite((void*)BLOCK->refnum, kRefnum, Get_limit(), Prepare(BLOCK, HasWritten)), HasWritten);
}

/* Sets how many values may wait for the program. */
static void LimitPackets(void)
{
    enum { kMostPackets = 3 };
    int most = 40, found = 0;
    const int error = FeedlinkSetProperty(BLOCK->refnum, kMostPackets, &most);
    BLOCK->result = error ? error : FeedlinkGetProperty(BLOCK->refnum, kMostPackets, &found);
    /* An earlier error is kept; a limit that doesn't read back as 40 becomes -1. */
    BLOCK->result = BLOCK->result || found == most ? BLOCK->result : -1;
}

static ResumePoint IsOpen(struct QElement* element)
{
    Set_opened(!BLOCK->result);
    if (!BLOCK->result)
        LimitPackets();
    /* LimitPackets may have set an error since the link opened, so IsOver comes first. */
    return IsOver() ? Close() : Get_begins() ? Write() : Read();
}

ResumePoint Main(struct QElement* element)
{
    ball = round = 0;
    Set_done(0);
    Set_opened(0);
    BLOCK->data = &ball;
    BLOCK->types = gDataSpace->typeMap;
    BLOCK->type = TypeOf_ball;
    BLOCK->timedOut = &isLate;
    return Wait(RTFeedlinkRefOpen(&BLOCK->refnum, Get_url(), kURL, kReadAndWrite, Get_limit(), Prepare(BLOCK, IsOpen)), IsOpen);
}
