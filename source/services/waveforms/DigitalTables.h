// Digital tables as compiled code compares them: the states of signals, sample after sample. A table with transitions stores the
// samples at which something changes; each holds until the next one.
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
    Transitions** transitions;  // null: all samples are there
    Data** data;
};

// The types are those of the data, 84 a digital table and 33 a Boolean, which tables of low or of high states only are equal to.
// 0: equal. Other types are reported, and differ.
// xType: 84: a digital table. 33: a Boolean.
int32_t CmpDigitalTableData(int16_t xType, const void* x, int16_t yType, const void* y);
