/*
 * Files ids and their classes in a hash table that readers search without the lock. New entries go
 * to the front of a chain, and Forget only clears class pointers, so chains stay intact for
 * readers. A later Note fills a cleared entry again.
 */
#include "objects/OMClassIndex.h"
#include <new>

OMClassIndex::~OMClassIndex()
{
    const std::unique_ptr<Buckets> buckets(m_buckets.load());
    if (!buckets)
        return;
    for (Entry* entry : *buckets)
        while (entry) {
            // Deletes the entry at the end of this pass, after its next pointer was read.
            const std::unique_ptr<Entry> ends(entry);
            entry = entry->next;
        }
}

void OMClassIndex::Note(const TDROMId& id, OMClass* cls) noexcept
{
    const TDOMIdImp* const key = id.GetDAZuImpPtr().Get();
    // Such ids aren't kept: a writable one may change, and one with a context must not outlive the context.
    if (!key->IsCheckedIn() || key->HoldsContext())
        return;
    if (!m_buckets)
        m_buckets.store(new (std::nothrow) Buckets(), std::memory_order_release);
    if (!m_buckets)
        return;
    Buckets& buckets = *m_buckets;
    if (Entry* known = Search(buckets, key)) {
        known->cls = cls;
        return;
    }
    std::atomic<Entry*>& bucket = buckets[BucketOf(key)];
    // At 8192 entries new ids are no longer added, but known ones are still updated above.
    Entry* const entry = m_count < kMostEntries ? new (std::nothrow) Entry{id, cls, bucket} : nullptr;
    if (!entry)
        return;
    m_count++;
    // Stored last, with release order, so that readers find only finished entries.
    bucket.store(entry, std::memory_order_release);
}

void OMClassIndex::Forget(const OMClass* cls)
{
    if (!m_buckets)
        return;
    for (Entry* entry : *m_buckets.load())
        for (; entry; entry = entry->next)
            if (entry->cls == cls)
                entry->cls = nullptr;
}
