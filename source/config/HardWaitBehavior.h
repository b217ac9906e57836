// Which of the most urgent threads carry out their timed waits themselves instead of leaving them to the timer.
// Both are settings of the same name, read when the service starts, before such threads exist.
#pragma once
#include "core/ServiceRegistry.h"

int32_t GetHardWaitVeryHigh();      // at first 0
int32_t GetHardWaitTimeCritical();  // at first 1, and always 1 with the other

BasicService* HardWaitBehaviorService();
