/*
 * Calls Crash, and is done when that call comes back.
 */
#include "provokes.h"

static ResumePoint Called(struct QElement* element) { return RunIsDone(); }
ResumePoint Main(struct QElement* element) { return Call_Crash(Called); }
