/*
 * Keeps the records behind refnums and answers questions about them. NewKQRefObj ties a record to
 * its application, its refnum in gKQRefJar and its unit's list, and DeleteKQRefObj undoes these
 * ties. The queries go through AskRef, which looks up and reads the record under one hold of
 * gKQRefMutex. RefSpace members keep the index by data space or unit up to date whenever they are
 * assigned.
 */
#include "server/refs/KQRef.h"
#include "core/DebugStream.h"
#include "exec/dataspace/DataSpace.h"
#include "objects/JQObjClasses.h"
#include "server/refs/CallGate.h"
#include "units/Gexon.h"
#include <memory>

constinit CookieJar<KQRef*> gKQRefJar;
constinit ThMutex gKQRefMutex = nullptr;

int32_t GetJQObjClass(const Gexon* unit)
{
    constexpr int32_t kUnitClass = 2, kSubSystemClass = 62, kPolyClass = 101;
    return unit->Kind() == kPolyKQ ? kPolyClass : unit->Kind() == kSubSystemKQ ? kSubSystemClass : kUnitClass;
}

const TDR& GetJQObjClassTDR(const Gexon* unit) { return GetClassTD(GetJQObjClass(unit)); }

// -- Units and data spaces of references

RefSpace::Index RefSpace::s_index;

// The entry is made at once, under a null key, so m_place is valid for the object's whole life and
// the destructor can erase it unconditionally.
RefSpace::RefSpace(KQRef* ref)
{
    const ThMutexHolder holder(gKQRefMutex);
    m_place = s_index.emplace(nullptr, ref);
}

RefSpace::~RefSpace()
{
    const ThMutexHolder holder(gKQRefMutex);
    s_index.erase(m_place);
}

void RefSpace::Set(OrNull<DataSpace*> dataSpace, OrNull<const void*> key)
{
    const ThMutexHolder holder(gKQRefMutex);
    m_dataSpace = dataSpace;
    // The key of a map entry can change only while its node is out of the map. Reinserting the
    // same node allocates nothing, so once constructed, an object can't lose its entry for lack of
    // memory.
    Index::node_type entry = s_index.extract(m_place);
    entry.key() = key;
    m_place = s_index.insert(std::move(entry));
}

// -- Records

// The unit's list of references exists from its first reference until DisposeKQRefList.
static MgErr EnterInList(Gexon* unit, KQRef& ref)
{
    const ThMutexHolder holder(gKQRefMutex);
    // The gate and the list entry both use selfRef, so the refnum must exist before this call.
    ref.gate = CallGate::Make(ref.selfRef);
    if (!ref.gate)
        return kMemErr;
    if (!unit->m_clientRefs.list)
        unit->m_clientRefs.list.reset(new (std::nothrow) GenericList<uint32_t>);
    const MgErr err = unit->m_clientRefs.list ? unit->m_clientRefs.list->Insert(ref.selfRef, kListEnd) : kMemErr;
    // Counted only after the insertion succeeded, because DeleteKQRefObj subtracts only for
    // references it finds in the list.
    if (!err && ref.refFlags & kKQRefUncounted)
        unit->m_clientRefs.uncounted++;
    return err;
}

MgErr NewKQRefObj(Gexon* unit, uint32_t appRef, KqroFlags kqroFlags, KQRefOptions options, KQRef** out, int32_t classIdOrDefault)
{
    // After this error and the next, *out keeps its old value.
    if (!unit)
        return kArgErr;
    AppRefCore* const app = ResolveJQAppRef(appRef);
    if (!app)
        return kMemErr;
    *out = nullptr;
    std::unique_ptr<KQRef> ref;
    if (const MgErr err = CodeOf([&] { ref = std::make_unique<KQRef>(); }))
        return err;
    ref->app = app;
    ref->appRef = appRef;
    ref->kqroFlags = kqroFlags | kKqroAuthenticated | kKqroAccessGranted;
    ref->refFlags = options;
    ref->targetDS = unit->m_execution.dataBlock;
    // For a clone, the reference is listed under the original, while targetDS starts as the
    // clone's own data block.
    ref->targetKQ = unit->GetOriginal();
    ref->classId = classIdOrDefault ? classIdOrDefault : GetJQObjClass(unit);
    ref->selfRef = gKQRefJar.NewCookie(ref.get());
    if (!ref->selfRef)
        return kMemErr;
    if (const MgErr err = EnterInList(ref->targetKQ, *ref)) {
        // The jar must forget the refnum before the unique_ptr deletes the record, or the refnum
        // would lead to freed memory.
        gKQRefJar.DisposeCookie(ref->selfRef);
        return err;
    }
    app->openRefs++;
    *out = ref.release();
    return kNoErr;
}

