#include "unitfile/References.h"
#include "opensbroods.h"

static ResumePoint Opened(struct QElement* element)
{
    Set_result(100 + ReferenceError());
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    SetPath(&place, "/c/broods.kq");
    return OpenUnit(place, tool, Opened);
}
