/*
 * Keeps outgoing messages in two linked lists, one of them for messages that pass others, and
 * numbers them so that First can merge both into one order. Link and Unlink keep the lists, both
 * indexes, the count and the bytes in step, and need the mutex held. Enqueue may drop the new
 * message or replace a queued one; Dequeue takes one out together with followers it absorbs.
 * Discarded elements go into a Removed, which is declared before the mutex holder so that it
 * deletes them after the unlock.
 */
#include "net/ConnWriteQueue.h"
#include "core/Types.h"
#include <new>
#include <utility>

ConnWriteQueue::ConnWriteQueue()
{
    if (ThMutexCreate(&m_mutex, "ConnWriteQueue"))
        throw std::bad_alloc();
}

ConnWriteQueue::~ConnWriteQueue()
{
    // Has to come before the mutex is destroyed, because RemoveIf locks it.
    RemoveIf([](const ConnWriteQueElm&) { return true; });
    ThMutexDestroy(m_mutex);
}

void ConnWriteQueue::Removed::Add(ConnWriteQueElm* element)
{
    // Reuses m_next, so that discarding allocates nothing. The element must already be out of its
    // list.
    element->m_next = first;
    first = element;
}

ConnWriteQueue::Removed::~Removed()
{
    while (ConnWriteQueElm* const element = first) {
        first = element->m_next;
        delete element;
    }
}

ConnWriteQueElm* ConnWriteQueue::Unlink(ConnWriteQueElm* element)
{
    List& list = ListOf(*element);
    (element->m_previous ? element->m_previous->m_next : list.head) = element->m_next;
    (element->m_next ? element->m_next->m_previous : list.tail) = element->m_previous;
    // Load and store needn't be one atomic step, because writers hold the mutex; the atomics serve
    // readers that don't.
    m_count.store(Count() - 1, std::memory_order_relaxed);
    m_bytes.store(Bytes() - element->PacketSize(), std::memory_order_relaxed);
    m_alike.Remove(element);
    m_ofChannels.Remove(element);
    return element;
}

void ConnWriteQueue::Link(ConnWriteQueElm* element, uint32_t keyOrNone, bool atHead)
{
    element->m_passesOthers = element->PassesOthers();
    // Turns grow from head to tail: two messages added at the tail and then one at the head get 1,
    // 2 and -1, and are taken in the order -1, 1, 2.
    element->m_turn = atHead ? --m_firstTurn : ++m_lastTurn;
    List& list = ListOf(*element);
    element->m_previous = atHead ? nullptr : list.tail;
    element->m_next = atHead ? list.head : nullptr;
    (element->m_previous ? element->m_previous->m_next : list.head) = element;
    (element->m_next ? element->m_next->m_previous : list.tail) = element;
    m_alike.Add(element, keyOrNone);
    m_ofChannels.Add(element, element->Channel());
    m_count.store(Count() + 1, std::memory_order_relaxed);
    m_bytes.store(Bytes() + element->PacketSize(), std::memory_order_relaxed);
}

// Returns null if there is no duplicate.
ConnWriteQueElm* ConnWriteQueue::FindDuplicateOf(const ConnWriteQueElm& element, uint32_t keyOrNone, bool* replaceOld)
{
    ConnWriteQueElm* each = keyOrNone ? m_alike.Bucket(keyOrNone) : nullptr;
    // Different keys can share a bucket, so the number is compared before IsDuplicate is asked.
    while (each && !(each->m_key.number == keyOrNone && each->IsDuplicate(element, replaceOld)))
        each = each->m_key.next;
    return each;
}

// Finds a queued message whose content the new one can take over. Used only if many messages wait, for a peer that reads too slowly. The
// latest message is tried first, because the new one is sent after all others.
ConnWriteQueElm* ConnWriteQueue::FindTakenOverBy(ConnWriteQueElm& element, uint32_t keyOrNone)
{
    constexpr int32_t kMany = 64;
    if (!keyOrNone || Count() < kMany)
        return nullptr;
    ConnWriteQueElm* each = m_alike.Bucket(keyOrNone);
    const auto isTakenOver = [&] {
        try {
            return element.TakesOver(*each);
        } catch (const std::bad_alloc&) {
            return false;
        }
    };
    while (each && !(each->m_key.number == keyOrNone && isTakenOver()))
        each = each->m_key.next;
    return each;
}

void ConnWriteQueue::Enqueue(std::unique_ptr<ConnWriteQueElm> element, Options options, OrNull<bool*> added)
{
    Removed removed;
    const uint32_t key = element->DuplicateKey();
    const ThMutexHolder holder(m_mutex);
    bool replaceOld = false;
    ConnWriteQueElm* const duplicate = options.checkDuplicates ? FindDuplicateOf(*element, key, &replaceOld) : nullptr;
    const bool isNeeded = !duplicate || replaceOld;
    if (added)
        *added = isNeeded;
    if (!isNeeded)
        return removed.Add(element.release());
    // The new message doesn't inherit the old one's place: it goes to the tail, or to the head
    // with atHead. Without checkDuplicates, nothing queued is replaced or taken over.
    if (ConnWriteQueElm* const old = duplicate || !options.checkDuplicates ? duplicate : FindTakenOverBy(*element, key))
        removed.Add(Unlink(old));
    Link(element.release(), key, options.atHead);
}

ConnWriteQueElm* ConnWriteQueue::First() const
{
    ConnWriteQueElm *const usual = m_lists[false].head, *const passing = m_lists[true].head;
    return usual && passing ? (usual->m_turn < passing->m_turn ? usual : passing) : usual ? usual : passing;
}

std::unique_ptr<ConnWriteQueElm> ConnWriteQueue::Dequeue(bool onlyPassing)
{
    Removed removed;
    const ThMutexHolder holder(m_mutex);
    ConnWriteQueElm* const element = onlyPassing ? m_lists[true].head : First();
    return std::unique_ptr<ConnWriteQueElm>(element ? TakeTurn(element, removed) : nullptr);
}

// Removes the message from the queue to send it, with the following ones if they fit into the same packet.
ConnWriteQueElm* ConnWriteQueue::TakeTurn(ConnWriteQueElm* element, Removed& removed)
{
    // Unlink moves element->m_next on, so this repeats until a follower is refused. Followers come
    // from the same list: if turns 1 and 3 are usual and 2 is passing, 3 may be merged into 1 and
    // so leave before 2.
    for (ConnWriteQueElm* next; (next = element->m_next) && element->Coalesce(*next);)
        removed.Add(Unlink(next));
    return Unlink(element);
}

void ConnWriteQueue::RemoveForChannel(uint32_t channel)
{
    Removed removed;
    const ThMutexHolder holder(m_mutex);
    for (ConnWriteQueElm *element = m_ofChannels.Bucket(channel), *next; element; element = next) {
        next = element->m_channel.next;
        // The bucket may also hold messages for other channels.
        if (element->ForChannel(channel))
            removed.Add(Unlink(element));
    }
}

int32_t ConnWriteQueue::Count() const { return m_count.load(std::memory_order_relaxed); }
