#include "unitfile/Files.h"
#include "Instruments.h"
#include "hires.h"

enum { kAnotherSession = -1 };

static ResumePoint Next(struct QElement* element);

static ResumePoint Answered(struct QElement* element)
{
    if (IsStopped())
        return RunIsDone();
    Set_error(Ask_error ? Ask_error : Ask_same == device ? VisaClose((void*)Ask_same) : kAnotherSession);
    Set_answered(answers += TextLength(Ask_answer) == 6);
    return Next;
}

static ResumePoint Next(struct QElement* element)
{
    if (count++ == Get_rounds() || IsStopped())
        return RunIsDone();
    unsigned refnum = 0;
    FindRefObj(NameIn(Get_resource()), &refnum, gDataSpace->typeMap, TypeOf_device);
    device = refnum;
    return Call_Ask(device, Answered);
}

ResumePoint Main(struct QElement* element)
{
    count = answers = 0;
    return Next;
}
