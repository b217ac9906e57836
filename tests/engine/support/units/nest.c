#include "nest.h"

static ResumePoint SecondDone(struct QElement* element)
{
    Set_second(Second_count);
    return RunIsDone();
}
static ResumePoint FirstDone(struct QElement* element)
{
    Set_first(First_count);
    return Call_Second(SecondDone);
}
ResumePoint Main(struct QElement* element) { return Call_First(FirstDone); }
