#include "worker.h"

static ResumePoint Added(struct QElement* element) { return Get_goesOn() && !IsStopped() ? Main : RunIsDone(); }

ResumePoint Main(struct QElement* element) { return Call_Add(1, 2, Added); }
