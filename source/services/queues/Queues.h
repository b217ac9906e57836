// Queues, as called by compiled code. Invalid refnums, records and data give an error.
//
// Enqueue, preview and dequeue return kCompletedErr if they are done, and 0 if the clump has to wait; the record later tells
// how the wait ended. A clump that waited for an element then has it; a clump that waited for room must call again.
#pragma once
#include "exec/systems/QElement.h"
#include "services/queues/ElementType.h"
#include "services/queues/RelaunchData.h"
#include "text/strings/LString.h"

class DSTM;
class JQContext;

// Types are indexes in a type map; a negative index means no type. Outputs may be null unless stated otherwise.

// Returns kNoSuchNameErr, kTypeDiffersErr, kZeroLengthErr, kMemErr, or kFailureErr if there is no type or the queue service
// isn't running.
MgErr QueueObtain(OrNull<QElement*> clump, OrNull<LStrHandle*> name, const DSTM* map, int32_t elementTypeIndex, TrueIfOne create,
                  OrNull<uint8_t*> isNew, uint32_t* refnum, int32_t limitOrNone, void* unused);
MgErr QueueRelease1(OrNull<QElement*> clump, uint32_t refnum, Bool32 destroy, OrNull<void*> elementArray, OrNull<const DSTM*> map, int32_t arrayTypeIndex,
                    OrNull<LStrHandle*> name, OrNull<void*> unused);
MgErr QueueStatus(OrNull<QElement*> clump, uint32_t refnum, OrNull<LStrHandle*> name, OrNull<int32_t*> pendingRemove, OrNull<int32_t*> pendingInsert,
                  OrNull<int32_t*> count, OrNull<int32_t*> limitOrNone, OrNull<const DSTM*> map, int32_t arrayTypeIndex, OrNull<void*> elementArray,
                  uint8_t returnElements, void* unused);

// Adds an element at the back if `place` is 2, else at the front. Afterwards, datumInOut holds another value, which the
// caller must release.
MgErr QueueEnqueue(OrNull<QElement*> clump, uint32_t refnum, int32_t place, void* datumInOut, int32_t timeoutMs, RelaunchData* record);
// Adds an element without waiting. If the queue is full, sets *overflow and returns the oldest element in datumInOut.
MgErr QueueLossyEnqueue(OrNull<QElement*> clump, uint32_t refnum, void* datumInOut, uint8_t* overflow, void* unused);
MgErr QueuePreview(OrNull<QElement*> clump, uint32_t refnum, OrNull<void*> destinationToKeep, int32_t timeoutMs, RelaunchData* record, Bool32 preview);
MgErr QueueDequeue(OrNull<QElement*> clump, uint32_t refnum, OrNull<void*> destinationToKeep, int32_t timeoutMs, RelaunchData* record, Bool32 preview);
MgErr QueueFlush(OrNull<QElement*> clump, uint32_t refnum, OrNull<const DSTM*> map, int32_t arrayTypeIndex, OrNull<void*> elementArray, void* unused);

// Called when a wait has timed out.
MgErr QueueTimeoutRead(RelaunchData* record);
MgErr QueueTimeoutWrite(RelaunchData* record);

int32_t IsQueueRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t unused);
