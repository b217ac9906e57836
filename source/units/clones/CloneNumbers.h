// The numbers used by a unit's clones and by the places that call it. Finding a free one takes the same time however
// many there are.
#pragma once
#include <cstdint>
#include <map>
#include <set>

class CloneNumbers {
public:
    int32_t SmallestFree()
    {
        while (m_users.contains(m_next))
            m_next++;
        return m_released.empty() ? m_next : *m_released.begin();
    }
    void Take(int32_t cloneNumber)
    {
        if (++m_users[cloneNumber] == 1)
            m_released.erase(cloneNumber);
    }
    void Release(int32_t cloneNumber)
    {
        const auto found = m_users.find(cloneNumber);
        if (found == m_users.end() || --found->second)
            return;
        m_users.erase(found);
        if (cloneNumber > 0 && cloneNumber < m_next)
            m_released.insert(cloneNumber);
    }

private:
    std::map<int32_t, int32_t> m_users;  // how many use each number: a clone and its place share one
    std::set<int32_t> m_released;        // free numbers below m_next
    int32_t m_next = 1;
};
