#include "nests.h"

static ResumePoint Next(struct QElement* element);

static ResumePoint Finish(void)
{
    const int counts[] = {Once_first, Once_second, Twice_first, Twice_second, Thrice_first, Thrice_second};
    int failures = 0;
    runs++;
    FlatHandleResize(sizeof(int), __builtin_offsetof(struct I32Array, items), &list, 6, 1);
    (*list)->size[0] = 6;
    for (int i = 0; i < 6; i++) {
        (*list)->items[i] = counts[i];
        failures += counts[i] != runs * (1 + i / 2);
    }
    Set_wrong(failures);
    Set_counts(list);
    list = 0;
    return RunIsDone();
}
static ResumePoint Next(struct QElement* element)
{
    switch (round++) {
    case 0: return Call_Once(Next);
    case 1: case 2: return Call_Twice(Next);
    case 3: case 4: case 5: return Call_Thrice(Next);
    default: return Finish();
    }
}
ResumePoint Main(struct QElement* element)
{
    round = 0;
    return Next(element);
}
