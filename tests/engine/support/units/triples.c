#include "triples.h"

static ResumePoint End(struct QElement* element) { return RunIsDone(); }

static ResumePoint Times(struct QElement* element)
{
    if (IsStopped())
        return RunIsDone();
    Set_threefold(3 * Get_number());
    return After_Times(End);
}

ResumePoint Main(struct QElement* element) { return At_Times(Times); }
