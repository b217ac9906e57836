// The clones of a unit that doesn't keep one for each place that calls it. Each call takes a clone from the pool and
// gives it back at its end, on any thread. Only the main thread makes clones, when a call has found the pool empty.
#pragma once
#include "core/lists/PtrCache.h"
#include <vector>

class DataSpace;
class Gexon;

class ClonePool final : public PtrCache<DataSpace> {
public:
    static constexpr int32_t kFirstClones = 2;

    explicit ClonePool(Gexon* unit) : m_unit(unit) {}  // makes an empty pool; throws JQExcept

    // -- Main thread
    [[nodiscard]] MgErr Expand(int32_t count);  // after an error, the clones made before it remain
    void DisposePooledClones();                 // call when no thread uses the pool any more
    void PropagatePriority();                   // copies the unit's priority to all clones
    const std::vector<DataSpace*>& Clones() const { return m_clones; }

protected:
    int32_t CacheExhausted() override;
    bool IsGivenUp() override;

private:
    static void PostedExpand(Gexon* unit);
    bool ExpandForWaiters();

    Gexon* const m_unit;
    std::vector<DataSpace*> m_clones;
    std::atomic<int32_t> m_refusals = 0;        // how many of the waiting calls must give up
};

void DisposeClonePool(Gexon* unit);  // with its clones; does nothing if the unit has no pool
