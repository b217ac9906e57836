/*
 * Calls Ask with 200 numbers in a row and, after each, has Last tell its result, counting in
 * others how many differ from the number just used.
 */
#include "blames.h"
static ResumePoint Next(struct QElement* element);
static ResumePoint Told(struct QElement* element)
{
    wrong += Last_result != number;
    return WaitFor(0, 2, Next);
}
static ResumePoint Failed(struct QElement* element) { return Call_Last(Told); }
static ResumePoint Next(struct QElement* element)
{
    /* With a first of 1000, Ask gets 1001 to 1200. */
    if (number < Get_first() + 200)
        return Call_Ask(++number, Failed);
    Set_others(wrong);
    return RunIsDone();
}
ResumePoint Main(struct QElement* element)
{
    number = Get_first();
    wrong = 0;
    return Next(element);
}
