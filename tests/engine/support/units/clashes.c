/*
 * Two clumps write to outputs at the same time, one of them a cluster with a text. The first goes
 * on until the second has had its turns.
 */
#include "unitfile/Files.h"
#include "clashes.h"

enum { kRounds = 1000, kAtOnce = 500 };

static ResumePoint GiveMine(struct QElement* element)
{
    for (int i = 0; i < kAtOnce; i++)
        Set_first(mine);
    /* Still 2 while the other clump is at work. */
    if (running == 2)
        return GiveMine;
    Set_lost(missing);
    return ClumpIsDone(&running);
}

static ResumePoint GiveTheirs(struct QElement* element)
{
    for (int i = 0; i < kAtOnce; i++) {
        SetText(&theirs.source, "the file is missing");
        /* The text has 19 characters; any other length means that it was damaged. */
        missing += TextLength(theirs.source) != 19;
        Set_second(theirs);
    }
    return ++rounds < kRounds && !IsStopped() ? GiveTheirs : ClumpIsDone(&running);
}
ResumePoint Other(struct QElement* element) { return GiveTheirs(element); }

ResumePoint Main(struct QElement* element)
{
    rounds = missing = 0;
    running = 2;
    Start_Other();
    return GiveMine(element);
}
