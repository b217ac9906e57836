// The units whose panels one client has open. Both sides name them by references of this engine. Main loop only.
#pragma once
#include "components/Forward.h"
#include "core/MgErr.h"
#include <algorithm>
#include <cstdint>
#include <map>
#include <ranges>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

// Resolve the number that a client uses for a unit: to the unit, or the client's own clone of it, and to its data space. They return
// null if it has been deleted.
DataSpace* TargetDSOfRefnum(uint32_t ref);
Gexon* UnitOfRefnum(uint32_t ref);
std::vector<const Gexon*> WithClones(const Gexon* unit);  // the unit and its clones, which clients show in its place

struct ServedUnit {
    uint32_t ref;
    Gexon* unit;       // or a clone. Removed from this list before the unit is deleted
    std::string name;
    bool isFromImage;  // the client has sent the unit
    bool hasClone;     // `unit` is a clone made for this client only
    int32_t elementCount = 0;  // of the unit's panel
    bool isForCall = false;    // opened by a call of the unit, and closed by it
};

// Debuggers have all units of a program, possibly thousands. So all look-ups take logarithmic time or less.
class ServedUnits {
public:
    [[nodiscard]] MgErr Add(const ServedUnit& unit);  // returns kMemErr
    bool Remove(uint32_t ref);                 // false if there is none
    const ServedUnit* Find(uint32_t ref) const;  // null if there is none
    uint32_t ServerRefnumOfKQ(const Gexon* unit) const;  // 0 if there is none. If the client has the unit by several numbers, the oldest
    size_t Count() const { return m_units.size(); }
    bool HadAny() const { return m_lastTurn; }  // true if there are or were any
    template <class Test> bool Any(Test test) const { return std::ranges::any_of(m_units | std::views::values, test); }  // test(const ServedUnit&)
    // Removes all units, the newest first.
    template <class Work> void TakeAll(Work work)  // work(const ServedUnit&)
    {
        while (!m_units.empty()) {
            const ServedUnit unit = m_units.rbegin()->second;
            Remove(unit.ref);
            work(unit);
        }
    }

private:
    std::map<uint32_t, ServedUnit> m_units;  // by the order in which they were added; the other two maps refer to it
    std::unordered_map<uint32_t, uint32_t> m_turns;
    std::set<std::pair<const Gexon*, uint32_t>> m_turnsOfUnits;
    uint32_t m_lastTurn = 0;
};
