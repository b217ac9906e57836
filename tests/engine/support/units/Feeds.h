/* How units use data feeds: "keep feed FeedWait" after the line that a unit's description has for that. */
#pragma once

enum { kPending = 55, kURL = 1, kRefnum = 3, kReadAndWrite = 2 };

struct FeedBlock {
    unsigned reserved[2], refnum;
    int timeout, waitForNew;
    unsigned access;
    void* data;
    const DSTM* types;
    int type, result;
    unsigned char* timedOut;
    struct QElement* element;
    struct TimeStamp* time;
    unsigned *quality, *status;
};

/* return Wait(block, Routine(..., Prepare(block, Next)), Next): Next finds the result in the block. */
static inline struct FeedBlock* Prepare(struct FeedBlock* block, ResumePoint (*next)(struct QElement*))
{
    gElement->resumePoint = next;
    block->element = gElement;
    return block;
}
static inline ResumePoint Wait(int answer, ResumePoint (*next)(struct QElement*)) { return answer == kPending ? 0 : next; }
