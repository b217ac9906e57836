#include "net/ConnWriteQueue.h"

ConnWriteQueue::ConnWriteQueue() { (void)ThMutexCreate(&m_mutex, "ConnWriteQueue"); }

ConnWriteQueue::~ConnWriteQueue()
{
    RemoveIf([](const ConnWriteQueElm&) { return true; });
    ThMutexDestroy(m_mutex);
}

void ConnWriteQueue::Removed::Add(ConnWriteQueElm* element)
{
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

ConnWriteQueElm* ConnWriteQueue::Unlink(ConnWriteQueElm** link)
{
    ConnWriteQueElm* const element = *link;
    *link = element->m_next;
    if (m_tail == element) {
        m_tail = m_head;
        while (m_tail && m_tail->m_next)
            m_tail = m_tail->m_next;
    }
    --m_count;
    return element;
}

void ConnWriteQueue::Link(ConnWriteQueElm** link, ConnWriteQueElm* element)
{
    element->m_next = *link;
    *link = element;
    if (!element->m_next)
        m_tail = element;
    ++m_count;
}

// Null: there is none.
ConnWriteQueElm** ConnWriteQueue::FindDuplicateOf(const ConnWriteQueElm& element, bool* replaceOld)
{
    *replaceOld = false;
    for (ConnWriteQueElm** link = &m_head; *link; link = &(*link)->m_next)
        if ((*link)->IsDuplicate(element, replaceOld))
            return link;
    return nullptr;
}

MgErr ConnWriteQueue::Enqueue(std::unique_ptr<ConnWriteQueElm> element, Options options, bool* added)
{
    Removed removed;
    MgErr err = kNoErr;
    bool ignored;
    bool& isAdded = added ? *added : ignored;
    const ThMutexHolder holder(m_mutex);
    bool replaceOld = false;
    ConnWriteQueElm** const duplicate =
        options.checkDuplicates && element->NeedToCheckDuplicate() ? FindDuplicateOf(*element, &replaceOld) : nullptr;
    isAdded = !duplicate || replaceOld;
    if (!isAdded) {
        removed.Add(element.release());
        return kNoErr;
    }
    if (duplicate)
        removed.Add(Unlink(duplicate));
    if (!options.atHead && m_tail && m_tail->Coalesce(*element, &err))
        removed.Add(element.release());
    else
        Link(options.atHead || !m_tail ? &m_head : &m_tail->m_next, element.release());
    return err;
}

std::unique_ptr<ConnWriteQueElm> ConnWriteQueue::Dequeue()
{
    const ThMutexHolder holder(m_mutex);
    return std::unique_ptr<ConnWriteQueElm>(m_head ? Unlink(&m_head) : nullptr);
}

bool ConnWriteQueue::HasDuplicateOf(const ConnWriteQueElm& element) const
{
    bool replaceOld;
    const ThMutexHolder holder(m_mutex);
    return const_cast<ConnWriteQueue*>(this)->FindDuplicateOf(element, &replaceOld);
}

bool ConnWriteQueue::RemoveDuplicateOf(const ConnWriteQueElm& element)
{
    Removed removed;
    bool replaceOld;
    const ThMutexHolder holder(m_mutex);
    ConnWriteQueElm** const duplicate = FindDuplicateOf(element, &replaceOld);
    if (duplicate)
        removed.Add(Unlink(duplicate));
    return duplicate;
}

void ConnWriteQueue::RemoveForChannel(uint32_t channel)
{
    RemoveIf([&](const ConnWriteQueElm& element) { return element.ForChannel(channel); });
}

int32_t ConnWriteQueue::Count() const
{
    const ThMutexHolder holder(m_mutex);
    return m_count;
}
