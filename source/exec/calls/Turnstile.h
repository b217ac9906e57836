// Controls which caller has a unit's data space. Callers take turns. Mostly they do so without the
// data space's lock, while other callers may be waiting, and a reset may stop any of them at any
// moment.
//
// The rule: each party first writes what it does. Then, after a full memory fence, it checks what
// the others have written. If two parties meet, at least one of them sees the other, and settles
// the matter with the lock held.
//
//     step                 writes                     then checks whether
//     take the data space  the caller                 the caller, or any other one here, is being stopped
//     give it back         that there is no caller    others wait or are being stopped; if so, takes it
//                                                     again, and gives it back with the lock held
//     wait *               the caller, in the queue   the data space has become free
//     stop a call *        the caller to be stopped   that caller has the data space
//     look into a clone    the mark of the caller     that caller may be inside or waiting; if so, stops the call
//     visit *              the go element, as caller  nothing: has checked before whether others wait or are
//                                                     being stopped
//     * with the lock held
//
// When a unit is stopped, the units that its clumps have called are stopped as well. A clump that
// isn't marked itself is already working for the unit's next caller, and isn't stopped.
//
// The marks in the data space's clumps tell compiled code that it has to end. They are meant for
// one caller, and are only set when that caller is known to have the data space. It may give the
// data space back meanwhile. So the next caller removes marks that aren't meant for it before it
// runs the unit. A caller that is to be stopped is marked itself before anything checks whether it
// has the data space.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/ExecQ.h"
#include <atomic>

class Turnstile {
public:
    explicit Turnstile(DSHeader* header) : m_header(header) {}

    // -- Without the lock

    bool TryEnter(QElement* caller) const  // false if another caller has it
    {
        QElement* nobody = nullptr;
        if (!std::atomic_ref(m_header->entry.caller).compare_exchange_strong(nobody, caller, std::memory_order_relaxed))
            return false;
        std::atomic_thread_fence(std::memory_order_seq_cst);
        m_header->running = 1;
        return true;
    }
    // Call after TryEnter. Whether the caller has to take the lock and check for a stop before it
    // runs anything.
    bool HasToAsk(const QElement* caller) const { return IsStopping() || __atomic_load_n(&caller->isBeingStopped, __ATOMIC_RELAXED); }

    // Returns false if another caller has arrived meanwhile; the present caller then still has the
    // data space.
    bool TryLeave(QElement* caller) const
    {
        __atomic_store_n(&m_header->running, uint8_t(0), __ATOMIC_RELEASE);
        __atomic_store_n(&m_header->entry.caller, nullptr, __ATOMIC_RELEASE);
        std::atomic_thread_fence(std::memory_order_seq_cst);
        return !HasOthers() || !TryEnter(caller);
    }
    // Whether the end of the caller's turn concerns any other caller.
    bool HasOthers() const { return m_header->entry.waitQueue->count || IsStopping(); }

    // -- With the lock held

    // Call when the caller is in the queue. Returns false if it has the data space after all; it
    // has left the queue then.
    bool HasToWait(QElement* caller) const;
    bool IsInside(OrNull<const QElement*> caller) const
    {
        std::atomic_thread_fence(std::memory_order_seq_cst);
        return m_header->entry.caller == caller;
    }

    // For code that works on the unit's data without running the unit. No caller can take the data
    // space until EndVisit, which must be called before the lock is released. Returns false if a
    // caller has the data space, or is about to take it.
    bool TryVisit() const
    {
        QElement* nobody = nullptr;
        return !HasOthers() && std::atomic_ref(m_header->entry.caller).compare_exchange_strong(nobody, &m_header->goElement);
    }
    void EndVisit() const { __atomic_store_n(&m_header->entry.caller, nullptr, __ATOMIC_RELEASE); }

    // Stops this caller's run of the unit. Null stops the caller that has the data space, or else
    // the next one. Returns false and does nothing if the caller no longer has the data space, or
    // works for another caller.
    bool Stop(OrNull<QElement*> caller) const;
    static bool WorksForNext(const QElement* caller);
    bool IsStopping(OrNull<const QElement*> caller) const;  // marks are set, and are meant for this caller
    void TakeOffMarks() const;
    void TakeOffOthersMarks(const QElement* caller) const
    {
        if (!IsMeant(caller))
            TakeOffMarks();
    }

private:
    bool IsStopping() const { return __atomic_load_n(&m_header->stoppedCaller, __ATOMIC_RELAXED); }
    bool IsMeant(const QElement* caller) const { return m_header->stoppedCaller == caller || m_header->stoppedCaller == Anybody(); }
    QElement* Anybody() const { return &m_header->entry.callee; }  // stands for any caller, since no data space calls itself

    DSHeader* const m_header;
};
