/*
 * Lets programs create, lock and delete values that lie in a VarStore. There is one store for each
 * context, made on first need and remembered in the data space header. NewDataValueReference moves
 * a value in as a variant, and DeleteDataValueReference takes it out. In between,
 * DataValueReferenceLock works through a node's table in refnum order and points the node either
 * at the stored value or at its own fallback. The progress is kept in the table, so a clump that
 * had to wait resumes at the same entry. DataValueReferenceUnlock must follow, because it also
 * resets the table for the next use.
 */
#include "services/references/DataValueRefs.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "context/ContextImports.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/Lock.h"
#include "data/space/DataSpaceOps.h"
#include "exec/dataspace/DSHeader.h"
#include "services/errors/ErrorClusters.h"
#include "services/references/VarStore.h"
#include "types/core/DSTM.h"
#include <algorithm>
#include <map>
#include <numeric>
#include <vector>

// -- The stores

static constinit Lock<"gVarStoresMutex"> gVarStoresMutex;
static std::map<JQContext*, std::unique_ptr<VarStore>> gVarStores;

static VarStore* GetVarStore(OrNull<JQContext*> context)  // null if there is no memory
{
    VarStore* store = nullptr;
    const MgErr err = CodeOf([&]() -> MgErr {
        const std::lock_guard lock(gVarStoresMutex);
        // If VarStore::New fails, the entry stays in the map as null, and the next call for this
        // context tries again.
        std::unique_ptr<VarStore>& place = gVarStores[context];
        if (!place)
            place = VarStore::New();
        store = place.get();
        return store ? kNoErr : kMemErr;
    });
    if (err)
        DBG_REPORT(kDPrintf, "VarStore map error " << err);
    return err ? nullptr : store;
}

// Caches the store in the header, so that later calls for this data space don't take
// gVarStoresMutex. After a failure the header keeps null, and the next call tries again.
void DataValueStoreDSInit(DSHeader* header)
{
    if (!header->variableStore)
        header->variableStore = GetVarStore(DSGetKQContext(header));
}

static VarStore* StoreOf(DSHeader* header)
{
    DataValueStoreDSInit(header);
    return static_cast<VarStore*>(header->variableStore);
}

// Zero is answered without a store. For other numbers the question itself can create the store of
// the context.
int32_t IsDataValRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t)
{
    VarStore* const store = refnum ? GetVarStore(context) : nullptr;
    return store && store->IsLive(uint32_t(refnum));
}

IVarStorage* GetVarStorage()
{
    static constinit struct : IVarStorage {
        void UninitVarStorage(JQContext* context) override
        {
            // Declared before the lock and so destroyed after it: the stored values are destroyed
            // without holding gVarStoresMutex. Nobody may use the context's references any more by
            // then, since data space headers still hold the address of the store.
            std::unique_ptr<VarStore> store;
            const std::lock_guard lock(gVarStoresMutex);
            if (const auto found = gVarStores.find(context); found != gVarStores.end()) {
                store = std::move(found->second);
                gVarStores.erase(found);
            }
        }
    } gVarStorage;
    return &gVarStorage;
}

// -- Values

static const TDR& TypeAt(DSHeader* header, int32_t index) { return header->typeMap->GetTME(index).GetTD(); }

// The order of the arguments matters, since a class converts in one direction only. Slight and
// size differences are accepted. A class difference is accepted only if it is the sole one and the
// comparison with kCmpConvertible finds no more than a smaller size: kDiffClass together with
// kDiffSlight fails both tests.
static bool DVRTypesCompatible(const TDR& stored, const TDR& type)
{
    constexpr uint32_t kSameData = kDiffSlight | kDiffSmaller;
    const uint32_t differences = type.CmpTD(stored, 0);
    return !(differences & ~kSameData) || (differences == kDiffClass && !(type.CmpTD(stored, kCmpConvertible) & ~kDiffSmaller));
}

// Returns the class that a value really has, so that the value keeps this class when its reference is read as one of an ancestor.
static TDR TypeOfValue(const TDR& type, OrNull<const void*> value)
{
    if (value && type.IsUDClassInst())
        if (const OMUDClass* const cls = static_cast<const UDClassInstPtr*>(value)->GetClass())
            return cls->GetInstanceType();
    return type;
}

// Without a header or a place for the refnum nothing is stored, and the caller keeps the value.
// The refnum is cleared first, so it is 0 after every later failure.
MgErr NewDataValueReference(DSHeader* header, OrNull<uint32_t*> refnum, OrNull<void*> valueInOut, int32_t typeIndex)
{
    if (!header || !refnum)
        return kNoErr;
    *refnum = 0;
    VarStore* const store = StoreOf(header);
    if (!store)
        return kMemErr;
    auto variant = std::make_unique<JqVariant>();
    if (const MgErr err = variant->SetContents(valueInOut, TypeOfValue(TypeAt(header, typeIndex), valueInOut), kExchangeData))
        return err;
    *refnum = store->Keep(std::move(variant));
    return *refnum ? kNoErr : kMemErr;
}

