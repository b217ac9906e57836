// What a connection still has to send, message by message. Any thread may add; whoever writes takes the first.
#pragma once
#include "core/threads/ThMutex.h"
#include <cstdint>
#include <memory>

class ConnWriteQueElm {
public:
    virtual ~ConnWriteQueElm() = default;
    ConnWriteQueElm(const ConnWriteQueElm&) = delete;
    ConnWriteQueElm& operator=(const ConnWriteQueElm&) = delete;

    virtual int32_t CurrentOpCode() const = 0;
    virtual bool ForChannel(uint32_t channel) const { return false; }
    virtual bool NeedToCheckDuplicate() const { return false; }
    // These are asked of a queued element about a newer one, under the queue's lock. Duplicate: one of both is enough, the
    // queued one unless *replaceOld becomes true.
    virtual bool IsDuplicate(const ConnWriteQueElm& newer, bool* replaceOld) const { return false; }
    // Whether this one has taken over what the newer one says. *err: what went wrong meanwhile.
    virtual bool Coalesce(ConnWriteQueElm& newer, MgErr* err) { return false; }

protected:
    ConnWriteQueElm() = default;

private:
    friend class ConnWriteQueue;
    ConnWriteQueElm* m_next = nullptr;
};

class ConnWriteQueue {
public:
    ConnWriteQueue();
    ~ConnWriteQueue();
    ConnWriteQueue(const ConnWriteQueue&) = delete;
    ConnWriteQueue& operator=(const ConnWriteQueue&) = delete;

    struct Options {
        bool checkDuplicates = true;
        bool atHead = false;  // before all that waits
    };
    // Takes the element in every case. False in *added: a queued one makes it redundant.
    MgErr Enqueue(std::unique_ptr<ConnWriteQueElm> element, Options options = {true, false}, bool* added = nullptr);
    std::unique_ptr<ConnWriteQueElm> Dequeue();  // null: empty
    // The first one that may go now, which is asked under the queue's lock. Null: none
    template <class MayGo> std::unique_ptr<ConnWriteQueElm> Dequeue(MayGo mayGo)
    {
        const ThMutexHolder holder(m_mutex);
        ConnWriteQueElm** link = &m_head;
        while (*link && !mayGo(**link))
            link = &(*link)->m_next;
        return std::unique_ptr<ConnWriteQueElm>(*link ? Unlink(link) : nullptr);
    }
    bool HasDuplicateOf(const ConnWriteQueElm& element) const;
    bool RemoveDuplicateOf(const ConnWriteQueElm& element);
    void RemoveForChannel(uint32_t channel);
    int32_t Count() const;

    template <class Matches> void RemoveIf(Matches matches)
    {
        Removed removed;
        const ThMutexHolder holder(m_mutex);
        for (ConnWriteQueElm** link = &m_head; *link;)
            matches(**link) ? removed.Add(Unlink(link)) : void(link = &(*link)->m_next);
    }

private:
    // Elements end without the lock: what they hold may take others.
    struct Removed {
        ConnWriteQueElm* first = nullptr;
        void Add(ConnWriteQueElm* element);
        ~Removed();
    };
    ConnWriteQueElm** FindDuplicateOf(const ConnWriteQueElm& element, bool* replaceOld);
    ConnWriteQueElm* Unlink(ConnWriteQueElm** link);
    void Link(ConnWriteQueElm** link, ConnWriteQueElm* element);

    ThMutex m_mutex = nullptr;  // without memory for one, the queue has no lock
    int32_t m_count = 0;
    ConnWriteQueElm* m_head = nullptr;
    ConnWriteQueElm* m_tail = nullptr;
};
