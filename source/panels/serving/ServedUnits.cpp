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

MgErr ServedUnits::Add(const ServedUnit& unit)
{
    const uint32_t turn = m_lastTurn + 1;
    const MgErr err = CodeOf([&] {
        m_units.emplace(turn, unit);
        m_turns.emplace(unit.ref, turn);
        m_turnsOfUnits.emplace(unit.unit, turn);
        m_lastTurn = turn;
    });
    if (err) {
        m_units.erase(turn);
        m_turns.erase(unit.ref);
    }
    return err;
}

bool ServedUnits::Remove(uint32_t ref)
{
    const auto turn = m_turns.find(ref);
    if (turn == m_turns.end())
        return false;
    const auto unit = m_units.find(turn->second);
    m_turnsOfUnits.erase({unit->second.unit, turn->second});
    m_units.erase(unit);
    m_turns.erase(turn);
    return true;
}

const ServedUnit* ServedUnits::Find(uint32_t ref) const
{
    const auto turn = m_turns.find(ref);
    return turn == m_turns.end() ? nullptr : &m_units.at(turn->second);
}

uint32_t ServedUnits::ServerRefnumOfKQ(const Gexon* unit) const
{
    const auto oldest = m_turnsOfUnits.lower_bound({unit, 0});
    return oldest == m_turnsOfUnits.end() || oldest->first != unit ? 0 : m_units.at(oldest->second).ref;
}
