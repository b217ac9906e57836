/*
 * Calls Forever again whenever it returns, until stopped.
 */
#include "leads.h"

ResumePoint Main(struct QElement* element) { return IsStopped() ? RunIsDone() : Call_Forever(Main); }
