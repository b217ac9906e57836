#include "gauge.h"
#include "Feeds.h"

#define BLOCK ((struct FeedBlock*)&feed)

static ResumePoint End(struct QElement* element) { return RunIsDone(); }

static ResumePoint Close(void)
{
    if (Get_lent())
        return RunIsDone();
    BLOCK->timedOut = 0;
    const int answer = RTFeedlinkRefClose(BLOCK->refnum, 1000, Prepare(BLOCK, End));
    return Wait(answer, End);
}

static ResumePoint Read(struct QElement* element);

static ResumePoint HasRead(struct QElement* element)
{
    Set_failed(BLOCK->result);
    Set_late(isLate);
    Set_quality(noted);
    if (!BLOCK->result && !isLate) {
        Set_sum(total += level);
        Set_reads(++done);
    }
    return !IsStopped() && !BLOCK->result && !isLate && done < Get_wanted() ? Read(element) : Close();
}

static ResumePoint Read(struct QElement* element)
{
    BLOCK->data = &level;
    BLOCK->types = gDataSpace->typeMap;
    BLOCK->type = TypeOf_level;
    BLOCK->timedOut = &isLate;
    BLOCK->quality = &noted;
    return Wait(RTFeedlinkRefRead((void*)BLOCK->refnum, kRefnum, Get_limit(), 1, Prepare(BLOCK, HasRead)), HasRead);
}

static ResumePoint IsOpen(struct QElement* element)
{
    Set_failed(BLOCK->result);
    Set_opened(!BLOCK->result);
    return BLOCK->result || IsStopped() ? Close() : Read(element);
}

ResumePoint Main(struct QElement* element)
{
    total = done = 0;
    Set_opened(0);
    Set_reads(0);
    BLOCK->refnum = Get_lent();
    if (BLOCK->refnum)
        return Read(element);
    BLOCK->timedOut = &isLate;
    return Wait(RTFeedlinkRefOpen(&BLOCK->refnum, Get_url(), kURL, kReadAndWrite, Get_limit(), Prepare(BLOCK, IsOpen)), IsOpen);
}
