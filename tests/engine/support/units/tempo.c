/*
 * Ends the run in its first step and does nothing else.
 */
#include "tempo.h"

ResumePoint Main(struct QElement* element) { return RunIsDone(); }
