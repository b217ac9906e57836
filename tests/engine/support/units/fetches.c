/*
 * Runs the same chain of four calls in two clumps at once and checks that neither gets the other's
 * results. Each step checks the call before it and makes the next one. The clumps have their own
 * positions, but share wrong and running, which are therefore changed atomically.
 */
#include "Checks.h"
#include "fetches.h"

enum { kRounds = 20 };

static int* At(void) { return gElement == gDataSpace->clumps ? &firstAt : &secondAt; }

static void Expect(int isRight) { __atomic_add_fetch(&wrong, !isRight && !IsStopped(), __ATOMIC_ACQ_REL); }

static ResumePoint CallAll(struct QElement* element);

static ResumePoint End(void)
{
    EndClump();
    /* The clump that brings running to zero reports for both; the other returns 0, with no next
       step. */
    return __atomic_sub_fetch(&running, 1, __ATOMIC_ACQ_REL) ? 0 : (CHECK(!wrong), ChecksAreDone());
}

static ResumePoint Count(struct QElement* element)
{
    /* At position 5 the four calls get 5, 6, 7 and 8 and have to give back 6, 7, 8 and 9. */
    Expect(Brief_next == *At() + 4 && !Brief_both);
    return ++*At() == kRounds || IsStopped() ? End() : CallAll;
}
static ResumePoint CallBrief(struct QElement* element)
{
    Expect(Own_next == *At() + 3 && !Own_both);
    return Call_Brief(*At() + 3, Count);
}
static ResumePoint CallOwn(struct QElement* element)
{
    Expect(Pooled_next == *At() + 2 && !Pooled_both);
    return Call_Own(*At() + 2, CallBrief);
}
static ResumePoint CallPooled(struct QElement* element)
{
    Expect(Serial_next == *At() + 1 && !Serial_both);
    return Call_Pooled(*At() + 1, CallOwn);
}
static ResumePoint CallAll(struct QElement* element) { return Call_Serial(*At(), CallPooled); }

ResumePoint Main(struct QElement* element)
{
    firstAt = secondAt = wrong = 0;
    running = 2;
    Start_Other();
    return CallAll;
}
ResumePoint Other(struct QElement* element) { return CallAll; }
