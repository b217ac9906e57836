/*
 * Opens a feedlink reference, then writes and reads through it round after round, and closes it.
 * Write, HasWritten and HasRead resume one another and share the block in feed, whose result tells
 * each of them how the call before it ended.
 */
#include "asks.h"
#include "../../../tests/engine/support/units/Feeds.h"

#define BLOCK ((struct FeedBlock*)&feed)

static ResumePoint End(struct QElement* element) { return RunIsDone(); }
static ResumePoint Write(struct QElement* element);

static ResumePoint HasRead(struct QElement* element)
{
    /* Errors of opening and writing arrive here too, passed on without another call. With 3
       rounds, round becomes 1, 2 and 3, so the third read is the last. */
    if (!BLOCK->result && ++round < Get_rounds())
        return Write(element);
    Set_failed(BLOCK->result);
    return Wait(RTFeedlinkRefClose(BLOCK->refnum, 1000, Prepare(BLOCK, End)), End);
}
static ResumePoint HasWritten(struct QElement* element)
{
    return BLOCK->result ? HasRead(element) : Wait(RTFeedlinkRefRead((void*)BLOCK->refnum, kRefnum, 5000, 1, Prepare(BLOCK, HasRead)), HasRead);
}
static ResumePoint Write(struct QElement* element)
{
    return BLOCK->result ? HasRead(element) : Wait(RTFeedlinkRefWrite((void*)BLOCK->refnum, kRefnum, 5000, Prepare(BLOCK, HasWritten)), HasWritten);
}

ResumePoint Main(struct QElement* element)
{
    static const char address[] = "echo:bench";
    round = 0;
    if (!url)
        url = DSNewHClr(4 + sizeof address);
    (*url)->cnt = sizeof address - 1;
    for (int i = 0; i < (*url)->cnt; i++)
        (*url)->str[i] = address[i];
    BLOCK->data = &ball;
    BLOCK->types = gDataSpace->typeMap;
    BLOCK->type = TypeOf_ball;
    return Wait(RTFeedlinkRefOpen(&BLOCK->refnum, url, kURL, kReadAndWrite, 5000, Prepare(BLOCK, Write)), Write);
}
