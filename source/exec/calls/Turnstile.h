// Who has a unit's data space. Callers take turns at it, mostly without its lock, while others wait for it, and a reset may
// stop any of them at any moment.
//
// The rule: each first writes what he does, then looks, behind a full fence, at what the others have written. Of two who
// meet, one always sees the other, and settles the matter under the lock.
//
//     who                   writes                     then looks whether
//     takes it              himself, as the caller     he, or anybody here, is being stopped
//     gives it back         that there is no caller    somebody waits or is being stopped: then he takes it again, and
//                                                      gives it back with the lock
//     waits, with the lock  himself, into the queue    nobody has it any more
//     stops a call, same    whose call it is           that caller has it
//     visits it, same       the go element, as caller  nothing: he has looked before whether anybody waits or is being stopped
//
// Who stops a unit passes that on to the units that it calls, for each of its clumps. A clump without a mark of its own works for
// the unit's next caller by then, and is left alone.
//
// The marks in the data space's clumps tell compiled code that it has to end. They are made for one caller, only once he
// is known to be inside. He may leave meanwhile; so the next one takes off what isn't meant for him before he runs the unit.
// Who is stopped bears his own mark before anybody asks whether he is inside.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/ExecQ.h"
#include <atomic>

class Turnstile {
public:
    explicit Turnstile(DSHeader* header) : m_header(header) {}

    // -- Any time

    bool TryEnter(QElement* caller) const  // false: somebody has it
    {
        QElement* nobody = nullptr;
        if (!std::atomic_ref(m_header->entry.caller).compare_exchange_strong(nobody, caller, std::memory_order_relaxed))
            return false;
        std::atomic_thread_fence(std::memory_order_seq_cst);
        m_header->running = 1;
        return true;
    }
    // After that: whether he has to settle it with the lock before he runs anything.
    bool HasToAsk(const QElement* caller) const { return IsStopping() || __atomic_load_n(&caller->isBeingStopped, __ATOMIC_RELAXED) == 1; }

    // False: somebody has come meanwhile, and the caller has the data space again.
    bool TryLeave(QElement* caller) const
    {
        m_header->running = 0;
        __atomic_store_n(&m_header->entry.caller, nullptr, __ATOMIC_RELEASE);
        std::atomic_thread_fence(std::memory_order_seq_cst);
        return !HasOthers() || !TryEnter(caller);
    }
    // Whether anybody but the caller has to do with the end of its turn.
    bool HasOthers() const { return m_header->entry.waitQueue->count || IsStopping(); }

    // -- With the lock

    bool HasToWait(QElement* caller) const;  // he is in the queue; false: he has the data space after all, and has left the queue
    bool IsInside(OrNull<const QElement*> caller) const
    {
        std::atomic_thread_fence(std::memory_order_seq_cst);
        return m_header->entry.caller == caller;
    }

    // For who works on the unit's data without running it: until EndVisit, with the same hold of the lock, nobody comes in. False: somebody
    // has the data space, or is about to.
    bool TryVisit() const
    {
        QElement* nobody = nullptr;
        return !HasOthers() && std::atomic_ref(m_header->entry.caller).compare_exchange_strong(nobody, &m_header->goElement);
    }
    void EndVisit() const { __atomic_store_n(&m_header->entry.caller, nullptr, __ATOMIC_RELEASE); }

    // Null stops whoever is inside, or comes next. False: the caller isn't inside any more, or works for somebody else, and nothing
    // has happened.
    bool Stop(OrNull<QElement*> caller) const;
    static bool WorksForNext(const QElement* caller);
    bool IsStopping(OrNull<const QElement*> caller) const;  // the marks are there, and meant for him
    void TakeOffMarks() const;
    void TakeOffOthersMarks(const QElement* caller) const
    {
        if (!IsMeant(caller))
            TakeOffMarks();
    }

private:
    bool IsStopping() const { return __atomic_load_n(&m_header->stoppedCaller, __ATOMIC_RELAXED); }
    bool IsMeant(const QElement* caller) const { return m_header->stoppedCaller == caller || m_header->stoppedCaller == Anybody(); }
    QElement* Anybody() const { return &m_header->entry.callee; }  // which calls nobody

    DSHeader* const m_header;
};
