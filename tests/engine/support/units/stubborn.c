#include "stubborn.h"

ResumePoint Turn(struct QElement* element)
{
    (void)RunIsDone;  /* never ends, also when it is stopped */
    return Turn;
}