bool DeleteKQRefObj(KQRef* ref)
{
    // The order of declaration matters: locals are destroyed in reverse, so the holder goes first.
    const std::shared_ptr<RemoteRecord> record = std::move(ref->remoteRecord);  // deleted after the lock is released, as is the next one
    const LinkIdentity openedBy = std::move(ref->openedBy);
    const ThMutexHolder holder(gKQRefMutex);
    ref->gate->End();
    gKQRefJar.DisposeCookie(ref->selfRef);
    Gexon* const unit = ref->targetKQ;
    // The unit is null if it was deleted during calls, and its list may be gone already. Then
    // nothing is removed and the result is false.
    const bool wasListed = unit && unit->m_clientRefs.list && unit->m_clientRefs.list->Remove(ref->selfRef);
    if (wasListed && ref->refFlags & kKQRefUncounted)
        unit->m_clientRefs.uncounted--;
    ref->app->openRefs--;
    // The RefSpace members lock gKQRefMutex again as they are destroyed, so the mutex must let its
    // holder re-enter.
    delete ref;
    return wasListed;
}

// The copy lets a caller release references while it walks through them, although each deletion
// changes the unit's list.
std::vector<uint32_t> RefsOfKQ(const Gexon* unit)
{
    const ThMutexHolder holder(gKQRefMutex);
    return unit->m_clientRefs.list ? std::vector<uint32_t>(unit->m_clientRefs.list->begin(), unit->m_clientRefs.list->end()) : std::vector<uint32_t>();
}

KQRef* ResolveKQRef(uint32_t ref)
{
    KQRef* record = nullptr;
    // Refnum 0 gives null without a report; only other unknown numbers are reported.
    if (ref && gKQRefJar.GetCookieInfo(ref, &record))
        DBG_REPORT(kDPrintf, "ResolveKQRef: couldn't find " << DbgFmtHex(ref) << " in cookie jar");
    return record;
}

// -- Questions. The record may be deleted as soon as the lock is released.

template <class Ask> static auto AskRef(uint32_t ref, Ask ask) -> decltype(ask(std::declval<KQRef&>()))
{
    const ThMutexHolder holder(gKQRefMutex);
    KQRef* const record = ResolveKQRef(ref);
    // An invalid refnum gives the value-initialized result: null, false or, for a reservation,
    // kKQRefFree.
    return record ? ask(*record) : decltype(ask(*record))();
}

bool KQRefIsARefNum(uint32_t ref) { return ref && gKQRefJar.IsACookie(ref); }
bool KQRefIsAuthenticated(uint32_t ref) { return ResolveKQRef(ref) != nullptr; }
bool IsLocalKQRef(uint32_t ref) { return AskRef(ref, [](KQRef& record) { return record.app->IsThisApp(); }); }
KQRefReservation KQRefGetRefReservation(uint32_t ref) { return AskRef(ref, [](KQRef& record) { return record.reservation; }); }
Gexon* TargetKQ(uint32_t ref) { return AskRef(ref, [](KQRef& record) { return record.targetKQ; }); }
// The return type must be spelled out: otherwise the lambda would return a RefSpace, which can't
// be copied.
DataSpace* TargetDS(uint32_t ref) { return AskRef(ref, [](KQRef& record) -> DataSpace* { return record.targetDS; }); }
DataSpace* PxCallerDS(uint32_t ref) { return AskRef(ref, [](KQRef& record) { return record.proxyCaller; }); }

Gexon* KQRefToKQ(uint32_t ref)
{
    return AskRef(ref, [](KQRef& record) { return record.app->IsThisApp() ? record.targetKQ : nullptr; });
}

bool KQRef_CheckAndClearKQRefPromptAtCloseMask(KQRef* ref)
{
    const bool was = ref->refFlags & kKQRefPromptAtClose;
    ref->refFlags &= ~kKQRefPromptAtClose;
    return was;
}

// Returns the data space that the reference calls. With a proxy caller, only the proxy's header has it.
static DataSpace* InstanceOf(const KQRef* ref)
{
    return ref->proxyCaller ? reinterpret_cast<DataSpace*>(ref->proxyCaller->Header()->callerWord) : ref->targetDS;
}

// An override wins. Next comes the instance that the reference calls, if ownChoice or the record's
// flag asks for it and there is one. Otherwise it is the unit's own data block, or null once the
// unit is deleted.
DataSpace* KQRefEffectiveDS(const KQRef* ref, bool ownChoice)
{
    if (ref->dataSpaceOverride)
        return ref->dataSpaceOverride;
    if (ownChoice || ref->refFlags & kKQRefOwnChoiceOfDS)
        if (DataSpace* const instance = InstanceOf(ref))
            return instance;
    return ref->targetKQ ? ref->targetKQ->m_execution.dataBlock : nullptr;
}

DSHeader* GetDSFromKQRef(uint32_t ref)
{
    return AskRef(ref, [](KQRef& record) {
        const DataSpace* const dataSpace = KQRefEffectiveDS(&record, false);
        // Valid as long as the reference holds it: another thread may release the reference.
        return dataSpace ? dataSpace->Header() : nullptr;
    });
}
