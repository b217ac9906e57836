// Counts the calls of compiled code that go through a reference, and decides whether another call
// may begin at once. Programs call by reference in loops, so such calls take no lock: each counts
// itself in one atomic word.
//
// - To begin a call, a thread adds one if the gate is open for the caller's application; otherwise
// it asks under gKQRefMutex.
// - To end a call, it subtracts one if the gate is open; otherwise it asks under gKQRefMutex,
// because this may be the last call.
// - To mark, move, reserve or delete the reference, or to decide by the count, it takes gKQRefMutex
// and closes the gate. The count can't change then. Afterwards it opens the gate again, if further
// calls are allowed.
//
// So a call that finds the gate closed learns the reason under the lock, and no call fails only
// because another thread examines the reference. Gates outlive references: an old refnum finds the
// generation of another reference in the word.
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

    // -- Call these at any time, without the lock.

    // Counts a call, and returns the data space in which it runs. caller is the caller's
    // application. Returns null if the gate is closed for it: ask under the lock then.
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
    static bool Leave(uint32_t ref)  // returns false if the gate is closed: ask under the lock then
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

    // -- Call these while holding gKQRefMutex.

    static CallGate* Make(uint32_t ref);  // returns a closed gate without calls, or null if there is no memory
    void End() { m_word = 0; }            // calls in progress find no gate when they end
    void Close() { m_word &= ~kOpen; }
    void Open(DataSpace* called, const JQContext* callers);

    // Call while the gate is closed. Returns false if no more calls can be counted.
    [[nodiscard]] bool AddCall() { return !IsFull(m_word) && ++m_word; }
    uint32_t EndCall() { return --m_word & kCount; }  // returns the number of calls that are left

private:
    // A cookie consists of its generation (upper bits) and its place in the jar. The word has the
    // generation in the same bits.
    static constexpr uint32_t kPlace = kMaxCookies - 1, kGeneration = ~kPlace;
    static constexpr uint32_t kOpen = kMaxCookies / 2, kCount = kOpen - 1;
    static constexpr uint32_t kPageGates = 1024;

    // A word contains the reference's generation, whether its gate is open, and the number of calls
    // in progress.
    static bool IsOpen(uint32_t word, uint32_t ref) { return (word & ~kCount) == ((ref & kGeneration) | kOpen); }
    static bool IsFull(uint32_t word) { return (word & kCount) == kCount; }
    static CallGate* Find(uint32_t ref)  // null if there has never been such a reference
    {
        CallGate* const page = LoadFirst(s_pages[(ref & kPlace) / kPageGates]);
        return page ? page + (ref & kPlace) % kPageGates : nullptr;
    }

    static CallGate s_first[kPageGates];  // most engines never need a second page
    static std::atomic<CallGate*> s_pages[kMaxCookies / kPageGates];

    std::atomic<uint32_t> m_word = 0;
    std::atomic<DataSpace*> m_dataSpace = nullptr;
    std::atomic<const JQContext*> m_context = nullptr;
    uint32_t m_unused = 0;  // makes the size a power of two, so that a gate's address is computed by a shift
};

// Call while holding gKQRefMutex. No call of the reference begins or ends while this object exists.
// Use one around each change of the application that may call the reference, or of the data space
// in which it runs.
class PausedCalls {
public:
    explicit PausedCalls(KQRef& ref);
    ~PausedCalls();  // calls can begin again, as the reference now allows
    PausedCalls(const PausedCalls&) = delete;
    PausedCalls& operator=(const PausedCalls&) = delete;

private:
    KQRef& m_ref;
};
