/*
 * Calls Ask with 0 and ends when it returns.
 */
#include "supervises.h"

static ResumePoint End(struct QElement* element) { return RunIsDone(); }

ResumePoint Main(struct QElement* element) { return Call_Ask(0, End); }
