#include "unitfile/References.h"
#include "refersbroods.h"

static ResumePoint End(struct QElement* element)
{
    Set_result(brooded);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element) { return CallUnit(Brood, TERMINALS(&brooded), End); }
