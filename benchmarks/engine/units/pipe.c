/*
 * Sets flow to 12.5 and leaves through After_Pump to End.
 */
#include "pipe.h"

static ResumePoint End(struct QElement* element) { return RunIsDone(); }

ResumePoint Main(struct QElement* element)
{
    flow = 12.5;
    return After_Pump(End);
}
