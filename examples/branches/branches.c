/*
 * Runs two sides at once: Begin starts Left and Right, which call Square and Cube with the same
 * number, and each passes its result to its own tally and then to SideIsDone.
 */
#include "branches.h"

/* Whichever side is the last one ends the run. */
static ResumePoint SideIsDone(const char* what, int sum)
{
    Print("With the %s the sum is %d", what, sum);
    /* Both sides may arrive together; the atomic count gives 0 to only one. */
    return __atomic_sub_fetch(&unfinished, 1, __ATOMIC_ACQ_REL) ? 0 : RunIsDone();
}

static ResumePoint LeftTallied(struct QElement* element) { return SideIsDone("square", TallyLeft_sum); }
static ResumePoint LeftComputed(struct QElement* element) { return Call_TallyLeft(Square_result, LeftTallied); }
ResumePoint Left(struct QElement* element) { return Call_Square(Get_number(), LeftComputed); }

static ResumePoint RightTallied(struct QElement* element) { return SideIsDone("cube", TallyRight_sum); }
static ResumePoint RightComputed(struct QElement* element) { return Call_TallyRight(Cube_result, RightTallied); }
ResumePoint Right(struct QElement* element) { return Call_Cube(Get_number(), RightComputed); }

ResumePoint Begin(struct QElement* element)
{
    /* Set before the starts, as a side may end at once. */
    unfinished = 2;
    Start_Left();
    Start_Right();
    return 0;
}
