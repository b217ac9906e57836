/*
 * Calls Talk once and is done when that returns.
 */
#include "knocks.h"

static ResumePoint End(struct QElement* element) { return RunIsDone(); }

ResumePoint Main(struct QElement* element) { return Call_Talk(End); }
