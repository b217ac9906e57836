#include "panels/connection/NetTraffic.h"
#include <algorithm>
#include <new>

void NetTraffic::Add(uint32_t bytes, uint32_t second)
{
    if (!m_entries)
        m_entries.reset(new (std::nothrow) Entry[kSeconds]());
    if (!m_entries)
        return;
    if (m_entries[m_newest].second != second) {
        m_newest = (m_newest + 1) % kSeconds;
        m_entries[m_newest] = {second, 0};
    }
    m_entries[m_newest].bytes += bytes;
}

NetTraffic::Load NetTraffic::Since(uint32_t second, uint32_t now, uint32_t interval) const
{
    if (!m_entries)
        return {now, {}};
    second = std::max(second, now - std::min(now, kDay));
    int32_t count = 0;
    while (count < kSeconds && Before(count).bytes && Before(count).second >= second)
        count++;
    if (!count)
        return {second, {}};
    Load load{Before(count - 1).second, {}};
    load.bytes.resize((Before(0).second - load.start) / interval + 1);
    while (count-- > 0)
        load.bytes[(Before(count).second - load.start) / interval] += Before(count).bytes;
    return load;
}
