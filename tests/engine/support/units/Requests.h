/* What units ask of the engine's main thread; the answer wakes their clump. */
#pragma once

enum { kOpen = 3, kRelease = 5, kCallMethod = 6, kUnitClass = 2 };

struct Request {
    unsigned occurrence, resumption;
    struct QElement* clump;
    void* record;
    void* reply;
    unsigned reserved;
    int error;
    void* errorText;
    unsigned own[10];
};

/* Next looks at IsStopped: a unit that is stopped gets no answer any more, unless it came at the last moment. What it has it
   gives back at once, by the two routines above. */
static inline ResumePoint Ask(struct Request* request, int procedure, ResumePoint (*next)(struct QElement*))
{
    request->occurrence = NewOccurrence();
    if (!request->occurrence) {
        request->error = kNoMemory;
        return next;
    }
    const unsigned waiter = request->resumption = NewWaiter(request->occurrence);
    request->clump = gElement;
    if (RTSetCleanupProc(FireOccurHdlr, (void*)waiter, kWhenClumpIsStopped))
        return next;
    gElement->resumePoint = next;
    return ExecPostedProcRecPost(gDataSpace, request, procedure, 1) ? 0 : next;
}

/* A unit that calls by reference passes a stop on to what it calls. It keeps KQRefPrepNativeCall's answer while the call lasts, in
   "called", and has its procs[kProcReset] call this. */
static inline struct DSHeader* ResetWithCallee(struct DSHeader* dataSpace, struct QElement* element, int placeOfCalled)
{
    struct DSHeader* stopped = UnitReset(dataSpace, element);
    struct DSHeader*** callee = (struct DSHeader***)((char*)stopped + placeOfCalled);
    if (stopped && *callee)
        PassReset(stopped, **callee);
    return stopped;
}
#define PLACE(pointer) ((int)((char*)(pointer) - (char*)gDataSpace))

static inline ResumePoint AskForRelease(struct Request* request, unsigned ref, ResumePoint (*next)(struct QElement*))
{
    request->own[0] = kUnitClass;
    request->own[1] = 0;
    request->own[2] = ref;
    return Ask(request, kRelease, next);
}
