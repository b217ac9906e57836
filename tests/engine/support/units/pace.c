#include "pace.h"

ResumePoint Main(struct QElement* element) { return RunIsDone(); }
