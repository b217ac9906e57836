// Notifiers, as called by compiled code. A notifier shows its latest notification to all clumps that wait for one. Errors,
// types and waits work as in Queues.h.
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

// Sends a notification without waiting. Afterwards, notificationInOut holds another value, which the caller must release.
MgErr NotifierSend(OrNull<QElement*> clump, uint32_t refnum, void* notificationInOut, OrNull<const DSTM*> map, int32_t typeIndex, void* unused);
// Returns the latest notification, or waits for the next one if the caller has already seen it. lastSeenInOut is the number
// of the last one seen, or 0. If `preview` is 0, the notification is removed, and no other clump receives it.
MgErr NotifierWait(OrNull<QElement*> clump, uint32_t refnum, OrNull<void*> destinationToKeep, int32_t timeoutMs, RelaunchData* record, Bool32 preview,
                   Bool32 ignorePrevious, uint32_t* lastSeenInOut);
// Like NotifierWait, for a node that may be called with different notifiers. It keeps the number of the last notification
// for each refnum.
MgErr NotifierWaitWithHist(OrNull<QElement*> clump, uint32_t refnum, OrNull<void*> destinationToKeep, int32_t timeoutMs, RelaunchData* record, Bool32 preview,
                           Bool32 ignorePrevious, SeqCountMap** historyInOut);
int32_t SetSeqNumIntoSeqCountMap(uint32_t refnum, uint32_t sequence, OrNull<SeqCountMap**> history);
int32_t UninitSeqCountMap(OrNull<SeqCountMap**> history);

// Returns all unseen notifications of several notifiers, or waits for the next one of any. `keys` holds the refnums while
// the clump waits.
MgErr NotifierWaitMany(OrNull<QElement*> clump, const uint32_t* refnums, int32_t count, int32_t timeoutMs, OrNull<const DSTM*> map, int32_t notificationTypeIndex,
                       OrNull<UHandle*> notifications, RelaunchData* record, uint8_t ignorePrevious, OrNull<uint32_t*> lastSeenInOut,
                       OrNull<Int32ArrayHandle> keys, OrNull<Int32ArrayHandle*> refnumsOut);
MgErr NotifierWaitManyWithHist(OrNull<QElement*> clump, const uint32_t* refnums, int32_t count, int32_t timeoutMs, OrNull<const DSTM*> map, int32_t notificationTypeIndex,
                               OrNull<UHandle*> notifications, RelaunchData* record, uint8_t ignorePrevious, SeqCountMap** historyInOut,
                               OrNull<Int32ArrayHandle> keys, OrNull<Int32ArrayHandle*> refnumsOut);
// Removes the notification and returns it. If there is none, the output receives the type's default value.
MgErr NotifierCancel(OrNull<QElement*> clump, uint32_t refnum, OrNull<const DSTM*> map, int32_t typeIndex, OrNull<void*> notification, void* unused);

// These are called when a wait has timed out. NotifierSpecialTimeoutForMultiple removes the record of a NotifierWaitMany
// from the list of one of its notifiers.
MgErr NotifierTimeout(RelaunchData* record);
MgErr NotifierSpecialTimeoutForMultiple(uint32_t refnum, uint32_t occurrence);

int32_t IsNotifierRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t unused);

// Event structures can also wait for notifications. The part that runs event structures implements this.
class INotifierEvents {
public:
    virtual bool IsWanted() { return false; }
    // Called for each notification. The callee owns the copy, a datum of that type in a block of DSNewPtr.
    virtual void Sent(uint32_t refnum, const TDR& type, void* copyGivenAway, uint32_t timeMs) {}
};
