/*
 * Starts one TCP read or write without a time limit through the engine's own functions, and
 * outputs its error at the end. The block is freed only in Taken, as the transfer has its address.
 */
#include "chats.h"

enum { kInProgress = 55 };

struct Talk {
    struct { struct QElement* clump; int error; unsigned conn; } wait;
    void* place;
};
#define TALK ((struct Talk*)block)

static ResumePoint Taken(struct QElement* element)
{
    Set_err(TALK->wait.error);
    DSDisposePtr((void*)block);
    return RunIsDone();
}

static ResumePoint Linger(struct QElement* element) { return IsStopped() ? Taken(element) : Linger; }

static ResumePoint Said(struct QElement* element)
{
    Set_ready(1);
    return Linger(element);
}

static ResumePoint Go(int error, ResumePoint (*next)(struct QElement*))
{
    /* The clump gives up control here, and goes on at the resume point that Main has noted. */
    if (error == kInProgress)
        return 0;
    TALK->wait.error = error;
    return next;
}

ResumePoint Main(struct QElement* element)
{
    block = (unsigned)DSNewPClr(sizeof(struct Talk));
    TALK->wait.clump = gElement;
    TALK->place = Get_takes() ? (void*)&text : &count;
    /* Noted before the transfer starts, as that may end on another thread before the call returns. */
    gElement->resumePoint = Get_takes() ? Taken : Said;
    if (!Get_takes())
        return Go(TCPWriteCover(Get_conn(), SetText(&text, "x"), -1, TALK, 0), Said);
    Set_ready(1);
    return Go(TCPReadCover(Get_conn(), 1, -1, TALK, 0), Taken);
}
