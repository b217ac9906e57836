#include "ownsboth.h"

static ResumePoint SecondDone(struct QElement* element)
{
    Set_first(First_count);
    Set_second(Second_count);
    return RunIsDone();
}
static ResumePoint FirstDoneTwice(struct QElement* element) { return Call_Second(SecondDone); }
static ResumePoint FirstDone(struct QElement* element) { return Call_First(FirstDoneTwice); }
ResumePoint Main(struct QElement* element) { return Call_First(FirstDone); }
