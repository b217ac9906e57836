// The clones of a unit that doesn't keep one for each place that calls it: each call takes one of these, and gives it back at
// its end. Any thread takes and gives back; only the main thread makes clones, when somebody found none.
#pragma once
#include "core/lists/PtrCache.h"
#include <vector>

class DataSpace;
class Gexon;

class ClonePool final : public PtrCache<DataSpace> {
public:
    static constexpr int32_t kFirstClones = 2;

    explicit ClonePool(Gexon* unit) : m_unit(unit) {}  // empty. Throws JQExcept

    // -- Main thread
    [[nodiscard]] MgErr Expand(int32_t count);  // those made before an error stay
    void DisposePooledClones();                 // nobody may use the pool any more
    void PropagatePriority();                   // from the unit to all of them
    const std::vector<DataSpace*>& Clones() const { return m_clones; }

protected:
    int32_t CacheExhausted() override;

private:
    static void PostedExpand(Gexon* unit);
    bool ExpandForWaiters();

    Gexon* const m_unit;
    std::vector<DataSpace*> m_clones;
    std::atomic<int32_t> m_refusals = 0;        // so many of those who wait are to give up
};

void DisposeClonePool(Gexon* unit);  // with its clones; nothing, if there is none
