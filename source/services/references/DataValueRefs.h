// Data value references: values that programs keep outside of their data spaces and reach by a refnum. A structure in a
// program locks the values that it changes in place. Other clumps wait until it unlocks them, and are relaunched in the
// order in which they came. Values that a program doesn't delete are deleted when the run that created them ends. Any thread
// may call.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"

class IVarStorage;
class JQContext;
struct DSHeader;
struct ErrorIOClust;
struct QElement;

// Compiled code fills these records. They lie in the data space of the node that locks the values.
enum DataRefLockState : int32_t { kRefLocked = 0, kRefRequested = 1, kRefNotLocked = 3 };

struct DataRefLockRec {
    uint32_t refnum;
    DataRefLockState state;
    void** data;            // the node's pointer to the value; null if the node doesn't use it
    void* fallback;         // the node's own value of the type, used when there is no lock
    ErrorIOClust* error;    // null if the error isn't wanted
    int32_t type;           // index in the type map
    int32_t nextDuplicate;
    uint8_t isBound;        // `data` points to the stored value
    uint8_t hasDuplicate;   // the entry nextDuplicate has the same refnum
    uint8_t isDuplicate;
    uint8_t reserved;
};
static_assert(sizeof(DataRefLockRec) == 32);

struct DataRefLockTable {
    int32_t count;
    int32_t next;           // the next entry to lock
    uint8_t isPrepared;
    uint8_t hasDuplicates;
    uint8_t reserved[2];
    int32_t errorSource;    // the node's source text for errors
    DataRefLockRec* Entries() { return reinterpret_cast<DataRefLockRec*>(this + 1); }
};
static_assert(sizeof(DataRefLockTable) == 16);

// Creates a reference and moves the value into it. The caller's datum then holds a default value.
MgErr NewDataValueReference(DSHeader* header, OrNull<uint32_t*> refnum, OrNull<void*> valueInOut, int32_t typeIndex);
// Deletes a reference and moves its value to the caller's datum, if there is one. Returns kBadDataValueRefErr also while
// other clumps use the value; it is then deleted when they have finished. After kOtherValueTypeErr the value is deleted,
// too.
MgErr DeleteDataValueReference(DSHeader* header, uint32_t* refnumInOut, OrNull<void*> valueInOut, int32_t typeIndex);
// Locks the table's values. Returns 1 when all entries have been handled. Returns 0 if the clump has to wait; it must call
// again when it is relaunched. An entry that could not be locked uses its fallback value. If the table has one entry, *error
// also receives that entry's error.
int32_t DataValueReferenceLock(DataRefLockTable* table, QElement* clump, OrNull<int32_t*> error, int32_t nodeOrNone);
void DataValueReferenceUnlock(DataRefLockTable* table, QElement* clump);
void DataValueReferenceCancelLock(DataRefLockTable* table, QElement* clump);  // ends the clump's wait for a lock
void DataValueStoreDSInit(DSHeader* header);
MgErr DataValueReferenceCheckValidityOfDowncast(DSHeader* header, const uint32_t* refnum, int32_t typeIndex);

int32_t IsDataValRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t unused);
IVarStorage* GetVarStorage();
