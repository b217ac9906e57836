#include "level.h"

/* The clump that comes last ends the run. */
static ResumePoint End(struct QElement* element) { return __atomic_add_fetch(&ended, 1, __ATOMIC_ACQ_REL) == 2 ? RunIsDone() : 0; }

ResumePoint Other(struct QElement* element) { return Call_Watch(End); }

ResumePoint Main(struct QElement* element)
{
    ended = 0;
    Start_Other();
    return Call_Fill(End);
}
