// Values that programs keep outside of their data spaces, each behind a refnum. A structure in a program locks the values it
// works on in place; other clumps wait until it unlocks them, and are relaunched in the order in which they came. What a
// program doesn't delete goes when the run that made it ends. Any thread.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"

class IVarStorage;
class JQContext;
struct DSHeader;
struct ErrorIOClust;
struct QElement;

// These two lie in the data space of the node that locks; compiled code fills them.
enum DataRefLockState : int32_t { kRefLocked = 0, kRefRequested = 1, kRefNotLocked = 3 };

struct DataRefLockRec {
    uint32_t refnum;
    DataRefLockState state;
    void** data;            // through which the node reaches the value; null: it doesn't
    void* fallback;         // the node's own value of the type, for when there is no lock
    ErrorIOClust* error;    // null: nobody wants to know
    int32_t type;           // an entry of the type map
    int32_t nextDuplicate;
    uint8_t isBound;        // data points to the stored value
    uint8_t hasDuplicate;   // nextDuplicate names the same refnum
    uint8_t isDuplicate;
    uint8_t reserved;
};
static_assert(sizeof(DataRefLockRec) == 32);

struct DataRefLockTable {
    int32_t count;
    int32_t next;           // the entry to lock next
    uint8_t isPrepared;
    uint8_t hasDuplicates;
    uint8_t reserved[2];
    int32_t errorSource;    // the node's text
    DataRefLockRec* Entries() { return reinterpret_cast<DataRefLockRec*>(this + 1); }
};
static_assert(sizeof(DataRefLockTable) == 16);

// Takes the value out of the caller's datum, which has a default value then.
MgErr NewDataValueReference(DSHeader* header, OrNull<uint32_t*> refnum, OrNull<void*> valueInOut, int32_t typeIndex);
// The value goes into the caller's datum, if there is one. kBadDataValueRefErr also while others work on the value: it goes
// when they have finished. kOtherValueTypeErr: it is gone, too.
MgErr DeleteDataValueReference(DSHeader* header, uint32_t* refnumInOut, OrNull<void*> valueInOut, int32_t typeIndex);
// 1: all entries have been dealt with. 0: the clump waits, and calls again when it is relaunched. An entry without a lock has its
// fallback value. A table of one entry gives its error in *error, too.
int32_t DataValueReferenceLock(DataRefLockTable* table, QElement* clump, OrNull<int32_t*> error, int32_t nodeOrNone);
void DataValueReferenceUnlock(DataRefLockTable* table, QElement* clump);
void DataValueReferenceCancelLock(DataRefLockTable* table, QElement* clump);  // no longer waits
void DataValueStoreDSInit(DSHeader* header);
MgErr DataValueReferenceCheckValidityOfDowncast(DSHeader* header, const uint32_t* refnum, int32_t typeIndex);

int32_t IsDataValRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t unused);
IVarStorage* GetVarStorage();
