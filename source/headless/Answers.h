// Defines functions that have an effect on other systems but only return a fixed answer here.
#pragma once
#include "core/MgErr.h"

#define NO_ANSWER(name) void name() {}
#define ANSWERS(value, name) int32_t name() { return value; }
#define ZERO(name) ANSWERS(0, name)
#define ONE(name) ANSWERS(1, name)
#define NOT_SUPPORTED(name) ANSWERS(kNotSupportedErr, name)
