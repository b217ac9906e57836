/*
 * Sleeps without a time limit on a feed, a queue or a plain waiter, as an input chooses, and
 * counts across runs how often it has woken.
 */
#include "unitfile/Queues.h"
#include "dozes.h"
#include "Feeds.h"

#define BLOCK ((struct FeedBlock*)&feed)
enum { kForTime, kForFeed, kForQueue };

static ResumePoint End(struct QElement* element)
{
    Set_woken(++times);
    /* Only this case has made a wait of its own. */
    if (Get_what() == kForQueue)
        DisposeQueueWait((struct QueueWait*)taker);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    if (Get_what() == kForFeed) {
        BLOCK->data = &level;
        BLOCK->types = gDataSpace->typeMap;
        BLOCK->type = TypeOf_level;
        return Wait(RTFeedlinkRefRead((void*)Get_lent(), kRefnum, -1, 1, Prepare(BLOCK, End)), End);
    }
    if (Get_what() == kForQueue) {
        queue = NewQueue(TypeOf_level, -1);
        /* Kept in the data space, as End has to dispose of it after the wait. */
        taker = (unsigned)NewQueueWait(QueueWasEmpty);
        return Dequeue(queue, &level, -1, (struct QueueWait*)taker, End);
    }
    pause = NewWaiter(0);
    return WaitFor(pause, -1, End);
}
