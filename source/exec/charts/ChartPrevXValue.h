// How much of each of a unit's charts was sent to one of its mirrors: the x value of the newest
// point sent.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include <span>
#include <vector>

class ChartPrevXValue {
public:
    // Creates a value of 0 for each of the unit's charts. Returns kMemErr if memory is exhausted.
    [[nodiscard]] MgErr Init(DSHeader* header);
    std::span<uint32_t> GetPreviousXValues(int32_t element);         // one for each chart of the element
    MgErr ResetPreviousXValue(int32_t element, int32_t chartIndex);  // returns kArgErr if there is no such chart

private:
    struct Record {
        int32_t element;
        std::vector<uint32_t> values;
    };

    std::vector<Record> m_records;
};
