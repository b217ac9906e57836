#include "resigns.h"
static ResumePoint Done(struct QElement* element) { return RunIsDone(); }
ResumePoint Main(struct QElement* element) { return Call_Resign(Done); }
