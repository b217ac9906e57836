/*
 * Runs two clumps side by side, each calling its own unit again and again with a list that should
 * gain two items per call. Replies that differ add to one shared count, which End outputs.
 */
#include "chains.h"

static ResumePoint End(void)
{
    Set_wrong(faults);
    return ClumpIsDone(&running);
}
static int IsAsExpected(struct I32Array** list, int length, int amount)
{
    /* After the second call of the first chain, length is 2 and amount 1: four items, the last two
       being 1 and 5. */
    return list && (*list)->size[0] == 2 * length && (*list)->items[2 * length - 2] == amount && (*list)->items[2 * length - 1] == 5;
}
static ResumePoint MineDone(struct QElement* element)
{
    left++;
    faults += !IsStopped() && (!IsAsExpected(mine, left, left - 1) || Mine_longer != mine || Mine_higher != 2.0 * left);
    return left < Get_rounds() && !IsStopped() ? Call_Mine(left, &mine, left + 1, MineDone) : End();
}
static ResumePoint OthersDone(struct QElement* element)
{
    right++;
    faults += !IsStopped() && (!IsAsExpected(others, right, 5) || Others_longer != others || Others_higher != 2.0 * right);
    return right < Get_rounds() && !IsStopped() ? Call_Others(&others, right + 1, OthersDone) : End();
}
static void Empty(struct I32Array** list)
{
    if (list)
        (*list)->size[0] = 0;
}
ResumePoint Other(struct QElement* element) { return Call_Others(&others, 1, OthersDone); }
ResumePoint Main(struct QElement* element)
{
    left = right = faults = 0;
    /* The list outlives a run, so its old items must not count towards the new lengths. */
    Empty(mine);
    Empty(others);
    running = 2;
    Start_Other();
    return Call_Mine(0, &mine, 1, MineDone);
}
