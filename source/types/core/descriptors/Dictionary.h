// Dictionaries of shared, immutable objects. Checking an object in gives the equal one that its dictionary already
// holds, or stores it; so equal types are one object, and comparing them is cheap. Any thread may call.
#pragma once
#include "core/MgErr.h"
#include "core/threads/Lock.h"
#include "types/core/descriptors/TDRefPtr.h"
#include <new>
#include <span>
#include <unordered_map>

class ITDDictionary {
public:
    virtual uint32_t GetHashTableEntries() const = 0;
    // Lets go of what nothing but the dictionary uses any more. That may free others: see GarbageCollectDictionaries.
    virtual void DoGarbageCollection() = 0;
    virtual const char* GetName() const = 0;
    virtual void EmptyHashTable() = 0;

protected:
    ~ITDDictionary() = default;
};

template <class Element> class Dictionary : public ITDDictionary {
public:
    using Entry = TDRefPtr<Element>;

    explicit Dictionary(const char* nameToKeep) : m_name(nameToKeep) {}

    // The stored equal of the element, or null.
    Entry Find(const Element& element) const
    {
        const uint32_t hash = element.GetHashValue();
        std::lock_guard lock(m_mutex);
        return Search(hash, element);
    }

    // The entry becomes the stored equal of its element, or is stored. kMemErr: neither.
    [[nodiscard]] MgErr CheckIn(Entry& entry)
    try {
        const uint32_t hash = entry->GetHashValue();
        Entry replaced = entry;  // an element that loses its last reference ends outside the lock
        std::lock_guard lock(m_mutex);
        if (Entry found = Search(hash, *entry))
            entry = found;
        else
            m_table.emplace(hash, entry);
        return kNoErr;
    } catch (const std::bad_alloc&) {
        return kMemErr;
    }

    // Calls it with a number that is another one when anything has gone from the dictionary meanwhile.
    template <class Look> auto WhileNothingGoes(Look lookAtLosses) const  // lookAtLosses(uint32_t losses)
    {
        std::lock_guard lock(m_mutex);
        return lookAtLosses(m_losses);
    }

    uint32_t GetHashTableEntries() const override
    {
        std::lock_guard lock(m_mutex);
        return uint32_t(m_table.size());
    }

    void DoGarbageCollection() override
    {
        while (CollectSome()) {
        }
    }

    const char* GetName() const override { return m_name; }

    void EmptyHashTable() override
    {
        std::unordered_multimap<uint32_t, Entry> table;
        std::lock_guard lock(m_mutex);
        table.swap(m_table);
        m_losses++;
    }

private:
    // Whether there may be more. Memory is short when this is needed, so it takes none: what goes has to wait on the
    // stack until the lock is free.
    bool CollectSome()
    {
        Element* unused[256];
        const size_t count = TakeUnused(unused);
        for (size_t i = 0; i < count; i++)
            unused[i]->Release();
        return count == std::size(unused);
    }

    size_t TakeUnused(std::span<Element*> taken)
    {
        size_t count = 0;
        std::lock_guard lock(m_mutex);
        for (auto entry = m_table.begin(); entry != m_table.end() && count < taken.size();) {
            // References are only handed out under the lock: with one left, nobody can get another.
            const bool isUsed = entry->second->RefCount() > 1;
            if (!isUsed) {
                taken[count++] = entry->second.Get();
                entry->second->AddRef();
            }
            entry = isUsed ? std::next(entry) : m_table.erase(entry);
        }
        m_losses += count > 0;
        return count;
    }

    Entry Search(uint32_t hash, const Element& element) const
    {
        auto [first, last] = m_table.equal_range(hash);
        for (; first != last; ++first)
            if (first->second.Get() == &element || element.IsSameAs(*first->second))
                return first->second;
        return nullptr;
    }

    const char* m_name;
    mutable Lock<"type dictionary"> m_mutex;
    std::unordered_multimap<uint32_t, Entry> m_table;
    uint32_t m_losses = 1;
};

// The dictionary's instance that equals the attribute, which itself is never stored: it belongs to its builder.
template <class Attribute> TDRefPtr<Attribute> CheckInAttribute(Dictionary<Attribute>& dictionary, const Attribute& attribute)
{
    if (TDRefPtr<Attribute> stored = dictionary.Find(attribute))
        return stored;
    TDRefPtr<Attribute> instance = attribute.CloneOrCheckOut();
    if (!instance || dictionary.CheckIn(instance))
        throw std::bad_alloc();  // null would pass for a type that has no such attribute
    return instance;
}

class TDNameImp;
class TDTypedefImp;
class TDEnumImp;
class TDUnitsImp;
class TDImp;

// They are never destroyed: descriptors are used until the process ends.
Dictionary<TDImp>& GTDDictionary();
Dictionary<TDNameImp>& GNameDictionary();
Dictionary<TDTypedefImp>& GTypedefDictionary();
Dictionary<TDEnumImp>& GEnumDictionary();
Dictionary<TDUnitsImp>& GUnitsDictionary();

// Between the type manager's start and stop, on the start-up thread.
void RegisterDictionary(ITDDictionary* dictionaryToKeep);
void GarbageCollectDictionaries();  // until nothing more can go
void EmptyDictionaries();           // and forgets them
