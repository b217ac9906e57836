// References held by one client, each stored once and in the order in which it got them. There may be thousands, so looking one up
// takes constant time.
#pragma once
#include <cstddef>
#include <cstdint>
#include <list>
#include <unordered_map>

class HeldRefs {
public:
    size_t Count() const { return m_places.size(); }
    bool Has(uint32_t ref) const { return m_places.contains(ref); }
    auto begin() const { return m_refs.begin(); }
    auto end() const { return m_refs.end(); }

    void Add(uint32_t ref)  // if it throws std::bad_alloc, the reference isn't stored
    {
        const auto [place, isNew] = m_places.try_emplace(ref);
        if (!isNew)
            return;
        try {
            place->second = m_refs.insert(m_refs.end(), ref);
        } catch (...) {
            m_places.erase(place);
            throw;
        }
    }
    bool Remove(uint32_t ref)  // returns false if it wasn't stored
    {
        const auto place = m_places.find(ref);
        if (place == m_places.end())
            return false;
        m_refs.erase(place->second);
        m_places.erase(place);
        return true;
    }
    uint32_t TakeLast()
    {
        const uint32_t ref = m_refs.back();
        Remove(ref);
        return ref;
    }
    // Moves the references for which the test is true to the end, and returns how many there are.
    template <class Test> size_t MoveToEnd(Test test)  // test(uint32_t ref)
    {
        std::list<uint32_t> moved;
        for (auto next = m_refs.begin(); next != m_refs.end();)
            if (const auto ref = next++; test(*ref))
                moved.splice(moved.end(), m_refs, ref);
        const size_t count = moved.size();
        m_refs.splice(m_refs.end(), moved);
        return count;
    }

private:
    std::list<uint32_t> m_refs;
    std::unordered_map<uint32_t, std::list<uint32_t>::iterator> m_places;
};
