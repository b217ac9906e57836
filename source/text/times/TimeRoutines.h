// Operations of compiled program code on time stamps: comparing them with each other and with
// numbers of seconds, adding, subtracting and converting.
#pragma once
#include "core/times/Clock.h"

// Stands for a time where a NumType is expected. These types may have flags.
constexpr int16_t kTimeStampCode = 84;

// Converts the number to the time if toTime is set; otherwise converts the time to the number.
// numType must not be complex.
void ConvertTime(ATime128* time, int16_t numType, void* number, Bool32 toTime);
int32_t CmpTime(int16_t xType, const void* x, int16_t yType, const void* y);  // returns 1 if x is later, -1 if it is earlier
void AddAbsTime(const ATime128* time, int16_t numType, OrNull<const void*> seconds, ATime128* sum);
// If the subtrahend is a number of seconds, the difference is a time. If it is a time, the
// difference is the number of seconds between them, as a double.
void SubAbsTime(const ATime128* time, int16_t type, const void* subtrahend, void* difference);
