/*
 * Comes back until codeWord is set and it has been stopped.
 */
#include "deafprobe.h"

ResumePoint Main(struct QElement* element) { return ((volatile struct QElement*)gElement)->codeWord && IsStopped() ? RunIsDone() : Main; }
