#include "quits.h"

static ResumePoint Rest(struct QElement* element) { return IsStopped() ? RunIsDone() : Rest; }

/* Asks for the end of the engine, which stops the unit. */
ResumePoint Main(struct QElement* element)
{
    JQShutDown(gDataSpace);
    Set_asked(1);
    return Rest(element);
}
