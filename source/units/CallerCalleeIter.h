// Walks the units that call a unit, or the units that it calls. The iterator reads the live list, so its next step sees
// whatever was added or removed meanwhile.
//
//     for (CalleeListIter it(unit); Gexon* callee = it.GetKQ(); it.NextKQ())
#pragma once
#include "components/ICallerCalleeListIter.h"
#include "units/Gexon.h"

// A disabled entry is one without a unit.
class CallerCalleeListIter : public ICallerCalleeListIter {
public:
    CallerCalleeListIter(GenericList<Gexon*>* list, bool skipDisabled) : m_list(list), m_skipDisabled(skipDisabled) { SkipDisabled(); }
    ~CallerCalleeListIter() override = default;

    void Dispose() final { delete this; }
    Gexon* GetKQ() final;
    Gexon* NextKQ() final;
    int32_t CountKQs() final;
    Gexon* Reset() final;
    bool IsKQDisabled() final { return GetKQ() == nullptr; }
    Gexon* GetNthKQ(int32_t position) final;

private:
    void SkipDisabled();

    GenericList<Gexon*>* m_list;
    int32_t m_index = 0;
    bool m_skipDisabled;
};

class CallerListIter final : public CallerCalleeListIter {
public:
    explicit CallerListIter(Gexon* unit, bool skipDisabled = false) : CallerCalleeListIter(&unit->m_callers, skipDisabled) {}
};

class CalleeListIter final : public CallerCalleeListIter {
public:
    explicit CalleeListIter(Gexon* unit, bool skipDisabled = false) : CallerCalleeListIter(&unit->m_callees, skipDisabled) {}
};
