// Queues, as compiled code calls them. A refnum, a record or a datum that is none gives an error.
//
// Enqueue, preview and dequeue answer kCompletedErr when the clump goes on, and 0 when it has to wait: then the record says
// later how the wait ended. A clump that waited for an element has it; one that waited for room calls again.
#pragma once
#include "exec/systems/QElement.h"
#include "services/queues/ElementType.h"
#include "services/queues/RelaunchData.h"
#include "text/strings/LString.h"

class DSTM;
class JQContext;

// Types are those of entries of a type map; a negative index: none. Outputs may be null unless a line says otherwise.

// kFailureErr: no type, or queues are not there. kNoSuchNameErr; kTypeDiffersErr; kZeroLengthErr; kMemErr
MgErr QueueObtain(OrNull<QElement*> clump, OrNull<LStrHandle*> name, const DSTM* map, int32_t elementTypeIndex, TrueIfOne create,
                  OrNull<uint8_t*> isNew, uint32_t* refnum, QueueBound limitOrNone, void* unused);
MgErr QueueRelease1(OrNull<QElement*> clump, uint32_t refnum, Bool32 destroy, OrNull<void*> elementArray, OrNull<const DSTM*> map, int32_t arrayTypeIndex,
                    OrNull<LStrHandle*> name, OrNull<void*> unused);
MgErr QueueStatus(OrNull<QElement*> clump, uint32_t refnum, OrNull<LStrHandle*> name, OrNull<int32_t*> pendingRemove, OrNull<int32_t*> pendingInsert,
                  OrNull<int32_t*> count, OrNull<int32_t*> limitOrNone, OrNull<const DSTM*> map, int32_t arrayTypeIndex, OrNull<void*> elementArray,
                  uint8_t returnElements, void* unused);

// At place 2 the element goes to the back, at all others to the front. The datum then holds something else to release.
MgErr QueueEnqueue(OrNull<QElement*> clump, uint32_t refnum, int32_t place, void* datumInOut, int32_t timeoutMs, RelaunchData* record);
// Never waits. Overflow: there was no room, and the datum holds the oldest element.
MgErr QueueLossyEnqueue(OrNull<QElement*> clump, uint32_t refnum, void* datumInOut, uint8_t* overflow, void* unused);
MgErr QueuePreview(OrNull<QElement*> clump, uint32_t refnum, OrNull<void*> destinationToKeep, int32_t timeoutMs, RelaunchData* record, Bool32 preview);
MgErr QueueDequeue(OrNull<QElement*> clump, uint32_t refnum, OrNull<void*> destinationToKeep, int32_t timeoutMs, RelaunchData* record, Bool32 preview);
MgErr QueueFlush(OrNull<QElement*> clump, uint32_t refnum, OrNull<const DSTM*> map, int32_t arrayTypeIndex, OrNull<void*> elementArray, void* unused);

// The time-out routines of records.
MgErr QueueTimeoutRead(RelaunchData* record);
MgErr QueueTimeoutWrite(RelaunchData* record);

int32_t IsQueueRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t unused);
