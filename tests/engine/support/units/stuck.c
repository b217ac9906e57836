/*
 * Returns itself as the next step until it is stopped.
 */
#include "stuck.h"

ResumePoint Main(struct QElement* element) { return IsStopped() ? RunIsDone() : Main; }
