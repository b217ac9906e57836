// Remembers the class of each OM id that was looked up. Types are compared all the time, and comparing an id with
// all classes of a manager is slow.
//
// Reading takes no lock, because entries are only deleted with the index. Hold the lock of the classes to change
// it.
#pragma once
#include "types/kinds/refnums/TDOMId.h"
#include <array>
#include <atomic>
#include <memory>

class OMClass;

class OMClassIndex {
public:
    OMClassIndex() = default;
    OMClassIndex(const OMClassIndex&) = delete;
    OMClassIndex& operator=(const OMClassIndex&) = delete;
    ~OMClassIndex();

    OMClass* Find(const TDROMId& id) const  // null if the id isn't known here
    {
        const Buckets* const buckets = m_buckets.load(kThroughPointer);
        const Entry* const entry = buckets ? Search(*buckets, id.GetDAZuImpPtr().Get()) : nullptr;
        return entry ? entry->cls.load(kThroughPointer) : nullptr;
    }
    void Note(const TDROMId& id, OMClass* cls) noexcept;  // if memory runs out it remembers nothing
    void Forget(const OMClass* cls);

private:
    // The entry holds a reference to the id, so that no other id can get the same address.
    struct Entry {
        const TDROMId id;
        std::atomic<OMClass*> cls;
        Entry* const next;
    };
    // On all our processors, data reached through a pointer are at least as new as the pointer. An acquiring load
    // would cost more than the rest of the search.
    static constexpr std::memory_order kThroughPointer = std::memory_order_relaxed;
    static constexpr uint32_t kBuckets = 1024;
    static constexpr uint32_t kMostEntries = 8 * kBuckets;
    using Buckets = std::array<std::atomic<Entry*>, kBuckets>;

    static uint32_t BucketOf(const TDOMIdImp* id) { return uint32_t(reinterpret_cast<uintptr_t>(id)) * 0x9E3779B1u >> 22; }
    static Entry* Search(const Buckets& buckets, const TDOMIdImp* id)
    {
        Entry* entry = buckets[BucketOf(id)].load(kThroughPointer);
        while (entry && entry->id.GetDAZuImpPtr().Get() != id)
            entry = entry->next;
        return entry;
    }

    std::atomic<Buckets*> m_buckets = nullptr;  // made with the first entry
    uint32_t m_count = 0;
};
