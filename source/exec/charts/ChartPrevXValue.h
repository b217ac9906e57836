// How much of each chart of a unit one of its mirrors has got: the x value of the newest point that was sent there.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include <span>
#include <vector>

class ChartPrevXValue {
public:
    // From the unit's charts, all at 0. kMemErr.
    [[nodiscard]] MgErr Init(DSHeader* header);
    std::span<uint32_t> GetPreviousXValues(int32_t element);     // one for each chart of the element
    MgErr ResetPreviousXValue(int32_t element, int32_t chartIndex);  // kArgErr: there is none

private:
    struct Record {
        int32_t element;
        std::vector<uint32_t> values;
    };

    std::vector<Record> m_records;
};
