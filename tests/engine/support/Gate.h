// Where units wait that have their code from units/Gates.h, until the test lets them go on.
#pragma once
#include <cstdint>

struct Gate {
    volatile int32_t isOpen = 0, isReached = 0;
};
