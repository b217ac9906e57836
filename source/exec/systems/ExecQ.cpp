/*
 * Waiting clumps form singly linked lists, one per priority level, chained through the link field
 * of the clumps themselves, so queuing allocates nothing. Append and Unlink make all the changes
 * to these lists and keep `count` and `top` in step with them. Removal runs through TakeFirst,
 * which searches one level in order of arrival, and TakeHighest, which tries the levels downwards;
 * callers vary only the test that a clump must pass. Since a clump has one link field, it can wait
 * in one queue at a time.
 */
#include "exec/systems/ExecQ.h"
#include "core/DebugStream.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/ESysImports.h"
#include "exec/systems/ExecThreadLoop.h"
#include <algorithm>
#include <new>
#include <utility>

int32_t gExecSystemCheckQElements;

bool QEIsValid(const QElement* clump)
{
    const DSHeader* dataSpace = clump->dataSpace;
    // The tag is compared before the other fields of the data space are used. The index must then
    // lead back to this same address, so a copy of a clump fails although its fields look right.
    // Index 0 fails too, because QEFromIdx returns null for it.
    return dataSpace && dataSpace->tag == kDSHeaderTag && clump->index < dataSpace->clumpCount + kQEFirstClump &&
           QEFromIdx(clump->dataSpace, clump->index) == clump;
}

MgErr CreateExecQ(ExecQ** queue, int32_t levels)
{
    *queue = nullptr;
    if (levels < 1 || levels > kExecQLevels)
        return kArgErr;
    *queue = new (std::nothrow) ExecQ;
    if (!*queue)
        return kMemErr;
    (*queue)->levels = levels;
    return kNoErr;
}

void DisposeExecQ(OrNull<ExecQ*> queue) { delete queue; }

static int32_t LevelOf(const ExecQ* queue, const QElement* clump)
{
    // Priorities above the queue's range share its highest level: with 3 levels, priority 4 goes
    // to level 2.
    return std::min<int32_t>(clump->dataSpace->lookupPriority, queue->levels - 1);
}

static void SetTop(ExecQ* queue, int32_t top)
{
    // Keeps the attention flag, which shares the word: 0x103 with a new top of 2 becomes 0x102.
    queue->top = top | (queue->top & ExecQ::kAttention);
}

static void FindTop(ExecQ* queue)
{
    int32_t level = queue->levels;
    while (level > 0 && !queue->lists[level - 1].head)
        level--;
    SetTop(queue, level);
}

static void Count(ExecQ* queue, int32_t change)
{
    queue->count = queue->count + change;
}

static void Append(ExecQ* queue, QElement* clump, int32_t level)
{
    ExecQ::List& list = queue->lists[level];
    // Recorded because the level can differ from the data space's priority, as after a yield to
    // level 0. RemQUnprotected searches only the level noted here.
    clump->queuedLevel = uint8_t(level);
    clump->link = nullptr;
    (list.tail ? list.tail->link : list.head) = clump;
    list.tail = clump;
    Count(queue, 1);
    // `top` is one more than a level, so equality already means a higher level: with Top() at 2, a
    // clump on level 2 raises it to 3, and one on level 1 leaves it.
    if (level >= queue->Top())
        SetTop(queue, level + 1);
}

// Takes the clump after `previous` off the level; null stands for the first clump.
static QElement* Unlink(ExecQ* queue, int32_t level, OrNull<QElement*> previous)
{
    ExecQ::List& list = queue->lists[level];
    // A reference to the pointer that leads to the clump lets the first clump and later ones be
    // removed in the same way.
    QElement*& link = previous ? previous->link : list.head;
    QElement* clump = link;
    link = clump->link;
    if (list.tail == clump)
        list.tail = previous;
    clump->link = nullptr;
    clump->queuedLevel = 0;
    Count(queue, -1);
    // Only emptying the highest occupied level can lower `top`, so other removals skip the scan.
    if (!list.head && level + 1 == queue->Top())
        FindTop(queue);
    return clump;
}

// Takes the first clump of the level that fits. Returns null if none does.
template <class Fits> static QElement* TakeFirst(ExecQ* queue, int32_t level, Fits fits)
{
    QElement* previous = nullptr;
    for (QElement* clump = queue->lists[level].head; clump; previous = clump, clump = clump->link)
        if (fits(clump))
            return Unlink(queue, level, previous);
    return nullptr;
}

