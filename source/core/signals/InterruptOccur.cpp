#include "core/signals/OccurrenceState.h"

// Each slot holds an occurrence, or 0. A slot is a single word, so no thread ever sees it half written.
static std::atomic<uint32_t> gInterruptRing[1023];
static constexpr uint32_t kNearlyFull = 1013;
static std::atomic<bool> gInterruptsPending;
static std::atomic<CountDownResetProc> gResetCountDown;

void SetResetCountDownRegCallback(OrNull<CountDownResetProc> proc) { gResetCountDown = proc; }

MgErr InterruptSafeOccur(uint32_t occurrence)
{
    if (!gOccurJar.IsValid())
        return kNoErr;
    for (uint32_t slot = 0; slot < std::size(gInterruptRing); slot++) {
        uint32_t held = 0;
        if (!gInterruptRing[slot].compare_exchange_strong(held, occurrence) && held != occurrence)
            continue;
        gInterruptsPending = true;
        CountDownResetProc reset = gResetCountDown;
        if (slot >= kNearlyFull && reset)
            reset();
        return kNoErr;
    }
    return kOccurRingFullErr;
}

[[gnu::noinline]] static void DrainInterruptRing()
{
    while (gInterruptsPending.exchange(false))
        for (auto& slot : gInterruptRing)
            if (uint32_t occurrence = slot.exchange(0))
                (void)Occur(occurrence);  // the occurrence may have been deleted by now
}

int32_t OccurrencesPending(int32_t group)
{
    return gInterruptsPending.load(std::memory_order_relaxed) || gOccState.groups[group].HasFired();
}

void ProcessOccurrences(int32_t group)
{
    if (!gOccurJar.IsValid())
        return;
    if (gInterruptsPending.load(std::memory_order_relaxed)) [[unlikely]]
        DrainInterruptRing();
    DispatchFiredHandlers(group);
}

void ProcessThreadOccurrences() { ProcessOccurrences(CallersGroup()); }
