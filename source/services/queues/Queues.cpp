#include "services/queues/Queues.h"
#include "core/DebugStream.h"
#include "services/queues/MechCalls.h"
#include "services/queues/QueuesAndNotifiersService.h"

MgErr QueueObtain(OrNull<QElement*> clump, OrNull<LStrHandle*> name, const DSTM* map, int32_t elementTypeIndex, TrueIfOne create,
                  OrNull<uint8_t*> isNew, uint32_t* refnum, int32_t limitOrNone, void* unused)
{
    if (!g_QMF) {
        DBG_REPORT(kDWarn, "queuemechfactory not initialized. Why?");
        return kFailureErr;
    }
    return g_QMF->ObtainMech(clump, name ? *name : nullptr, TypeAt(map, elementTypeIndex), create == 1, isNew, refnum, limitOrNone, false);
}

MgErr QueueRelease1(OrNull<QElement*> clump, uint32_t refnum, Bool32 destroy, OrNull<void*> elementArray, OrNull<const DSTM*> map, int32_t arrayTypeIndex,
                    OrNull<LStrHandle*> name, OrNull<void*> unused)
{
    return WithFactory(g_QMF, refnum, [=](MechFactory& queues) {
        return queues.ReleaseMech(clump, refnum, destroy, TypeAt(map, arrayTypeIndex), elementArray, name);
    });
}

MgErr QueueStatus(OrNull<QElement*> clump, uint32_t refnum, OrNull<LStrHandle*> name, OrNull<int32_t*> pendingRemove, OrNull<int32_t*> pendingInsert,
                  OrNull<int32_t*> count, OrNull<int32_t*> limitOrNone, OrNull<const DSTM*> map, int32_t arrayTypeIndex, OrNull<void*> elementArray,
                  uint8_t returnElements, void* unused)
{
    MechStatus status;
    MgErr err = WithFactory(g_QMF, refnum, [&](MechFactory& queues) {
        return queues.GetStatusOfMech(ContextOf(clump), refnum, name, &status, TypeAt(map, arrayTypeIndex), elementArray, returnElements == 1);
    });
    if (err) {
        status = {};
        GiveNoName(name);
    }
    Give(pendingRemove, status.pendingRemove);
    Give(pendingInsert, status.pendingInsert);
    Give(count, status.count);
    Give(limitOrNone, status.maxSize);
    return err;
}

MgErr QueueEnqueue(OrNull<QElement*> clump, uint32_t refnum, int32_t place, void* datumInOut, int32_t timeoutMs, RelaunchData* record)
{
    const MechCall call{clump, refnum, record, timeoutMs};
    if (const MgErr err = BeginWait(call, false, datumInOut))
        return err;
    return WithFactory(g_QMF, refnum, [&](MechFactory& queues) { return queues.InsertMech(call, place, datumInOut, nullptr); });
}

MgErr QueueLossyEnqueue(OrNull<QElement*> clump, uint32_t refnum, void* datumInOut, uint8_t* overflow, void* unused)
{
    uint8_t unwanted;
    if (!overflow) {
        DBG_REPORT(kDWarnInternal, "Expect overflowed to always be allocated in QueueLossyEnqueue.");
        overflow = &unwanted;
    }
    *overflow = 0;
    const MgErr err = WithFactory(g_QMF, refnum, [=](MechFactory& queues) { return queues.InsertMech({clump, refnum}, kAtBack, datumInOut, overflow); });
    return err == kCompletedErr ? kNoErr : err;
}

MgErr QueueDequeue(OrNull<QElement*> clump, uint32_t refnum, OrNull<void*> destinationToKeep, int32_t timeoutMs, RelaunchData* record, Bool32 preview)
{
    const MechCall call{clump, refnum, record, timeoutMs};
    if (const MgErr err = BeginWait(call, preview, destinationToKeep))
        return err;
    return WithFactory(g_QMF, refnum, [&](MechFactory& queues) { return queues.FetchMech(call, destinationToKeep, {}); });
}

MgErr QueuePreview(OrNull<QElement*> clump, uint32_t refnum, OrNull<void*> destinationToKeep, int32_t timeoutMs, RelaunchData* record, Bool32 preview)
{
    return QueueDequeue(clump, refnum, destinationToKeep, timeoutMs, record, preview);
}

MgErr QueueFlush(OrNull<QElement*> clump, uint32_t refnum, OrNull<const DSTM*> map, int32_t arrayTypeIndex, OrNull<void*> elementArray, void* unused)
{
    return WithFactory(g_QMF, refnum, [=](MechFactory& queues) { return queues.FlushMech(clump, refnum, TypeAt(map, arrayTypeIndex), elementArray); });
}

MgErr QueueTimeoutRead(RelaunchData* record) { return TimeOutOf(g_QMF, &MechUnit::readers, record); }
MgErr QueueTimeoutWrite(RelaunchData* record) { return TimeOutOf(g_QMF, &MechUnit::writers, record); }

int32_t IsQueueRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t)
{
    return !WithFactory(g_QMF, uint32_t(refnum), [=](MechFactory& queues) {
        return queues.GetStatusOfMech(context, uint32_t(refnum), nullptr, nullptr, GNullTD(), nullptr);
    });
}