static MgErr Delete(DSHeader* header, uint32_t refnum, OrNull<void*> value, const TDR& type)
{
    VarStore* const store = StoreOf(header);
    if (!store)
        return kMemErr;
    std::unique_ptr<JqVariant> stored;
    // The value stays in its record for the clump that has it locked, so it can't be handed out.
    // Only a caller that wants the value gets an error for this.
    if (store->Delete(refnum, &stored) == VarStore::kDeletedInUse)
        return value ? kBadDataValueRefErr : kNoErr;
    if (!value)
        return kNoErr;
    if (!stored || !DVRTypesCompatible(stored->GetType(), type))
        return kOtherValueTypeErr;
    auto* const ours = static_cast<uint8_t*>(stored->GetData());
    // Exchanges the bytes instead of copying the value, so whatever they refer to changes owner
    // with them. The caller's former value is now in `stored` and is destroyed with it.
    std::swap_ranges(ours, ours + stored->GetType().DataSize(), static_cast<uint8_t*>(value));
    return kNoErr;
}

MgErr DeleteDataValueReference(DSHeader* header, uint32_t* refnumInOut, OrNull<void*> valueInOut, int32_t typeIndex)
{
    if (!refnumInOut || !*refnumInOut)
        return kBadDataValueRefErr;
    // The caller's refnum becomes 0 whatever the result, also when the value is still in use.
    return Delete(header, std::exchange(*refnumInOut, 0), valueInOut, TypeAt(header, typeIndex));
}

MgErr DataValueReferenceCheckValidityOfDowncast(DSHeader* header, const uint32_t* refnum, int32_t typeIndex)
{
    if (!refnum || !*refnum)
        return kBadDataValueRefErr;
    VarStore* const store = StoreOf(header);
    if (!store)
        return kMemErr;
    TDR stored;
    // This is the class that TypeOfValue found when the reference was made, which can be a
    // descendant of the declared one.
    if (const MgErr err = store->GetType(*refnum, &stored))
        return err;
    const TDR& target = TypeAt(header, typeIndex);
    if (!stored.IsUDClassInst() || !target.IsUDClassInst())
        return kNotOfTargetClassErr;
    return OMUDClassMgr::MMgr->IsParent(TDRUDClassInst(target).GetDAZu(), TDRUDClassInst(stored).GetDAZu()) ? kNoErr : kNotOfTargetClassErr;
}

// -- Locks

// Sorts the entries by refnum. All clumps lock several references in this order, so that no two can wait for each other.
static void Prepare(DataRefLockTable* table)
{
    DataRefLockRec* const entries = table->Entries();
    std::stable_sort(entries, entries + table->count, [](const DataRefLockRec& a, const DataRefLockRec& b) { return a.refnum < b.refnum; });
    // Links equal refnums backwards. The refnums 7, 3, 7 are sorted to 3, 7, 7: entry 2 gets
    // nextDuplicate 1 and will take the lock, and entry 1 becomes its duplicate. With a third 7
    // the middle one is both, and the chain runs 3, 2, 1. Entries with refnum 0 are never linked,
    // and each fails by itself.
    for (int32_t i = 1; i < table->count; i++) {
        DataRefLockRec &before = entries[i - 1], &entry = entries[i];
        if (!entry.refnum || entry.refnum != before.refnum)
            continue;
        entry.hasDuplicate = before.isDuplicate = table->hasDuplicates = 1;  // only the last of several equal refnums takes the lock
        entry.nextDuplicate = i - 1;
    }
    table->isPrepared = 1;
}

namespace {

// State of one call of a lock routine.
struct Locking {
    DataRefLockTable* table;
    QElement* clump;
    VarStore* store;  // null if there is no memory
    int32_t source;
    MgErr result = kNoErr;

    DSHeader* Header() const { return clump->dataSpace; }
    const TDR& TypeOf(const DataRefLockRec& entry) const { return TypeAt(Header(), entry.type); }

    void Report(const DataRefLockRec& entry, MgErr err)
    {
        if (entry.error)
            (void)SetErrorIOClustFromRsrc(entry.error, true, err, table->errorSource, Header(), source);
        if (table->count == 1)
            result = err;
    }

    // Points the node at its own value, reset to the default of its type, so that the node can use
    // *data whether or not it has the lock.
    void UseFallback(DataRefLockRec* entry, MgErr err)
    {
        entry->isBound = 0;
        if (entry->data) {
            *entry->data = entry->fallback;
            (void)ResetToDefaultDataDSTM(Header()->typeMap, entry->type, entry->fallback);
        }
        Report(*entry, err);
    }

