#include "panels/connection/NetTraffic.h"
#include <algorithm>
#include <new>

void NetTraffic::Add(uint32_t size, uint32_t inSecond)
{
    if (!m_entries)
        m_entries.reset(new (std::nothrow) Entry[kSeconds]());
    if (!m_entries)
        return;
    if (m_entries[m_newest].second != inSecond) {
        m_newest = (m_newest + 1) % kSeconds;
        m_entries[m_newest] = {inSecond, 0};
    }
    m_entries[m_newest].bytes += size;
}

NetTraffic::Load NetTraffic::Since(uint32_t sinceSecond, uint32_t nowSecond, uint32_t intervalSeconds) const
{
    if (!m_entries)
        return {nowSecond, {}};
    sinceSecond = std::max(sinceSecond, nowSecond - std::min(nowSecond, kDay));
    int32_t count = 0;
    while (count < kSeconds && Before(count).bytes && Before(count).second >= sinceSecond)
        count++;
    if (!count)
        return {sinceSecond, {}};
    Load load{Before(count - 1).second, {}};
    load.bytes.resize((Before(0).second - load.start) / intervalSeconds + 1);
    while (count-- > 0)
        load.bytes[(Before(count).second - load.start) / intervalSeconds] += Before(count).bytes;
    return load;
}
