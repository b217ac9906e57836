// A place where units wait that include units/Gates.h, until the test lets them go on.
#pragma once
#include <cstdint>

struct Gate {
    volatile int32_t isOpen = 0, isReached = 0;
};
