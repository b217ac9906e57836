#include "remotecall/client/ForeignRefs.h"
#include "core/lists/CookieJar.h"

static constexpr uint32_t kMost = 1 << 16;  // beyond this number the oldest ones are forgotten

// Returns a number that no reference of this engine has: a jar never reaches its last places, because memory runs out before, and the
// numbers are odd, while addresses of objects are even. The next kMost numbers all have other places, and a number comes again only after
// 268 million others.
static uint32_t NumberFor(uint32_t index) { return index / kMost * kMaxCookies + kMaxCookies - 1 - 2 * (index % kMost); }

uint32_t ForeignRefs::Received(const Engine& engine, uint32_t theirs)
{
    const Theirs key(engine, theirs);
    if (const auto known = m_here.find(key); known != m_here.end())
        return known->second;
    if (const auto oldest = m_theirs.find(NumberFor(m_next - kMost)); oldest != m_theirs.end()) {
        m_here.erase(oldest->second);
        m_theirs.erase(oldest);
    }
    const uint32_t number = NumberFor(m_next);
    m_theirs[number] = key;
    m_here[key] = number;
    m_next++;
    return number;
}

uint32_t ForeignRefs::Sent(const Engine& engine, uint32_t refnum) const
{
    const auto found = m_theirs.find(refnum);
    return found != m_theirs.end() && found->second.first == engine ? found->second.second : 0;
}
