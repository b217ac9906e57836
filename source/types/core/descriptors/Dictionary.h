// Dictionaries of shared, immutable objects. Checking in an object returns the equal one that the dictionary already
// has, or else stores it. Equal types are therefore the same object and quick to compare. Any thread may call these
// functions.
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
    // Removes the objects that only the dictionary still refers to. This can make further objects unused: see
    // GarbageCollectDictionaries.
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

    // Returns the stored object that equals `element`, or null.
    Entry Find(const Element& element) const
    {
        const uint32_t hash = element.GetHashValue();
        std::lock_guard lock(m_mutex);
        return Search(hash, element);
    }

    // Sets `entry` to the stored object that equals it, or stores it if there is none. Returns kMemErr if memory is
    // short.
    [[nodiscard]] MgErr CheckIn(Entry& entry)
    try {
        const uint32_t hash = entry->GetHashValue();
        Entry replaced = entry;  // an element that loses its last reference is deleted outside the lock
        std::lock_guard lock(m_mutex);
        if (Entry found = Search(hash, *entry))
            entry = found;
        else
            m_table.emplace(hash, entry);
        return kNoErr;
    } catch (const std::bad_alloc&) {
        return kMemErr;
    }

    // Calls lookAtLosses while nothing can be removed from the dictionary. The number passed changes whenever objects
    // have been removed since the last call.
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
    // Returns whether there may be more to remove. This runs when memory is short, so it must not allocate: removed
    // objects are kept on the stack and released after the lock is free.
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
            // References are only given out under the lock, so an object with a single reference can't get another
            // one meanwhile.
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

// Returns the dictionary's instance that equals the attribute. The attribute itself belongs to its builder and is
// never stored; a copy is.
template <class Attribute> TDRefPtr<Attribute> CheckInAttribute(Dictionary<Attribute>& dictionary, const Attribute& attribute)
{
    if (TDRefPtr<Attribute> stored = dictionary.Find(attribute))
        return stored;
    TDRefPtr<Attribute> instance = attribute.CloneOrCheckOut();
    if (!instance || dictionary.CheckIn(instance))
        throw std::bad_alloc();  // returning null would mean that the type has no such attribute
    return instance;
}

class TDNameImp;
class TDTypedefImp;
class TDEnumImp;
class TDUnitsImp;
class TDImp;

// These dictionaries are never destroyed, because descriptors are used until the process ends.
Dictionary<TDImp>& GTDDictionary();
Dictionary<TDNameImp>& GNameDictionary();
Dictionary<TDTypedefImp>& GTypedefDictionary();
Dictionary<TDEnumImp>& GEnumDictionary();
Dictionary<TDUnitsImp>& GUnitsDictionary();

// Call these on the start-up thread, between the start and the stop of the type manager.
void RegisterDictionary(ITDDictionary* dictionaryToKeep);
void GarbageCollectDictionaries();  // repeats until no more objects become unused
void EmptyDictionaries();           // also forgets the registered dictionaries
