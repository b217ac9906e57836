/*
 * Mixes the seed input through MixAll and, only when that gives zero, xors in the results of
 * twenty routines of the runtime.
 */
#include "large.h"
#include "LargeCode.h"

#define TWENTY(X) X(40) X(41) X(42) X(43) X(30) X(31) X(55) X(47) X(49) X(54) \
                  X(57) X(84) X(90) X(91) X(92) X(93) X(95) X(96) X(99) X(100)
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
