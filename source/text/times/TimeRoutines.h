// What compiled program code does with time stamps: it compares them with each other and with numbers of seconds, adds and
// converts. Types are codes of numbers, as in NumericSupport.h, or that of time stamps.
#pragma once
#include "core/times/Clock.h"

constexpr int32_t kTimeStampCode = 84;

// A direction other than 0 turns the number into the time.
void ConvertTime(ATime128* time, int16_t type, void* number, int32_t toTime);
int32_t CmpTime(int16_t xType, const void* x, int16_t yType, const void* y);  // 1: x is later; -1: earlier
void AddAbsTime(const ATime128* time, int16_t type, const void* seconds, ATime128* sum);
// Less a number of seconds: a time. Less another time: the seconds between them, as a double.
void SubAbsTime(const ATime128* time, int16_t type, const void* subtrahend, void* difference);
