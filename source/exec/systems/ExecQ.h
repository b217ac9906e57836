// Queues of clumps by priority: the run queue of an execution system, and queues of clumps that wait their turn
// for a unit or a device.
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

// Each level is served in the order of arrival, the highest first.
struct alignas(64) ExecQ {
    struct List {
        QElement* head = nullptr;
        QElement* tail = nullptr;
    };
    QuadChar tag = kExecQTag;
    int32_t levels = kExecQLevels;
    Shared<int32_t> count = 0;
    // The highest waiting level + 1; 0: none. Read without the lock it is a hint when to look, and no more.
    // kAttention is higher than every level: fired occurrences wait for a thread, and none was idle.
    Shared<int32_t> top = 0;
    static constexpr int32_t kAttention = 0x100;
    List lists[kExecQLevels];

    int32_t Top() const { return top & ~kAttention; }
};
static_assert(sizeof(ExecQ) == 64);

[[nodiscard]] MgErr CreateExecQ(ExecQ** queue, int32_t levels);  // kArgErr: not 1 to 5 levels. kMemErr
void DisposeExecQ(OrNull<ExecQ*> queue);

// For whoever holds the queue's lock, or owns the queue alone. A clump's level is its data space's priority.
void EnQUnprotected(ExecQ* queue, QElement* clump);
QElement* DeqUnprotected(ExecQ* queue);                      // null: empty
// The first that the filter accepts, and that works for the clump of a synchronous run; 0 and null: as above.
QElement* DeqExecQFiltered(ExecQ* queue, ClumpFilter filter, OrNull<const QElement*> run = nullptr);
QElement* DeqInPlaceOfSubroutine(ExecQ* queue, ClumpFilter filter);  // another subroutine's only if there is nothing else
int32_t RemQUnprotected(ExecQ* queue, QElement* clump);  // 1: it was there
const QElement* FirstUnprotected(const ExecQ* queue);        // which stays there; null: empty
bool WorksFor(OrNull<const QElement*> clump, const QElement* run);  // whoever has called a unit waits while any of its clumps is queued
// Takes what should run instead of a yielding clump, and puts that one in. Null, or the clump itself: it runs on.
QElement* RequeueAndDeq(ExecQ* queue, QElement* clump, ClumpFilter filter, OrNull<const QElement*> run = nullptr);

// Run queues. These take the queue's lock, and any thread may call them.
void EnqESystemRunQ(PrEQ* system, QElement* clump);        // and wakes a thread
TEST_API int32_t RemESystemRunQ(PrEQ* system, QElement* clump);     // 1: it was ready to run, and isn't any more
extern "C" void EnQRunQ(QElement* clump) noexcept;                  // on the system that the clump belongs to
extern "C" void EnqPrRunQ(ESystemIndex systemIndex, QElement* clump) noexcept;
void SignalESystemThreads(PrEQ* system, bool all);           // one that waits, or all

// For a thread of the system. Null: the context is no longer alive, or the queue is empty and there is no waiting.
QElement* DeqExecQ(PrEQ* system, Bool32 wait, EContext* runner);
QElement* YieldExecQ(PrEQ* system, QElement* clump, EContext* runner);  // what to run next
bool HasToRest(const EContext* runner);  // the thread has stood in for one that is back
// Hands the clump that only the context's thread would take to the others, too. Threads that sleep or wait for an
// event do so by themselves; before other long waits, call it.
void ReleaseReadyElement(EContext* runner);

extern int32_t gExecSystemCheckQElements;  // other than 0: clumps are checked before they are queued or removed
bool QEIsValid(const QElement* clump);   // it belongs to a live data space
