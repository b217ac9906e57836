#include "shows.h"

ResumePoint Main(struct QElement* element) { return RunIsDone(); }
