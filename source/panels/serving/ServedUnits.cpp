#include "panels/serving/ServedUnits.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "server/refs/KQRef.h"
#include "units/Gexon.h"
#include <algorithm>

DataSpace* TargetDSOfRefnum(uint32_t number)
{
    const KQRef* const ref = ResolveKQRef(number);
    if (!ref || !ref->targetKQ)
        return nullptr;
    return ref->targetDS ? ref->targetDS : ref->targetKQ->m_execution.dataBlock;
}

Gexon* UnitOfRefnum(uint32_t number)
{
    const DataSpace* const space = TargetDSOfRefnum(number);
    return space ? space->Header()->unit : nullptr;
}

std::vector<const Gexon*> WithClones(const Gexon* unit)
{
    std::vector<const Gexon*> units{unit};
    if (unit->m_clones)
        units.insert(units.end(), unit->m_clones->begin(), unit->m_clones->end());
    return units;
}

MgErr ServedUnits::Add(ServedUnit unit)
{
    return CodeOf([&] {
        m_units.push_back(std::move(unit));
        m_hadAny = true;
    });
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

uint32_t ServedUnits::ServerRefnumOfKQ(const Gexon* unit) const
{
    const auto found = std::ranges::find(m_units, unit, &ServedUnit::unit);
    return found == m_units.end() ? 0 : found->ref;
}
