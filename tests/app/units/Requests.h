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

void* RT_ROUTINE(17, 3)(unsigned size);
int RT_ROUTINE(17, 1)(void* pointer);
int RT_ROUTINE(13, 7)(void* text, void** path);
int RT_ROUTINE(1, 31)(struct DSHeader*, void* request, int procedure, unsigned loopKind);

static inline ResumePoint Ask(struct Request* request, int procedure, ResumePoint (*next)(struct QElement*))
{
    request->occurrence = NewOccurrence();
    request->resumption = NewWaiter(request->occurrence);
    request->clump = gElement;
    gElement->resumePoint = next;
    return RT_ROUTINE(1, 31)(gDataSpace, request, procedure, 1) ? 0 : next;
}

static inline ResumePoint AskForRelease(struct Request* request, unsigned ref, ResumePoint (*next)(struct QElement*))
{
    request->own[0] = kUnitClass;
    request->own[1] = 0;
    request->own[2] = ref;
    return Ask(request, kRelease, next);
}
