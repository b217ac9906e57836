// Compares digital tables for compiled code. A digital table holds the states of signals, sample by sample. A table with
// transitions stores only the samples at which a state changes; each state lasts until the next of them.
#pragma once
#include "core/Types.h"

struct DigitalTable {
    struct Transitions {
        int32_t count;
        int32_t samples[1];  // ascending
    };
    struct Data {
        int32_t samples, signals;
        uint8_t states[1];
    };
    Transitions** transitions;  // null if all samples are stored
    Data** data;
};

// Returns 0 if the data are equal. The types are 84 for a digital table, and 33 for a Boolean, which equals a table whose
// states are all low or all high. Other types are reported, and count as different.
int32_t CmpDigitalTableData(int16_t xType, const void* x, int16_t yType, const void* y);
