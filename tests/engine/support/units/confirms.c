#include "confirms.h"

static ResumePoint End(struct QElement* element) { return RunIsDone(); }

ResumePoint Main(struct QElement* element) { return Call_Stand(0, 1, End); }
