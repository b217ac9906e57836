// The link objects that a close operation removes, highest priority first.
#pragma once
#include "linker/graph/LinkObj.h"
#include <vector>

class LinkObjQueue {
public:
    LinkObjQueue() = default;
    ~LinkObjQueue();
    LinkObjQueue(const LinkObjQueue&) = delete;
    LinkObjQueue& operator=(const LinkObjQueue&) = delete;

    void Push(LinkObj* object);  // throws std::bad_alloc; then it is not in the queue
    LinkObj* Pop();              // null: empty. The object may be removed now
    std::vector<LinkObj*> TakeAll();  // in the order of Pop; they still count as queued, and Push takes them back without fail
    bool Empty() const { return m_heap.empty(); }

private:
    static bool GoesLater(LinkObj* a, LinkObj* b);

    std::vector<LinkObj*> m_heap;
};

// What the marks of one pass leave behind.
constexpr uint64_t kObjBroadcastFlags_MASK = kObjRemoveTested | kObjBeingRemoved | kObjNeedsRemove;
