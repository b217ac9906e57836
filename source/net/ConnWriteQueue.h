// What a connection still has to send, message by message. Any thread may add; whoever writes takes the first.
#pragma once
#include "core/threads/ThMutex.h"
#include <array>
#include <atomic>
#include <cstdint>
#include <memory>

class ConnWriteQueElm {
public:
    virtual ~ConnWriteQueElm() = default;
    ConnWriteQueElm(const ConnWriteQueElm&) = delete;
    ConnWriteQueElm& operator=(const ConnWriteQueElm&) = delete;

    virtual int32_t CurrentOpCode() const = 0;
    virtual bool ForChannel(uint32_t channel) const { return false; }
    // Elements that could be duplicates have the same key, so that a new one isn't compared with all that wait. 0: it has none.
    virtual uint32_t DuplicateKey() const { return 0; }
    // Asked of a queued element about a newer one, under the queue's lock. Duplicate: one of both is enough, the queued one unless
    // *replaceOld becomes true.
    virtual bool IsDuplicate(const ConnWriteQueElm& newer, bool* replaceOld) const { return false; }
    // Asked of the element whose turn has come, under the same lock: whether it has taken over what the next one says.
    virtual bool Coalesce(ConnWriteQueElm& next) { return false; }

protected:
    ConnWriteQueElm() = default;

private:
    friend class ConnWriteQueue;
    ConnWriteQueElm *m_next = nullptr, *m_previous = nullptr;
    ConnWriteQueElm* m_nextAlike = nullptr;  // in the bucket of its key
    uint32_t m_key = 0;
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
    void Enqueue(std::unique_ptr<ConnWriteQueElm> element, Options options = {true, false}, bool* added = nullptr);
    std::unique_ptr<ConnWriteQueElm> Dequeue()  // null: empty
    {
        return Dequeue([](const ConnWriteQueElm&) { return true; });
    }
    // The first one that may go now, which is asked under the queue's lock. Null: none
    template <class MayGo> std::unique_ptr<ConnWriteQueElm> Dequeue(MayGo mayGo)
    {
        Removed removed;
        const ThMutexHolder holder(m_mutex);
        ConnWriteQueElm* element = m_head;
        while (element && !mayGo(*element))
            element = element->m_next;
        return std::unique_ptr<ConnWriteQueElm>(element ? TakeTurn(element, removed) : nullptr);
    }
    void RemoveForChannel(uint32_t channel);
    int32_t Count() const;
    bool IsEmpty() const { return !m_count.load(std::memory_order_relaxed); }

    template <class Matches> void RemoveIf(Matches matches)
    {
        Removed removed;
        const ThMutexHolder holder(m_mutex);
        for (ConnWriteQueElm *element = m_head, *next; element; element = next) {
            next = element->m_next;
            if (matches(*element))
                removed.Add(Unlink(element));
        }
    }

private:
    // Elements end without the lock: what they hold may take others.
    struct Removed {
        ConnWriteQueElm* first = nullptr;
        void Add(ConnWriteQueElm* element);
        ~Removed();
    };
    ConnWriteQueElm*& Bucket(uint32_t key) { return m_alike[key % m_alike.size()]; }
    ConnWriteQueElm* FindDuplicateOf(const ConnWriteQueElm& element, uint32_t key, bool* replaceOld);
    ConnWriteQueElm* Unlink(ConnWriteQueElm* element);
    void Link(ConnWriteQueElm* element, uint32_t key, bool atHead);
    ConnWriteQueElm* TakeTurn(ConnWriteQueElm* element, Removed& removed);

    ThMutex m_mutex = nullptr;
    std::atomic<int32_t> m_count = 0;  // changed under the mutex
    ConnWriteQueElm* m_head = nullptr;
    ConnWriteQueElm* m_tail = nullptr;
    std::array<ConnWriteQueElm*, 1024> m_alike{};
};
