// Queues of clumps by priority: the run queue of each execution system, and queues of clumps that
// wait for a unit or a device.
#pragma once
#include "components/Forward.h"
#include "core/Types.h"
#include "exec/systems/EContext.h"
#include "exec/systems/QElement.h"
#include "exec/systems/Shared.h"
#include "platform/OutsideApi.h"

struct EContext;
struct PrEQ;

constexpr QuadChar kExecQTag = MakeQuadChar("EXEQ");
constexpr int32_t kExecQLevels = 5;

// The highest level is served first, and each level in the order of arrival.
struct alignas(64) ExecQ {
    struct List {
        QElement* head = nullptr;
        QElement* tail = nullptr;
    };
    QuadChar tag = kExecQTag;
    int32_t levels = kExecQLevels;
    Shared<int32_t> count = 0;
    // The highest level with a waiting clump, plus 1; 0 if the queue is empty. Without the lock,
    // the value is only a hint that a look is worthwhile. kAttention is added when occurrences have
    // fired and wait for a thread, but none was idle.
    Shared<int32_t> top = 0;
    static constexpr int32_t kAttention = 0x100;
    List lists[kExecQLevels];

    int32_t Top() const { return top & ~kAttention; }
};
static_assert(sizeof(ExecQ) == 64);

// Returns kArgErr unless levels is 1 to 5, and kMemErr if memory is exhausted.
[[nodiscard]] MgErr CreateExecQ(ExecQ** queue, int32_t levels);
void DisposeExecQ(OrNull<ExecQ*> queue);

// Call with the queue's lock held, or on a queue that no other thread uses. A clump's level is the
// priority of its data space.
void EnQUnprotected(ExecQ* queue, QElement* clump);
QElement* DeqUnprotected(ExecQ* queue);  // null if the queue is empty
// Takes the first clump that the filter accepts and that the synchronous run `run` needs. Filter 0
// and a null run accept any clump; IEditor::IsAcceptableFilterVal compares other filters with that
// of the clump's data space. Returns null if there is none.
QElement* DeqExecQFiltered(ExecQ* queue, uint32_t filter, OrNull<const QElement*> run = nullptr);
QElement* DeqInPlaceOfSubroutine(ExecQ* queue, uint32_t filter);  // takes a subroutine's clump only if there is no other
int32_t RemQUnprotected(ExecQ* queue, QElement* clump);           // returns 1 if the clump was in the queue
const QElement* FirstUnprotected(const ExecQ* queue);             // doesn't remove the clump; null if the queue is empty
// Whether the clump belongs to the run or, through any number of calls, to a unit that the run has
// called.
bool WorksFor(OrNull<const QElement*> clump, const QElement* run);
// Call when a clump yields. Returns the clump that should run instead, and puts the yielding one
// into the queue. If it returns null or the clump itself, the clump continues.
QElement* RequeueAndDeq(ExecQ* queue, QElement* clump, uint32_t filter, OrNull<const QElement*> run = nullptr);

// The clump is to run. Call before it stops looking busy in another way. It is due until a thread runs it.
inline void SetDue(QElement* clump, ElementDue due = kDueToRun)
{
    clump->timesDue++;
    __atomic_store_n(&clump->isDue, uint8_t(due), __ATOMIC_RELEASE);
}
inline void EndDue(QElement* clump) { __atomic_store_n(&clump->isDue, uint8_t(kNotDue), __ATOMIC_RELEASE); }

// Run queues. These functions take the queue's lock, and may be called on any thread.
void EnqESystemRunQ(PrEQ* system, QElement* clump);              // also wakes a thread
TEST_API int32_t RemESystemRunQ(PrEQ* system, QElement* clump);  // returns 1 if the clump was in the queue
extern "C" void EnQRunQ(QElement* clump) noexcept;               // queues the clump on the system that it belongs to
extern "C" void EnqPrRunQ(ESystemIndex systemIndex, QElement* clump) noexcept;
void SignalESystemThreads(PrEQ* system, bool all);  // wakes one waiting thread, or all of them

// Call on a thread of the system. Returns null if the context is no longer alive, or if the queue
// is empty and `wait` is 0.
QElement* DeqExecQ(PrEQ* system, Bool32 wait, EContext* runner);
QElement* YieldExecQ(PrEQ* system, QElement* clump, EContext* runner);  // returns the clump to run next
bool HasToRest(const EContext* runner);                                 // whether the thread replaced another one that has returned since
// Lets other threads take the clump in the context's `ready` field. Sleeping and waiting for an
// event do this themselves; call it before any other long wait.
void ReleaseReadyElement(EContext* runner);

extern int32_t gExecSystemCheckQElements;  // other than 0: clumps are checked before they are queued or removed
bool QEIsValid(const QElement* clump);     // whether the clump belongs to a live data space
