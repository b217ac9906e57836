#include "tallies.h"

/* The clump that comes last ends the run. */
static ResumePoint End(void) { return __atomic_add_fetch(&ended, 1, __ATOMIC_ACQ_REL) == 2 ? RunIsDone() : 0; }

static ResumePoint Again(struct QElement* element);

static ResumePoint Second(struct QElement* element) { return Call_Often(Again); }

static ResumePoint Again(struct QElement* element)
{
    if (left-- > 0)
        return Call_Often(Second);
    Set_often(Often_count);
    return End();
}

static ResumePoint AfterPooled(struct QElement* element)
{
    Set_pooled(Pooled_count);
    return End();
}

static ResumePoint AfterSeldom(struct QElement* element)
{
    Set_seldom(Seldom_count);
    return Call_Pooled(AfterPooled);
}

ResumePoint Other(struct QElement* element) { return Call_Seldom(AfterSeldom); }

ResumePoint Main(struct QElement* element)
{
    ended = 0;
    left = Get_rounds();
    Start_Other();
    return Again(element);
}
