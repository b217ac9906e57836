#include "member.h"

static ResumePoint End(struct QElement* element) { return RunIsDone(); }
ResumePoint Main(struct QElement* element) { return Call_Note(0, End); }
