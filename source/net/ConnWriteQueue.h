// The messages that a connection still has to send. Any thread may add one; the thread that writes takes the first.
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
    // Returns the only channel for which ForChannel may be true, or 0 if there is none. So closing a channel needn't
    // search the whole queue.
    virtual uint32_t Channel() const { return 0; }
    // Elements that can be duplicates of each other have the same key, so that a new one isn't compared with the
    // whole queue. 0: it has no duplicates.
    virtual uint32_t DuplicateKey() const { return 0; }
    // Returns true if it is sent even while other messages to the peer are held back. The answer must never change.
    virtual bool PassesOthers() const { return false; }
    // Returns how much memory its packet takes while it is queued; 0 if the packet is only made when it is sent. The answer must never change.
    virtual uint32_t PacketSize() const { return 0; }
    // Called for a queued element, with the queue's lock held. Returns true if only one of the two is needed: the queued one, unless
    // *replaceOld is set to true.
    virtual bool IsDuplicate(const ConnWriteQueElm& newer, bool* replaceOld) const { return false; }
    // Called for a newer element when many are queued. Returns true if it has taken over the queued one's content, so that that one can
    // be removed. If it throws std::bad_alloc, it hasn't.
    virtual bool TakesOver(const ConnWriteQueElm& queued) { return false; }
    // Called for the element that is to be sent, with the queue's lock held. Returns true if it has taken over the next one's content.
    virtual bool Coalesce(ConnWriteQueElm& next) { return false; }

protected:
    ConnWriteQueElm() = default;

private:
    friend class ConnWriteQueue;
    ConnWriteQueElm *m_next = nullptr, *m_previous = nullptr;
    struct Mark {
        uint32_t number = 0;              // 0: not in any bucket
        ConnWriteQueElm *next = nullptr, *previous = nullptr;  // neighbours in the same bucket
    };
    Mark m_key, m_channel;
    bool m_passesOthers = false;
    int64_t m_turn = 0;  // its position in the queue
};

class ConnWriteQueue {
public:
    ConnWriteQueue();
    ~ConnWriteQueue();
    ConnWriteQueue(const ConnWriteQueue&) = delete;
    ConnWriteQueue& operator=(const ConnWriteQueue&) = delete;

    struct Options {
        bool checkDuplicates = true;
        bool atHead = false;  // before all queued elements
    };
    // Takes the element in every case. *added is false if a queued element makes it redundant.
    void Enqueue(std::unique_ptr<ConnWriteQueElm> element, Options options = {true, false}, OrNull<bool*> added = nullptr);
    // Returns the first element, or with onlyPassing the first for which PassesOthers is true. Returns null if there
    // is none.
    std::unique_ptr<ConnWriteQueElm> Dequeue(bool onlyPassing = false);
    void RemoveForChannel(uint32_t channel);
    int32_t Count() const;
    uint32_t Bytes() const { return m_bytes.load(std::memory_order_relaxed); }  // of the queued packets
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
    // Deletes elements after the lock has been released: what they own may take other locks.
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

    // Finds queued elements by one of their marks. Each bucket begins with the latest element.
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
        void Remove(const ConnWriteQueElm* element)  // takes constant time: thousands may be about one unit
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
    std::atomic<int32_t> m_count = 0;   // changed under the mutex
    std::atomic<uint32_t> m_bytes = 0;  // likewise
    // Elements with PassesOthers are in the second list, so that they needn't be searched for among thousands.
    std::array<List, 2> m_lists;
    int64_t m_firstTurn = 0, m_lastTurn = 0;
    Index<&ConnWriteQueElm::m_key> m_alike;
    Index<&ConnWriteQueElm::m_channel> m_ofChannels;
};
