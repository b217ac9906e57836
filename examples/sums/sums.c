/*
 * Sums odd and even numbers in two clumps, Main and Other. Each calls its unit, and both meet in
 * End with their sums.
 */
#include "sums.h"

/* The clump that comes last ends the run. */
static ResumePoint End(int sum, const char* kind)
{
    Print("The sum of the %s numbers is %d", kind, sum);
    return __atomic_add_fetch(&ended, 1, __ATOMIC_ACQ_REL) == 2 ? RunIsDone() : 0;
}

static ResumePoint AfterOdds(struct QElement* element) { return End(Odds_sum, "odd"); }
static ResumePoint AfterEvens(struct QElement* element) { return End(Evens_sum, "even"); }

ResumePoint Other(struct QElement* element) { return Call_Evens(Get_last(), AfterEvens); }

ResumePoint Main(struct QElement* element)
{
    /* Reset before Other starts, which could otherwise be counted and then forgotten. */
    ended = 0;
    Start_Other();
    return Call_Odds(Get_last(), AfterOdds);
}
