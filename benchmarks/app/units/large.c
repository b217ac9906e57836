/*
 * Gives a unit that reads seed, mixes it with MixAll and stores total, with calls of twenty
 * runtime routines for a result of zero.
 */
#include "large.h"
#include "LargeCode.h"

#define TWENTY(X) X(22) X(23) X(26) X(27) X(29) X(30) X(33) X(35) X(36) X(40) \
                  X(41) X(42) X(43) X(44) X(45) X(46) X(47) X(49) X(54) X(57)
#define DECLARE(n) int RT_ROUTINE(1, n)(void);
#define CALL(n) value ^= RT_ROUTINE(1, n)();
TWENTY(DECLARE)

ResumePoint Mix(struct QElement* element)
{
    int seed = Get_seed(), value = MixAll(&seed);
    if (!value) {
        TWENTY(CALL)
    }
    Set_total(value);
    return RunIsDone();
}
