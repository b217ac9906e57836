// Notifiers, as compiled code calls them: each shows its latest notification to everybody who waits for one. Errors, types and
// waits are as in Queues.h.
#pragma once
#include "components/Component.h"
#include "services/queues/MechFactory.h"

class DSTM;

MgErr NotifierObtain(OrNull<QElement*> clump, OrNull<LStrHandle*> name, const DSTM* map, int32_t typeIndex, TrueIfOne create,
                     OrNull<uint8_t*> isNew, uint32_t* refnum, void* unused);
MgErr NotifierRelease1(OrNull<QElement*> clump, uint32_t refnum, Bool32 destroy, OrNull<void*> notification, OrNull<const DSTM*> map,
                       int32_t typeIndex, OrNull<LStrHandle*> name, OrNull<void*> unused);
MgErr NotifierStatus(OrNull<QElement*> clump, uint32_t refnum, OrNull<LStrHandle*> name, OrNull<int32_t*> pendingReaders, OrNull<const DSTM*> map,
                     int32_t typeIndex, OrNull<void*> notification, void* unused);

// Never waits. The datum then holds something else to release.
MgErr NotifierSend(OrNull<QElement*> clump, uint32_t refnum, void* notificationInOut, OrNull<const DSTM*> map, int32_t typeIndex, void* unused);
// The last notification, unless the caller has seen it; then the next one. lastSeen is its number, 0 before the first. Without preview
// the caller takes it away from all others.
MgErr NotifierWait(OrNull<QElement*> clump, uint32_t refnum, OrNull<void*> destinationToKeep, int32_t timeoutMs, RelaunchData* record, Bool32 preview,
                   Bool32 ignorePrevious, uint32_t* lastSeenInOut);
// For a node that may get another notifier each time: it has a number for each.
MgErr NotifierWaitWithHist(OrNull<QElement*> clump, uint32_t refnum, OrNull<void*> destinationToKeep, int32_t timeoutMs, RelaunchData* record, Bool32 preview,
                           Bool32 ignorePrevious, SeqCountMap** historyInOut);
int32_t SetSeqNumIntoSeqCountMap(uint32_t refnum, uint32_t sequence, OrNull<SeqCountMap**> history);
int32_t UninitSeqCountMap(OrNull<SeqCountMap**> history);

// Whatever has not been seen of several notifiers, or the next one of them. keys holds their refnums as long as the clump waits.
MgErr NotifierWaitMany(OrNull<QElement*> clump, const uint32_t* refnums, int32_t count, int32_t timeoutMs, OrNull<const DSTM*> map, int32_t notificationTypeIndex,
                       OrNull<UHandle*> notifications, RelaunchData* record, uint8_t ignorePrevious, OrNull<uint32_t*> lastSeenInOut,
                       OrNull<HeldKeys> keys, OrNull<Int32ArrayHandle*> refnumsOut);
MgErr NotifierWaitManyWithHist(OrNull<QElement*> clump, const uint32_t* refnums, int32_t count, int32_t timeoutMs, OrNull<const DSTM*> map, int32_t notificationTypeIndex,
                               OrNull<UHandle*> notifications, RelaunchData* record, uint8_t ignorePrevious, SeqCountMap** historyInOut,
                               OrNull<HeldKeys> keys, OrNull<Int32ArrayHandle*> refnumsOut);
// Takes the notification back; without one, the output gets the type's default value.
MgErr NotifierCancel(OrNull<QElement*> clump, uint32_t refnum, OrNull<const DSTM*> map, int32_t typeIndex, OrNull<void*> notification, void* unused);

// The time-out routine of records; and for a wait for several, to take its record off the list of each.
MgErr NotifierTimeout(RelaunchData* record);
MgErr NotifierSpecialTimeoutForMultiple(uint32_t refnum, uint32_t occurrence);

int32_t IsNotifierRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t unused);

// Event structures can wait for notifications, too. Whoever runs them provides this.
class INotifierEvents {
public:
    virtual bool IsWanted() { return false; }
    // The copy is a datum of that type in a block of DSNewPtr; both are the callee's.
    virtual void Sent(uint32_t refnum, const TDR& type, void* copyGivenAway, uint32_t timeMs) {}  // copy: a block of DSNewPtr
};
