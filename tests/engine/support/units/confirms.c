#include "confirms.h"

static ResumePoint End(struct QElement* element) { return RunIsDone(); }
static ResumePoint Confirm(struct QElement* element) { return Call_Stand(0, 1, End); }

ResumePoint Main(struct QElement* element) { return Get_twice() ? Call_Stand(1, 1, Confirm) : Confirm(element); }
