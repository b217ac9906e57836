// Whether threads of the two highest priorities carry out timed waits themselves instead of using the timer. Both functions
// return settings of the same name, which are read when the service starts, before such threads exist.
#pragma once
#include "core/ServiceRegistry.h"

int32_t GetHardWaitVeryHigh();      // default 0
int32_t GetHardWaitTimeCritical();  // default 1; always 1 if GetHardWaitVeryHigh is 1

BasicService* HardWaitBehaviorService();
