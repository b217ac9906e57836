#include "pesters.h"

static ResumePoint Pester(struct QElement* element)
{
    if (!IsStopped() && made != Get_wanted()) {
        made++;
        return Call_Nod(Pester);
    }
    Set_calls(Nod_calls);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    made = 0;
    return Pester(element);
}
