/*
 * Two clumps call other units, one Often by turns from Again and Second, the other Seldom and then
 * Pooled, and copy the counts out before ClumpIsDone.
 */
#include "tallies.h"

static ResumePoint Again(struct QElement* element);

static ResumePoint Second(struct QElement* element) { return Call_Often(Again); }

static ResumePoint Again(struct QElement* element)
{
    /* A pass makes two calls: with 3 rounds, Again and Second make 6 in all. */
    if (left-- > 0)
        return Call_Often(Second);
    Set_often(Often_count);
    return ClumpIsDone(&running);
}

static ResumePoint AfterPooled(struct QElement* element)
{
    Set_pooled(Pooled_count);
    return ClumpIsDone(&running);
}

static ResumePoint AfterSeldom(struct QElement* element)
{
    Set_seldom(Seldom_count);
    return Call_Pooled(AfterPooled);
}

ResumePoint Other(struct QElement* element) { return Call_Seldom(AfterSeldom); }

ResumePoint Main(struct QElement* element)
{
    running = 2;
    left = Get_rounds();
    Start_Other();
    return Again(element);
}
