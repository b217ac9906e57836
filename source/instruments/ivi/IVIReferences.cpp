/*
 * Stores the IVI sessions of refnums in records that hang on their RefObject, guarded by
 * gRefObjMutex. Callers get a copy of an entry, load its driver without the lock, and then store
 * the driver with IVIKeepDriver. Since giving up the last pointer unloads a driver, functions that
 * replace or remove sessions hand the old pointers to the caller or park them in gLeftRecords
 * until IVIUninit.
 */
#include "instruments/ivi/IVIReferences.h"
#include "instruments/OpenSessionFlags.h"
#include "objects/ObjManagers.h"
#include "types/core/TypeAt.h"
#include "types/kinds/refnums/TDRefnum.h"

IVISessionIndex IVISessionIndexOf(const TDR& typeOrNone)
{
    bool isSpecific = false;
    // A class that can't be found isn't one of an instrument's own classes.
    (void)CodeOf([&] {
        const OMClass* const cls = ObjManagers::GetClass(TDRRefnum(typeOrNone).GetDAZu());
        isSpecific = cls && cls->HasMarkedParent();
    });
    return isSpecific ? kIVISpecificSession : kIVIClassSession;
}

// -- Looking up

bool IVIFindEntry(OrNull<const RefObject*> refnum, IVISessionIndex index, IVISesnRecord::Entry* entry)
{
    const ThMutexHolder hold(gRefObjMutex);
    if (!RefObjLookupRefnum(refnum, kLockIsHeld) || !refnum->iviRecord)
        return false;
    *entry = refnum->iviRecord->entries[index];
    return true;
}

void IVIKeepDriver(const RefObject* refnum, IVISessionIndex index, const IVISesnRecord::Entry& entry)
{
    const ThMutexHolder hold(gRefObjMutex);
    if (!RefObjLookupRefnum(refnum, kLockIsHeld) || !refnum->iviRecord)
        return;
    // The lock was free since the entry was copied. A new session mustn't get the old one's
    // driver, and a driver that another thread stored first stays.
    IVISesnRecord::Entry& kept = refnum->iviRecord->entries[index];
    if (kept.session == entry.session && !kept.driver)
        kept.driver = entry.driver;
}

MgErr IVICookieToSesn(RefObject* refnum, uint32_t* session, IVISessionIndex index)
{
    if (!session)
        return kArgErr;
    IVISesnRecord::Entry entry;
    (void)IVIFindEntry(refnum, index, &entry);
    *session = entry.session;
    return refnum ? kNoErr : kArgErr;
}
MgErr IVICookieToSesnDSTM(RefObject* refnum, uint32_t* session, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return IVICookieToSesn(refnum, session, IVISessionIndexOf(TypeAt(map, typeIndex)));
}

// -- The records

IVIDriverPtr IVIAttachSession(RefObject* object, uint32_t session, IVISessionIndex index)
{
    if (!object->iviRecord)
        object->iviRecord = new IVISesnRecord;
    ModifyRefNumOpenSesnFlag(kOpenSessionsChanged, kIVISessions);
    IVISesnRecord::Entry& entry = object->iviRecord->entries[index];
    // Attaching the same session again keeps its driver and returns null. For another session, the
    // old driver is handed out and the entry starts without one.
    return std::exchange(entry.session, session) == session ? nullptr : std::exchange(entry.driver, nullptr);
}

std::unique_ptr<IVISesnRecord> IVITakeRecord(RefObject* object)
{
    if (object->iviRecord)
        ModifyRefNumOpenSesnFlag(kOpenSessionsChanged, kIVISessions);
    return std::unique_ptr<IVISesnRecord>(std::exchange(object->iviRecord, nullptr));
}

static constinit std::vector<std::unique_ptr<IVISesnRecord>> gLeftRecords;  // guarded by gRefObjMutex

void IVIForgetRecord(RefObject* object)
{
    if (object->iviRecord)
        gLeftRecords.push_back(IVITakeRecord(object));
}

void IVIUninit()
{
    // Declared before `hold`, so the records are destroyed, and their drivers unloaded, after the
    // mutex is released.
    std::vector<std::unique_ptr<IVISesnRecord>> records;
    const ThMutexHolder hold(gRefObjMutex);
    for (int32_t i = 0, count = RefObjListCount(true); i < count; i++)
        IVIForgetRecord(RefObjAt(i, true));
    records.swap(gLeftRecords);
}
