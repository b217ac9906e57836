/*
 * Ends in its first step, without any work.
 */
#include "speed.h"

ResumePoint Main(struct QElement* element) { return RunIsDone(); }