// Takes the first clump that fits, from the highest level down to `lowest`. Returns null if none does.
template <class Fits> static QElement* TakeHighest(ExecQ* queue, int32_t lowest, Fits fits)
{
    for (int32_t level = queue->levels - 1; level >= lowest; level--)
        if (QElement* clump = TakeFirst(queue, level, fits))
            return clump;
    return nullptr;
}

static constexpr auto kAny = [](const QElement*) { return true; };

const QElement* FirstUnprotected(const ExecQ* queue) { return queue->Top() ? queue->lists[queue->Top() - 1].head : nullptr; }

bool WorksFor(OrNull<const QElement*> clump, const QElement* run)
{
    // Climbs from a unit's clump to the clump that called the unit, until it meets `run` or there
    // is no caller. Clumps with an index below kQECallee end the climb without a match.
    while (clump && clump != run)
        clump = clump->index < kQECallee ? nullptr : __atomic_load_n(&clump->dataSpace->entry.caller, __ATOMIC_ACQUIRE);
    return clump;
}

static auto AcceptedBy(uint32_t filter, OrNull<const QElement*> run)
{
    return [=](const QElement* clump) {
        return (!filter || Component<IEditor>::Get().IsAcceptableFilterVal(clump->dataSpace->filter, filter)) && (!run || WorksFor(clump, run));
    };
}

void EnQUnprotected(ExecQ* queue, QElement* clump) { Append(queue, clump, LevelOf(queue, clump)); }
QElement* DeqUnprotected(ExecQ* queue) { return TakeHighest(queue, 0, kAny); }

QElement* DeqExecQFiltered(ExecQ* queue, uint32_t filter, OrNull<const QElement*> run)
{
    return filter || run ? TakeHighest(queue, 0, AcceptedBy(filter, run)) : DeqUnprotected(queue);
}

QElement* DeqInPlaceOfSubroutine(ExecQ* queue, uint32_t filter)
{
    const auto isAccepted = AcceptedBy(filter, nullptr);
    // The first pass skips subroutines on all levels, so even a clump on level 0 is preferred to a
    // subroutine's clump on the highest one.
    QElement* const other = TakeHighest(queue, 0, [=](const QElement* clump) { return !clump->dataSpace->isSubroutine && isAccepted(clump); });
    return other ? other : DeqExecQFiltered(queue, filter);
}

int32_t RemQUnprotected(ExecQ* queue, QElement* clump)
{
    if (!clump || (gExecSystemCheckQElements && !QEIsValid(clump))) {
        DBG_REPORT(kDWarn, "bad QE in RemQUnprotected! qe:" << static_cast<const void*>(clump));
        return 0;
    }
    if (!queue || queue->tag != kExecQTag) {
        DBG_REPORT(kDWarn, "bad queue in RemQUnprotected! queue:" << static_cast<const void*>(queue));
        return 0;
    }
    // A clump that isn't queued has level 0 here, which is also a real level, so only the search
    // by address tells whether it was in the queue.
    int32_t level = std::min<int32_t>(clump->queuedLevel, queue->levels - 1);
    return TakeFirst(queue, level, [clump](const QElement* other) { return other == clump; }) != nullptr;
}

// Queues the clump and returns the one that runs instead. A clump gives way to those of its own level and above, and
// is queued behind the ones that wait there already.
QElement* RequeueAndDeq(ExecQ* queue, QElement* clump, uint32_t filter, OrNull<const QElement*> run)
{
    // The request holds for one yield and is used up even if no other clump is found.
    const bool lowest = std::exchange(clump->lowestOnce, 0);
    // This level isn't capped as it is for queuing, so a clump above all levels never gives way.
    const int32_t level = lowest ? 0 : clump->dataSpace->lookupPriority;
    QElement* next = filter || run ? TakeHighest(queue, level, AcceptedBy(filter, run)) : TakeHighest(queue, level, kAny);
    if (!next)
        return filter && queue->count ? clump : nullptr;
    // The successor is taken first, so the clump can't be chosen as its own. Finding one also
    // proves that `level` is below queue->levels, so the uncapped value is a valid index here.
    // With a filter, the clump returns to its usual level even if it yielded as the lowest.
    Append(queue, clump, filter ? LevelOf(queue, clump) : level);
    return next;
}
