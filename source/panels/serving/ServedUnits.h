// The units whose panels one client has open, by the numbers that he knows them by: references of this engine. Main loop.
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

// What a client means by such a number: the unit, or the clone that he has been given, and where it runs. Null: it has gone.
DataSpace* TargetDSOfRefnum(uint32_t ref);
Gexon* UnitOfRefnum(uint32_t ref);
std::vector<const Gexon*> WithClones(const Gexon* unit);  // clients show those in its place

struct ServedUnit {
    uint32_t ref;
    Gexon* unit;       // or its clone. Before that goes, it is taken out of here
    std::string name;
    bool isFromImage;  // the client has sent the unit
    bool hasClone;     // for this client alone
    int32_t elementCount = 0;  // of its panel
    bool isForCall = false;    // opened by a call of the unit, which closes it
};

// Debuggers have all units of a program, which may be thousands: none is searched for.
class ServedUnits {
public:
    [[nodiscard]] MgErr Add(const ServedUnit& unit);  // kMemErr
    bool Remove(uint32_t ref);                 // false: it isn't there
    const ServedUnit* Find(uint32_t ref) const;  // null: none
    uint32_t ServerRefnumOfKQ(const Gexon* unit) const;  // 0: it isn't there. The oldest one, if he has it by several
    size_t Count() const { return m_units.size(); }
    bool HadAny() const { return m_lastTurn; }  // now, or before
    template <class Test> bool Any(Test test) const { return std::ranges::any_of(m_units | std::views::values, test); }  // test(const ServedUnit&)
    // Takes all out, the newest first.
    template <class Work> void TakeAll(Work work)  // work(const ServedUnit&)
    {
        while (!m_units.empty()) {
            const ServedUnit unit = m_units.rbegin()->second;
            Remove(unit.ref);
            work(unit);
        }
    }

private:
    std::map<uint32_t, ServedUnit> m_units;  // by the turn in which they came, which the others tell
    std::unordered_map<uint32_t, uint32_t> m_turns;
    std::set<std::pair<const Gexon*, uint32_t>> m_turnsOfUnits;
    uint32_t m_lastTurn = 0;
};
