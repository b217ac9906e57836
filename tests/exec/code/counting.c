/* Counts in its data space, in two steps with a yield between them. */
#include "exec/CompiledCode.h"

struct DSHeader { int total; const char* text; int (*own)(int); };

int RT_ROUTINE(99, 0)(int);
int RT_ROUTINE(99, 1)(const char*);

static const char kText[] = "seven77";
static const char* const kTexts[] = {"unused", kText};  /* addresses inside of data */

static int __attribute__((noinline)) Twice(int value) { return 2 * value; }

static ResumePoint SecondStep(struct QElement* element)
{
    gDataSpace->total += gDataSpace->own(100) + *gSliceCounter;
    gDataSpace->text = kTexts[1];
    return 0;
}

ResumePoint FirstStep(struct QElement* element)
{
    int (*addOne)(int) = RT_ROUTINE(99, 0);  /* the routine is called through its address, too */
    gDataSpace->total = addOne((int)gArgument) + RT_ROUTINE(99, 1)(kText) + (element == gElement);
    gDataSpace->own = Twice;
    return SecondStep;
}
