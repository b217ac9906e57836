#include "remotecall/client/ForeignRefs.h"
#include "core/lists/CookieJar.h"

// Returns a number that no reference of this engine has: a jar never reaches its last places, because memory runs out before, and the
// numbers are odd, while addresses of objects are even. All numbers have been given out once before the first one comes again.
uint32_t ForeignRefs::NewNumber()
{
    constexpr uint32_t kPlaces = 1 << 16;
    uint32_t number = 0;
    do {
        number = m_next / kPlaces * kMaxCookies + kMaxCookies - 1 - 2 * (m_next % kPlaces);
        m_next++;
    } while (m_byNumber.contains(number));
    return number;
}

uint32_t ForeignRefs::Received(const Engine& engine, uint32_t theirs)
{
    constexpr size_t kMost = 1 << 16;
    const Theirs key(engine, theirs);
    if (const auto known = m_byTheirs.find(key); known != m_byTheirs.end())
        return NoteUse(known->second), known->second->here;
    if (m_refs.size() == kMost) {  // forgets the one that hasn't been used for the longest time
        m_byNumber.erase(m_refs.front().here);
        m_byTheirs.erase(m_refs.front().theirs);
        m_refs.pop_front();
    }
    const Place added = m_refs.insert(m_refs.end(), {NewNumber(), key});
    m_byNumber[added->here] = added;
    m_byTheirs[key] = added;
    return added->here;
}

uint32_t ForeignRefs::Sent(const Engine& engine, uint32_t refnum)
{
    const auto found = m_byNumber.find(refnum);
    if (found == m_byNumber.end() || found->second->theirs.first != engine)
        return 0;
    NoteUse(found->second);
    return found->second->theirs.second;
}
