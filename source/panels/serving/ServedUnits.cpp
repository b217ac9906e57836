#include "panels/serving/ServedUnits.h"
#include "core/JQExcept.h"
#include <algorithm>

MgErr ServedUnits::Add(ServedUnit unit)
{
    return CodeOf([&] { m_units.push_back(std::move(unit)); });
}

bool ServedUnits::Remove(uint32_t ref)
{
    const auto found = std::ranges::find(m_units, ref, &ServedUnit::ref);
    if (found == m_units.end())
        return false;
    m_units.erase(found);
    return true;
}

const ServedUnit* ServedUnits::Find(uint32_t ref) const
{
    const auto found = std::ranges::find(m_units, ref, &ServedUnit::ref);
    return found == m_units.end() ? nullptr : &*found;
}