    void Bind(DataRefLockRec* entry, const VarValue& value)
    {
        // Set before the type is checked: an entry of the wrong type gets its fallback but still
        // holds the lock, and Unlock must release it.
        entry->state = kRefLocked;
        if (!entry->data)
            return;
        if (!DVRTypesCompatible(value.value->GetType(), TypeOf(*entry)))
            return UseFallback(entry, kOtherValueTypeErr);
        entry->isBound = 1;
        *entry->data = value.value->GetData();
        if (ErrorIOClust* const error = entry->error) {
            error->status = 0;
            error->code = kNoErr;
            if (error->source && *error->source)
                (*error->source)->cnt = 0;
        }
    }

    bool Lock(DataRefLockRec* entry)  // returns false if the clump has to wait
    {
        VarValue* const value = store ? store->Use(entry->refnum) : nullptr;
        entry->state = kRefRequested;  // set before the wait: the clump may run on another thread at once
        const int32_t answer = value ? UnitAccess(value->access.get(), clump, kUnitAccessAcquire) : kUnitAccessRefused;
        if (answer == kUnitAccessQueued) {
            // Touches only the store's record, which this use keeps alive, and not the entry. The
            // clump calls Use again when it comes back.
            store->Done(value);
            return false;
        }
        // A grant counts only if the store confirms it, because the reference can be deleted after
        // Use has found it.
        if (answer == kUnitAccessGranted && store->Lock(value, clump)) {
            Bind(entry, *value);  // the value remains in use until Unlock
            return true;
        }
        if (value)
            store->Done(value);
        entry->state = kRefNotLocked;
        UseFallback(entry, store ? kBadDataValueRefErr : kMemErr);
        return true;
    }

    // Gives each duplicate a copy of the locked value in its own fallback. It shows the value as
    // it was when locked, and what the node writes to it doesn't reach the store.
    void CopyToDuplicates(const DataRefLockRec& entry)
    {
        for (const DataRefLockRec* one = &entry; one->hasDuplicate;) {
            DataRefLockRec* const next = table->Entries() + one->nextDuplicate;
            if (next->data) {
                *next->data = next->fallback;
                if (entry.data && DVRTypesCompatible(TypeOf(entry), TypeOf(*next)))
                    (void)TypeOf(entry).CopyData(*entry.data, next->fallback, DSGetKQContext(Header()), 0);
            }
            one = next;
        }
    }

    bool LockAll()
    {
        while (table->next < table->count) {
            DataRefLockRec* const entry = table->Entries() + table->next;
            // A duplicate comes before the entry that takes the lock. It only reports its error
            // here; its data pointer is set when that later entry reaches CopyToDuplicates.
            if (entry->isDuplicate) {
                entry->state = kRefNotLocked;
                Report(*entry, kLockedTwiceErr);
            } else if (!Lock(entry)) {
                // `next` still names this entry, so the relaunched clump asks for the same lock
                // again. The locks of the entries before it are kept meanwhile.
                return false;
            } else {
                CopyToDuplicates(*entry);
            }
            table->next++;
        }
        return true;
    }
};

}  // namespace

int32_t DataValueReferenceLock(DataRefLockTable* table, QElement* clump, OrNull<int32_t*> error, int32_t nodeOrNone)
{
    // Sorted only on the first pass. A clump that comes back must find the entries in the same
    // order, or `next` would point to another one.
    if (!table->isPrepared)
        Prepare(table);
    Locking locking{table, clump, StoreOf(clump->dataSpace), nodeOrNone};
    if (!locking.LockAll())
        // The clump may already run on another thread, so this one must not touch its data any more.
        return 0;
    if (error)
        *error = locking.result;
    return 1;
}

void DataValueReferenceUnlock(DataRefLockTable* table, QElement* clump)
{
    VarStore* const store = StoreOf(clump->dataSpace);
    for (int32_t i = table->count - 1; i >= 0; i--) {
        DataRefLockRec& entry = table->Entries()[i];
        if (entry.state == kRefLocked && store)
            store->Unlock(entry.refnum, clump);
        entry.state = kRefNotLocked;
        entry.nextDuplicate = 0;
        entry.isBound = entry.hasDuplicate = entry.isDuplicate = 0;
    }
    // Makes the next lock call start at the first entry and sort again, as the node may have other
    // refnums by then.
    table->next = 0;
    table->isPrepared = table->hasDuplicates = 0;
}

// Ends only the waiting. Locks that the clump already has stay counted in the store until
// DataValueReferenceUnlock.
void DataValueReferenceCancelLock(DataRefLockTable* table, QElement* clump)
{
    VarStore* const store = StoreOf(clump->dataSpace);
    for (int32_t i = 0; i < table->count && store; i++)
        if (VarValue* const value = store->Use(table->Entries()[i].refnum)) {
            (void)UnitAccess(value->access.get(), clump, kUnitAccessCancel);
            store->Done(value);
        }
}
