#include "remotecall/client/ForeignRefs.h"
#include "core/lists/CookieJar.h"

static constexpr uint32_t kMost = 1 << 16;  // beyond this number the oldest ones are forgotten

// Returns a number that no reference of this engine has: a jar never reaches its last places, because memory runs out before, and the
// numbers are odd, while addresses of objects are even.
static uint32_t NumberFor(uint32_t index)
{
    constexpr uint32_t kPlaces = 512;
    return index / kPlaces * kMaxCookies + kMaxCookies - 1 - 2 * (index % kPlaces);
}

uint32_t ForeignRefs::Received(const Engine& engine, uint32_t theirs)
{
    const Theirs key(engine, theirs);
    if (const auto known = m_here.find(key); known != m_here.end())
        return known->second;
    const uint32_t number = NumberFor(m_last);
    const auto [place, isNew] = m_theirs.try_emplace(number, key);
    if (!isNew)
        m_here.erase(std::exchange(place->second, key));
    m_here[key] = number;
    m_last = (m_last + 1) % kMost;
    return number;
}

uint32_t ForeignRefs::Sent(const Engine& engine, uint32_t refnum) const
{
    const auto found = m_theirs.find(refnum);
    return found != m_theirs.end() && found->second.first == engine ? found->second.second : 0;
}
