// Remembers which class an OM id was found to name. Comparing ids with every class of a manager takes long, and types are
// compared all the time.
//
// Reading takes no lock: entries stay where they are until the index ends. Whoever changes it holds the lock of the classes.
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

    OMClass* Find(const TDROMId& id) const  // null: not known here
    {
        const Buckets* const buckets = m_buckets.load(kThroughPointer);
        const Entry* const entry = buckets ? Search(*buckets, id.GetDAZuImpPtr().Get()) : nullptr;
        return entry ? entry->cls.load(kThroughPointer) : nullptr;
    }
    void Note(const TDROMId& id, OMClass* cls) noexcept;  // without memory it forgets
    void Forget(const OMClass* cls);

private:
    // The reference keeps the id's address from being taken by another one.
    struct Entry {
        const TDROMId id;
        std::atomic<OMClass*> cls;
        Entry* const next;
    };
    // What is reached through a pointer is never older than the pointer, on all our processors. An acquiring load would
    // cost more than the rest of the search.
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

    std::atomic<Buckets*> m_buckets = nullptr;  // made for the first entry
    uint32_t m_count = 0;
};
