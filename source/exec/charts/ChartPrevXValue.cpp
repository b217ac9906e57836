#include "exec/charts/ChartPrevXValue.h"
#include "core/JQExcept.h"
#include "exec/charts/StripChart.h"
#include <algorithm>

MgErr ChartPrevXValue::Init(DSHeader* header)
{
    return CodeOf([&] {
        std::vector<Record> records;
        ChartGroups groups(header);
        while (const ChartGroup* const group = groups.Next())
            records.push_back({group->element, std::vector<uint32_t>(group->count)});
        m_records = std::move(records);
    });
}

std::span<uint32_t> ChartPrevXValue::GetPreviousXValues(int32_t element)
{
    const auto found = std::find_if(m_records.begin(), m_records.end(), [=](const Record& record) { return record.element == element; });
    return found == m_records.end() ? std::span<uint32_t>() : found->values;
}

MgErr ChartPrevXValue::ResetPreviousXValue(int32_t element, int32_t chartIndex)
{
    const std::span<uint32_t> values = GetPreviousXValues(element);
    if (chartIndex < 0 || uint32_t(chartIndex) >= values.size())
        return kArgErr;
    values[chartIndex] = 0;
    return kNoErr;
}
