/*
 * Decides whether two digital tables, or a table and a Boolean, hold the same signal states. Each
 * table is read through a Samples view, which checks the stored counts against the handle sizes
 * and shows a table that fails as one without samples. A compressed table can thus be matched with
 * a full one without expanding it. The view borrows pointers into the handles, which must stay in
 * place meanwhile.
 */
#include "services/waveforms/DigitalTables.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include <algorithm>
#include <cstring>

enum : int16_t { kTableType = 84, kBooleanType = 33 };

namespace {

// The part of a digital table that can be read safely: programs may pass tables with any contents.
class Samples {
public:
    explicit Samples(const DigitalTable& table)
    {
        if (!table.data || !*table.data)
            return;
        const DigitalTable::Data& data = **table.data;
        const int64_t room = int64_t(DSGetHandleSize(table.data)) - 2 * int64_t(sizeof(int32_t));
        // The product needs 64 bits: 65536 samples of 65536 signals would wrap to 0 in 32 bits and
        // pass.
        if (data.samples <= 0 || data.signals < 0 || int64_t(data.samples) * data.signals > room)
            return;
        m_count = data.samples;
        m_signals = data.signals;
        m_states = data.states;
        const uint32_t listSize = table.transitions && *table.transitions ? DSGetHandleSize(table.transitions) : 0;
        // The count may exceed what the handle holds: 20 bytes have room for 4 entries, so a count
        // of 10 becomes 4. With 0 or less the table is read as uncompressed.
        const int32_t listed = listSize > sizeof(int32_t) ? std::min((*table.transitions)->count, int32_t(listSize / sizeof(int32_t) - 1)) : 0;
        if (listed <= 0)
            return;
        m_transitions = (*table.transitions)->samples;
        m_count = std::min(m_count, listed);
    }

    int32_t Count() const { return m_count; }
    int32_t Signals() const { return m_signals; }
    bool IsCompressed() const { return m_transitions; }
    const uint8_t* States(int32_t i) const { return m_states + size_t(i) * m_signals; }
    int32_t Index(int32_t i) const { return m_transitions ? m_transitions[i] : i; }  // index of the stored sample
    int32_t First() const { return Index(0); }
    int32_t Last() const { return Index(m_count - 1); }
    bool AllStates(uint8_t a, uint8_t b) const
    {
        return std::all_of(m_states, m_states + size_t(m_count) * m_signals, [=](uint8_t state) { return state == a || state == b; });
    }

private:
    int32_t m_count = 0, m_signals = 0;
    const uint8_t* m_states = nullptr;
    const int32_t* m_transitions = nullptr;
};

}  // namespace

static bool AreEqual(const Samples& x, const Samples& y)
{
    if (!x.Count() && !y.Count())
        return true;
    if (!x.Count() || !y.Count() || x.Signals() != y.Signals())
        return false;
    if (!x.IsCompressed() && !y.IsCompressed())
        return x.Count() == y.Count() && !std::memcmp(x.States(0), y.States(0), size_t(x.Count()) * x.Signals());
    if (x.First() != y.First() || x.Last() != y.Last())
        return false;
    // Walks both tables by sample index and advances whichever changes next, or both on a tie.
    // With x stored at 0, 3, 5 and y at 0 to 5, x stays on its first entry while y passes 1 and 2,
    // then both step to 3. INT32_MAX for a finished table lets the other one run on.
    for (int32_t i = 0, j = 0;;) {
        if (std::memcmp(x.States(i), y.States(j), x.Signals()))
            return false;
        const bool xEnds = i + 1 >= x.Count(), yEnds = j + 1 >= y.Count();
        if (xEnds && yEnds)
            return true;
        const int32_t nextX = xEnds ? INT32_MAX : x.Index(i + 1), nextY = yEnds ? INT32_MAX : y.Index(j + 1);
        i += !xEnds && nextX <= nextY;
        j += !yEnds && nextY <= nextX;
    }
}

int32_t CmpDigitalTableData(int16_t xType, const void* x, int16_t yType, const void* y)
{
    if (xType == kBooleanType && yType == kTableType) {
        std::swap(xType, yType);
        std::swap(x, y);
    }
    if (xType != kTableType || (yType != kTableType && yType != kBooleanType)) {
        DBG_REPORT(kDWarn, "CmpDigitalTableData : type combination not supported!!!");
        return 1;
    }
    const Samples table(*static_cast<const DigitalTable*>(x));
    if (yType == kTableType)
        return !AreEqual(table, Samples(*static_cast<const DigitalTable*>(y)));
    enum : uint8_t { kLow = 0, kHigh = 1, kLowOutput = 3, kHighOutput = 4 };
    const bool isHigh = *static_cast<const uint8_t*>(y);
    // The count is tested first because AllStates is true for an empty range, so a table without
    // samples would equal both Booleans.
    return !(table.Count() && (isHigh ? table.AllStates(kHigh, kHighOutput) : table.AllStates(kLow, kLowOutput)));
}
