// How many calls of compiled code go through a reference, and whether another one may begin at once. Programs call by reference in
// loops, so such calls take no lock: each counts itself in one word, and everybody else goes by that word, too.
//
//     who                                      does
//     begins a call                            one more, if the gate is open for his application; else he asks under gKQRefMutex
//     ends one                                 one less, if the gate is open; else he asks under gKQRefMutex, for he may be the last
//     marks, moves, reserves or ends the       takes gKQRefMutex and closes the gate: from then on the count stands still, and he
//     reference, or decides by the count       goes by it. At the end he opens the gate again, if there may be further calls
//
// So who finds the gate closed learns why under the lock, and no call gets an error only because somebody looks at the reference.
// The words outlive the references: an old refnum finds another generation there.
#pragma once
#include "core/lists/CookieJar.h"
#include "core/threads/Atomic.h"
#include <atomic>

class DataSpace;
class JQContext;
struct KQRef;

class CallGate {
public:
    constexpr CallGate() = default;

    // -- Any time, without the lock

    // Null: ask with the lock. Else the call has been counted, and the caller, whose application is given, runs there.
    static DataSpace* Enter(uint32_t ref, OrNull<const JQContext*> caller)
    {
        CallGate* const gate = Find(ref);
        if (!gate)
            return nullptr;
        uint32_t word = LoadFirst(gate->m_word);
        do {
            if (!IsOpen(word, ref) || IsFull(word) || gate->m_context.load(std::memory_order_relaxed) != caller)
                return nullptr;
        } while (!gate->m_word.compare_exchange_weak(word, word + 1, std::memory_order_relaxed));
        std::atomic_thread_fence(std::memory_order_acquire);  // the reference may have moved while the count stayed the same
        return gate->m_dataSpace.load(std::memory_order_relaxed);
    }
    static bool Leave(uint32_t ref)  // false: ask with the lock
    {
        CallGate* const gate = Find(ref);
        if (!gate)
            return false;
        std::atomic_thread_fence(std::memory_order_release);
        uint32_t word = gate->m_word.load(std::memory_order_relaxed);
        do {
            if (!IsOpen(word, ref) || !(word & kCount))
                return false;
        } while (!gate->m_word.compare_exchange_weak(word, word - 1, std::memory_order_relaxed));
        return true;
    }
    uint32_t Calls() const { return m_word & kCount; }

    // -- With gKQRefMutex

    static CallGate* Make(uint32_t ref);  // closed, without calls. Null: no memory
    void End() { m_word = 0; }            // the calls that are under way find nothing when they end
    void Close() { m_word &= ~kOpen; }
    void Open(DataSpace* called, const JQContext* callers);

    // While it is closed. False: there are as many as can be counted.
    [[nodiscard]] bool AddCall() { return !IsFull(m_word) && ++m_word; }
    uint32_t EndCall() { return --m_word & kCount; }  // how many are left

private:
    // The generation stands where cookies have it; below it they have their place in the jar.
    static constexpr uint32_t kPlace = kMaxCookies - 1, kGeneration = ~kPlace;
    static constexpr uint32_t kOpen = kMaxCookies / 2, kCount = kOpen - 1;
    static constexpr uint32_t kPageGates = 1024;

    // word: the reference's generation, whether its gate is open, and how many calls are under way.
    static bool IsOpen(uint32_t word, uint32_t ref) { return (word & ~kCount) == ((ref & kGeneration) | kOpen); }
    static bool IsFull(uint32_t word) { return (word & kCount) == kCount; }
    static CallGate* Find(uint32_t ref)  // null: there has never been a reference
    {
        CallGate* const page = LoadFirst(s_pages[(ref & kPlace) / kPageGates]);
        return page ? page + (ref & kPlace) % kPageGates : nullptr;
    }

    static CallGate s_first[kPageGates];  // hardly anybody has more
    static std::atomic<CallGate*> s_pages[kMaxCookies / kPageGates];

    std::atomic<uint32_t> m_word = 0;
    std::atomic<DataSpace*> m_dataSpace = nullptr;
    std::atomic<const JQContext*> m_context = nullptr;
    uint32_t m_unused = 0;  // so that its place is a shift away
};

// Under gKQRefMutex: while it lives no call of the reference begins or ends. Whoever changes by whom it may be called, or where, does so
// within one.
class PausedCalls {
public:
    explicit PausedCalls(KQRef& ref);
    ~PausedCalls();  // they go on as the reference is now
    PausedCalls(const PausedCalls&) = delete;
    PausedCalls& operator=(const PausedCalls&) = delete;

private:
    KQRef& m_ref;
};
