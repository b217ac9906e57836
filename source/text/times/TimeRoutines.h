// What compiled program code does with time stamps: it compares them with each other and with numbers of seconds, adds and
// converts.
#pragma once
#include "core/times/Clock.h"

// A NumType, perhaps with flags, or the code of time stamps.
using TimeOrNumType = int16_t;
constexpr TimeOrNumType kTimeStampCode = 84;

// The time becomes the number, or the number the time.
// numType: a NumType, but no complex one.
void ConvertTime(ATime128* time, int16_t numType, void* number, Bool32 toTime);  // toTime: the number is read, else the time
int32_t CmpTime(TimeOrNumType xType, const void* x, TimeOrNumType yType, const void* y);  // 1: x is later; -1: earlier
void AddAbsTime(const ATime128* time, int16_t numType, OrNull<const void*> seconds, ATime128* sum);
// Less a number of seconds: a time. Less another time: the seconds between them, as a double.
void SubAbsTime(const ATime128* time, TimeOrNumType type, const void* subtrahend, void* difference);
