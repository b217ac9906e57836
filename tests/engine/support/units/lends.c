/*
 * Opens a feed for reading and writing, reports its refnum, or 0 after an error, and then waits
 * without a time limit for the end signal.
 */
#include "lends.h"
#include "Feeds.h"

#define BLOCK ((struct FeedBlock*)&feed)

static ResumePoint End(struct QElement* element) { return RunIsDone(); }

static ResumePoint IsOpen(struct QElement* element)
{
    Set_lent(BLOCK->result ? 0 : BLOCK->refnum);
    return WaitFor(pause, -1, End);
}

ResumePoint Main(struct QElement* element)
{
    pause = NewWaiter(Get_end());
    BLOCK->timedOut = &isLate;
    return Wait(RTFeedlinkRefOpen(&BLOCK->refnum, Get_url(), kURL, kReadAndWrite, -1, Prepare(BLOCK, IsOpen)), IsOpen);
}
