#include "exec/systems/ExecQ.h"
#include "core/DebugStream.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/ESysImports.h"
#include "exec/systems/ExecThreadLoop.h"
#include <algorithm>
#include <new>
#include <utility>

int32_t gExecSystemCheckQElements;

bool QEIsValid(const QElement* element)
{
    const DSHeader* dataSpace = element->dataSpace;
    return dataSpace && dataSpace->tag == kDSHeaderTag && element->index < dataSpace->clumpCount + kQEFirstClump &&
           QEFromIdx(element->dataSpace, element->index) == element;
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

void DisposeExecQ(ExecQ* queue) { delete queue; }

static int32_t LevelOf(const ExecQ* queue, const QElement* element)
{
    return std::min<int32_t>(element->dataSpace->lookupPriority, queue->levels - 1);
}

static void SetTop(ExecQ* queue, int32_t top)
{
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

static void Append(ExecQ* queue, QElement* element, int32_t level)
{
    ExecQ::List& list = queue->lists[level];
    element->queuedLevel = uint8_t(level);
    element->link = nullptr;
    (list.tail ? list.tail->link : list.head) = element;
    list.tail = element;
    Count(queue, 1);
    if (level >= queue->Top())
        SetTop(queue, level + 1);
}

// Takes the element after the previous one, which is null for the first.
static QElement* Unlink(ExecQ* queue, int32_t level, QElement* previous)
{
    ExecQ::List& list = queue->lists[level];
    QElement*& link = previous ? previous->link : list.head;
    QElement* element = link;
    link = element->link;
    if (list.tail == element)
        list.tail = previous;
    element->link = nullptr;
    element->queuedLevel = 0;
    Count(queue, -1);
    if (!list.head && level + 1 == queue->Top())
        FindTop(queue);
    return element;
}

// The first element of the level that fits, or null.
template <class Fits> static QElement* TakeFirst(ExecQ* queue, int32_t level, Fits fits)
{
    QElement* previous = nullptr;
    for (QElement* element = queue->lists[level].head; element; previous = element, element = element->link)
        if (fits(element))
            return Unlink(queue, level, previous);
    return nullptr;
}

// The same from the highest level down to the lowest one given.
template <class Fits> static QElement* TakeHighest(ExecQ* queue, int32_t lowest, Fits fits)
{
    for (int32_t level = queue->levels - 1; level >= lowest; level--)
        if (QElement* element = TakeFirst(queue, level, fits))
            return element;
    return nullptr;
}

static constexpr auto kAny = [](const QElement*) { return true; };

const QElement* FirstUnprotected(const ExecQ* queue) { return queue->Top() ? queue->lists[queue->Top() - 1].head : nullptr; }

bool WorksFor(const QElement* element, const QElement* run)
{
    while (element && element != run)
        element = element->index < kQECallee ? nullptr : __atomic_load_n(&element->dataSpace->entry.caller, __ATOMIC_ACQUIRE);
    return element;
}

static auto AcceptedBy(uint32_t filter, const QElement* run)
{
    return [=](const QElement* element) {
        return (!filter || Component<IEditor>::Get().IsAcceptableFilterVal(element->dataSpace->filter, filter)) && (!run || WorksFor(element, run));
    };
}

void EnQUnprotected(ExecQ* queue, QElement* element) { Append(queue, element, LevelOf(queue, element)); }
QElement* DeqUnprotected(ExecQ* queue) { return TakeHighest(queue, 0, kAny); }

QElement* DeqExecQFiltered(ExecQ* queue, uint32_t filter, const QElement* run)
{
    return filter || run ? TakeHighest(queue, 0, AcceptedBy(filter, run)) : DeqUnprotected(queue);
}

QElement* DeqInPlaceOfSubroutine(ExecQ* queue, uint32_t filter)
{
    const auto isAccepted = AcceptedBy(filter, nullptr);
    QElement* const other = TakeHighest(queue, 0, [=](const QElement* element) { return !element->dataSpace->isSubroutine && isAccepted(element); });
    return other ? other : DeqExecQFiltered(queue, filter);
}

int32_t RemQUnprotected(ExecQ* queue, QElement* element)
{
    if (!element || (gExecSystemCheckQElements && !QEIsValid(element))) {
        DBG_REPORT(kDWarn, "bad QE in RemQUnprotected! qe:" << static_cast<const void*>(element));
        return 0;
    }
    if (!queue || queue->tag != kExecQTag) {
        DBG_REPORT(kDWarn, "bad queue in RemQUnprotected! queue:" << static_cast<const void*>(queue));
        return 0;
    }
    int32_t level = std::min<int32_t>(element->queuedLevel, queue->levels - 1);
    return TakeFirst(queue, level, [element](const QElement* other) { return other == element; }) != nullptr;
}

// An element gives way to those of its own level and above, and goes behind the ones that wait there already.
QElement* RequeueAndDeq(ExecQ* queue, QElement* element, uint32_t filter, const QElement* run)
{
    const bool lowest = std::exchange(element->lowestOnce, 0);
    // Not capped as for queuing: an element above all levels never gives way.
    const int32_t level = lowest ? 0 : element->dataSpace->lookupPriority;
    QElement* next = filter || run ? TakeHighest(queue, level, AcceptedBy(filter, run)) : TakeHighest(queue, level, kAny);
    if (!next)
        return filter && queue->count ? element : nullptr;
    Append(queue, element, filter ? LevelOf(queue, element) : level);
    return next;
}
