// Finds elements by their hash. The elements are linked to each other directly, so a search reads nothing else, and
// adding or removing an element can't fail. There is no lock, and the elements belong to the caller.
#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

// Link has two functions: static T*& Next(T*) returns the element's link field, and static uint32_t Hash(const T*)
// its hash, which must not change while the element is in the table.
template <class T, class Link> class HashChains {
public:
    HashChains() : m_first(64) {}

    // Returns the first element, in the order of adding, that has the hash and matches. Returns null if there is
    // none.
    template <class Matches> T* Find(uint32_t hash, Matches matchesElement) const
    {
        for (T* element = m_first[hash & Mask()]; element; element = Link::Next(element))
            if (Link::Hash(element) == hash && matchesElement(element))
                return element;
        return nullptr;
    }

    void Add(T* element)
    {
        if (m_count >= m_first.size())
            Grow();
        Append(m_first, element);
        m_count++;
    }

    void Remove(T* element)  // does nothing if the element isn't in the table
    {
        T** link = &m_first[Link::Hash(element) & Mask()];
        while (*link && *link != element)
            link = &Link::Next(*link);
        if (!*link)
            return;
        *link = Link::Next(element);
        m_count--;
    }

    template <class Visit> void ForEach(Visit visitElement) const
    {
        for (T* first : m_first)
            for (T* element = first; element; element = Link::Next(element))
                visitElement(element);
    }

private:
    uint32_t Mask() const { return uint32_t(m_first.size()) - 1; }

    static void Append(std::vector<T*>& chains, T* element)
    {
        T** end = &chains[Link::Hash(element) & (chains.size() - 1)];
        while (*end)
            end = &Link::Next(*end);
        *end = element;
        Link::Next(element) = nullptr;
    }

    void Grow()
    try {
        std::vector<T*> more(2 * m_first.size());
        for (T* element : m_first)
            while (element) {
                T* const next = Link::Next(element);
                Append(more, element);
                element = next;
            }
        m_first.swap(more);
    } catch (const std::bad_alloc&) {  // not an error: the chains just become longer
    }

    std::vector<T*> m_first;  // the size is a power of two
    size_t m_count = 0;
};
