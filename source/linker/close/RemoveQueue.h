// The queue of link objects that a close operation removes, highest priority first.
#pragma once
#include "linker/graph/LinkObj.h"
#include <vector>

class LinkObjQueue {
public:
    LinkObjQueue() = default;
    ~LinkObjQueue();
    LinkObjQueue(const LinkObjQueue&) = delete;
    LinkObjQueue& operator=(const LinkObjQueue&) = delete;

    void Push(LinkObj* object);  // throws std::bad_alloc; the object is then not in the queue
    LinkObj* Pop();              // null: the queue is empty. The returned object may now be removed
    // Empties the queue. The objects, in the order of Pop, still count as queued, and pushing them again can't fail.
    std::vector<LinkObj*> TakeAll();
    bool Empty() const { return m_heap.empty(); }

private:
    static bool GoesLater(LinkObj* a, LinkObj* b);

    std::vector<LinkObj*> m_heap;
};

// Flags that may remain set after a pass has marked objects.
constexpr uint64_t kObjBroadcastFlags_MASK = kObjRemoveTested | kObjBeingRemoved | kObjNeedsRemove;
