#include "host/connection/ToldValues.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/mirror/RemoteKQObj.h"
#include <algorithm>

void ToldValues::Add(const RemoteKQObj& unit, int32_t element)
{
    const uint32_t ref = unit.ServerRef();
    const FPDCOInfoTableEntry* const entry = unit.DataBlock() ? DSFPElement(unit.DataBlock()->Header(), element) : nullptr;
    if (!entry || entry->isIndicator)  // which only the code sets
        return;
    std::erase_if(m_values, [=](const Value& value) { return value.ref == ref && value.element == element; });
    m_values.push_back({++m_count, ref, element});
}

bool ToldValues::MayComeStill(uint32_t ref, int32_t element) const
{
    return std::ranges::any_of(m_values, [=](const Value& value) { return value.ref == ref && value.element == element; });
}

void ToldValues::PingIsAnswered(uint32_t sequence)
{
    if (!m_ping || m_ping->sequence != sequence)
        return;
    std::erase_if(m_values, [this](const Value& value) { return int32_t(m_ping->behind - value.number) >= 0; });
    m_ping.reset();
}
