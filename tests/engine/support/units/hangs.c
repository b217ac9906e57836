#include "hangs.h"

ResumePoint Main(struct QElement* element)
{
    Print("hanging");
    for (;;)
        *(volatile int*)UNIT_AT(0);
}
