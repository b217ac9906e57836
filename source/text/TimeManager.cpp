#include "text/TimeManager.h"
#include "platform/Clock.h"

uint32_t MilliSecs() { return tickGet(); }  // the clock ticks 1000 times a second
