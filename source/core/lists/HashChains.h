// Elements by their hash, in chains that run through the elements themselves: a search touches nothing else, and neither
// adding nor removing one can fail. Not locked, and the elements belong to others.
#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

// Link: static T*& Next(T*) gives the element's place for the chain, and static uint32_t Hash(const T*) its hash, which
// stays the same while it is in here.
template <class T, class Link> class HashChains {
public:
    HashChains() : m_first(64) {}

    // The first that matches, of those with the hash, in the order in which they were added; null: none.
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

    void Remove(T* element)  // does nothing when it isn't here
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
    } catch (const std::bad_alloc&) {  // longer chains will do
    }

    std::vector<T*> m_first;  // as many as a power of two
    size_t m_count = 0;
};
