/*
 * Runs two chains of Ask calls side by side, one counting up from 1 and one down from -1, and
 * checks that each gets its own number back. Whichever chain ends last starts Last, which goes
 * through Show and Look before the results are set.
 */
#include "polls.h"

static ResumePoint Looked(struct QElement* element)
{
    Set_wrong(errors);
    Set_answer(Ask_result);
    Set_sum(Add_total);
    return RunIsDone();
}
static ResumePoint Shown(struct QElement* element) { return Call_Look(0, Looked); }
ResumePoint Last(struct QElement* element) { return Call_Show(0, Shown); }
static ResumePoint End(void)
{
    if (!__atomic_sub_fetch(&running, 1, __ATOMIC_ACQ_REL))
        Start_Last();
    return 0;
}
static void Check(int isRight) { __atomic_add_fetch(&errors, !isRight, __ATOMIC_RELAXED); }

static ResumePoint Mine(struct QElement* element)
{
    Check(Ask_result == mine && !Ask_error);
    /* With 2 rounds, 1 and 2 are sent; after the answer 2, the test 2 < 2 fails. */
    return mine++ < Get_rounds() ? Call_Ask(mine, Mine) : End();
}
static ResumePoint Theirs(struct QElement* element)
{
    Check(Ask_result == theirs && !Ask_error);
    return theirs-- > -Get_rounds() ? Call_Ask(theirs, Theirs) : End();
}

ResumePoint Other(struct QElement* element) { return Call_Ask(theirs, Theirs); }
static ResumePoint Added(struct QElement* element)
{
    errors = 0;
    if (!Get_rounds()) {
        Start_Last();
        return 0;
    }
    mine = 1;
    theirs = -1;
    running = 2;
    Start_Other();
    return Call_Ask(mine, Mine);
}
ResumePoint Main(struct QElement* element) { return Call_Add(3, 4, Added); }
