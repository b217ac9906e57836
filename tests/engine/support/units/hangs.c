#include "hangs.h"

ResumePoint Main(struct QElement* element)
{
    (void)RunIsDone;  /* never ends, also when it is stopped */
    Print("hanging");
    for (;;)
        *(volatile int*)UNIT_AT(0);
}
