/*
 * Does nothing and ends in its first step.
 */
#include "spares.h"

ResumePoint Main(struct QElement* element) { return RunIsDone(); }
