// The units whose panels one client has open, by the numbers that he knows them by: references of this engine. Main loop.
#pragma once
#include "components/Forward.h"
#include "core/MgErr.h"
#include <algorithm>
#include <cstdint>
#include <string>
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
};

class ServedUnits {
public:
    [[nodiscard]] MgErr Add(ServedUnit unit);  // kMemErr
    bool Remove(uint32_t ref);                 // false: it isn't there
    const ServedUnit* Find(uint32_t ref) const;  // null: none
    uint32_t ServerRefnumOfKQ(const Gexon* unit) const;  // 0: it isn't there
    size_t Count() const { return m_units.size(); }
    bool HadAny() const { return m_hadAny; }  // now, or before
    template <class Test> bool Any(Test test) const { return std::ranges::any_of(m_units, test); }
    // Takes all out, the newest first.
    template <class Work> void TakeAll(Work work)
    {
        while (!m_units.empty()) {
            const ServedUnit unit = std::move(m_units.back());
            m_units.pop_back();
            work(unit);
        }
    }

private:
    std::vector<ServedUnit> m_units;
    bool m_hadAny = false;
};
