/*
 * Calls two units in turn, and is done after the second, whatever they return.
 */
#include "confirms.h"

static ResumePoint End(struct QElement* element) { return RunIsDone(); }
static ResumePoint Confirm(struct QElement* element) { return Call_Stand(0, 1, End); }

ResumePoint Main(struct QElement* element) { return Call_Double(1, Confirm); }
