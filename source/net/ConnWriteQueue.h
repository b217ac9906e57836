// What a connection still has to send, message by message. Any thread may add; whoever writes takes the first.
#pragma once
#include "core/Types.h"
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
    // The only channel of which that may be true, so that not all that wait are asked when one closes. 0: none
    virtual uint32_t Channel() const { return 0; }
    // Elements that could be duplicates have the same key, so that a new one isn't compared with all that wait. 0: it has none.
    virtual uint32_t DuplicateKey() const { return 0; }
    // Whether it goes also while the peer is to get nothing else. Always the same answer.
    virtual bool PassesOthers() const { return false; }
    // Asked of a queued element about a newer one, under the queue's lock. Duplicate: one of both is enough, the queued one unless
    // *replaceOld becomes true.
    virtual bool IsDuplicate(const ConnWriteQueElm& newer, bool* replaceOld) const { return false; }
    // Asked of a newer element when many wait: whether it also tells, from now on, what the queued one would have told. std::bad_alloc: it doesn't
    virtual bool TakesOver(const ConnWriteQueElm& queued) { return false; }
    // Asked of the element whose turn has come, under the same lock: whether it has taken over what the next one says.
    virtual bool Coalesce(ConnWriteQueElm& next) { return false; }

protected:
    ConnWriteQueElm() = default;

private:
    friend class ConnWriteQueue;
    ConnWriteQueElm *m_next = nullptr, *m_previous = nullptr;
    struct Mark {
        uint32_t number = 0;              // 0: it is in no bucket
        ConnWriteQueElm *next = nullptr, *previous = nullptr;  // in the same bucket
    };
    Mark m_key, m_channel;
    bool m_passesOthers = false;
    int64_t m_turn = 0;  // among all that wait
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
    void Enqueue(std::unique_ptr<ConnWriteQueElm> element, Options options = {true, false}, OrNull<bool*> added = nullptr);
    // The first one, or with onlyPassing the first that passes others. Null: there is none
    std::unique_ptr<ConnWriteQueElm> Dequeue(bool onlyPassing = false);
    void RemoveForChannel(uint32_t channel);
    int32_t Count() const;
    bool IsEmpty() const { return !m_count.load(std::memory_order_relaxed); }

    template <class Matches> void RemoveIf(Matches matches)  // matches(ConnWriteQueElm&)
    {
        Removed removed;
        const ThMutexHolder holder(m_mutex);
        for (const List& list : m_lists)
            for (ConnWriteQueElm *element = list.head, *next; element; element = next) {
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
    struct List {
        ConnWriteQueElm *head = nullptr, *tail = nullptr;
    };
    List& ListOf(const ConnWriteQueElm& element) { return m_lists[element.m_passesOthers]; }
    ConnWriteQueElm* First() const;

    // Those that wait, by one of their marks. In each bucket the latest comes first.
    template <ConnWriteQueElm::Mark ConnWriteQueElm::*mark> class Index {
    public:
        ConnWriteQueElm*& Bucket(uint32_t number) { return m_buckets[(number * 0x9E3779B1u) >> 22]; }
        void Add(ConnWriteQueElm* element, uint32_t numberOrNone)
        {
            ConnWriteQueElm* const next = numberOrNone ? Bucket(numberOrNone) : nullptr;
            element->*mark = {numberOrNone, next, nullptr};
            if (next)
                (next->*mark).previous = element;
            if (numberOrNone)
                Bucket(numberOrNone) = element;
        }
        void Remove(const ConnWriteQueElm* element)  // thousands may be about one unit
        {
            const ConnWriteQueElm::Mark& own = element->*mark;
            if (own.next)
                (own.next->*mark).previous = own.previous;
            if (own.previous)
                (own.previous->*mark).next = own.next;
            else if (own.number)
                Bucket(own.number) = own.next;
        }

    private:
        std::array<ConnWriteQueElm*, 1024> m_buckets{};
    };

    ConnWriteQueElm* FindTakenOverBy(ConnWriteQueElm& element, uint32_t keyOrNone);
    ConnWriteQueElm* FindDuplicateOf(const ConnWriteQueElm& element, uint32_t keyOrNone, bool* replaceOld);
    ConnWriteQueElm* Unlink(ConnWriteQueElm* element);
    void Link(ConnWriteQueElm* element, uint32_t keyOrNone, bool atHead);
    ConnWriteQueElm* TakeTurn(ConnWriteQueElm* element, Removed& removed);

    ThMutex m_mutex = nullptr;
    std::atomic<int32_t> m_count = 0;  // changed under the mutex
    std::array<List, 2> m_lists;  // those that pass others are in the second: nobody looks for them among thousands
    int64_t m_firstTurn = 0, m_lastTurn = 0;
    Index<&ConnWriteQueElm::m_key> m_alike;
    Index<&ConnWriteQueElm::m_channel> m_ofChannels;
};
