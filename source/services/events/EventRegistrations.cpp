#include "services/events/EventRegistrations.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/lists/CookieJar.h"
#include "core/memory/AutoDeletor.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/systems/EContext.h"
#include "headless/interfaces/IAppServerExec.h"
#include "objects/IsARefnum.h"
#include "objects/ObjMgrImports.h"
#include "objects/sessions/GMSession.h"
#include "services/events/WantedRefs.h"
#include "types/core/DSTM.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include <string>

namespace {

// A copy of what compiled code gave, so that it may do with its own what it likes.
class KeptValue {
public:
    KeptValue() = default;
    KeptValue(KeptValue&& other) noexcept { Swap(other); }
    KeptValue& operator=(KeptValue&& other) noexcept { return Swap(other), *this; }
    ~KeptValue() { DisposeDatum(m_type, m_datum); }

    [[nodiscard]] MgErr Take(const TDR& type, const void* value)
    {
        m_type = type;
        return value ? NewDatumCopy(type, value, &m_datum) : MgErr(kMemErr);
    }
    const void* Datum() const { return m_datum; }

private:
    void Swap(KeptValue& other)
    {
        std::swap(m_type, other.m_type);
        std::swap(m_datum, other.m_datum);
    }
    TDR m_type;
    void* m_datum = nullptr;
};

// What one entry wants.
struct Wish {
    EventKind kind{};
    WantedRefs refs;
    KeptValue value;  // that the refs are from
    std::string name;
    std::shared_ptr<EventCallback> callback;
};

// Its record belongs to compiled code, too: the engine never reads its own data from there.
class EventRegistrationObject {
public:
    EventRegistrationObject(int32_t count, int32_t isForCallbacks);
    ~EventRegistrationObject();
    void AddRef() { m_refs++; }
    void Release()
    {
        if (--m_refs == 0)
            delete this;
    }

    MgErr Register();
    MgErr UnregisterAll();
    void Close(int32_t force);
    void TellLibraries(int32_t argument) const;  // that nobody waits for events of their sessions any more
    // Of sessions that go. The caller holds the registration lock, and the mutex of the objects.
    void AddEventsOf(const RefObject* object, std::vector<uint32_t>* codes) const;
    void Forget(const RefObject* object);
    DynEventRegHandle Info() const { return m_info; }
    int32_t Count() const { return int32_t(m_wishes.size()); }
    uint32_t Queue() const { return m_queue; }

private:
    struct Change {
        DynEventEntry* entry;
        Wish* place;
        Wish wish;
        MgErr err = kNoErr;
    };
    void ReadEntries(std::vector<Change>* changes);
    [[nodiscard]] MgErr Enter(const Wish& wish) const;
    void Leave(const Wish& wish) const;

    std::vector<Wish> m_wishes;
    AutoDSHandle<DynEventRegHandle> m_info;
    uint32_t m_queue = 0;
    bool m_isClosed = false;  // under the registration lock
    std::atomic<int32_t> m_refs = 0;
};
using RegistrationPtr = CountedPtr<EventRegistrationObject>;

}  // namespace

static constinit CookieJar<EventRegistrationObject*> gDynamicEventRegJar;

// It stays while the caller has it.
static RegistrationPtr Find(uint32_t refnum)
{
    EventRegistrationObject* found = nullptr;
    const ThMutexHolder lock(gEventOracle.RegistrationLock());
    (void)gDynamicEventRegJar.GetCookieInfo(refnum, &found);  // null: there is none
    return found;
}

// -- One registration

EventRegistrationObject::EventRegistrationObject(int32_t count, int32_t isForCallbacks) : m_wishes(uint32_t(count))
{
    m_info.Reset(OrThrow(reinterpret_cast<DynEventRegHandle>(DSNewHClr(uint32_t(count) * sizeof(DynEventEntry) + sizeof(DynEventRegInfo)))));
    OrThrow(gEventOracle.CreateQueueObject(&m_queue, 0));
    **m_info.Get() = {m_queue, isForCallbacks, count};
}

static TDR TypeOf(const DSTM* map, int32_t index, int32_t first) { return map && index >= first ? map->GetTME(uint32_t(index)).GetTD() : TDR(); }

EventRegistrationObject::~EventRegistrationObject()
{
    DynEventEntry* const entries = (*m_info.Get())->Entries();
    for (int32_t i = 0; i < Count(); i++)
        if (entries[i].extra)
            DSDisposePtr(entries[i].extra);
}

static MgErr CheckSources(const EventKind& kind, const WantedRefs& refs)
{
    for (const uint32_t ref : refs)
        if (const MgErr err = CheckEventSource(kind, ref)) {
            DBG_REPORT(kDPrintf, "DynEventRegister err=" << err);
            return err;
        }
    return kNoErr;
}

static MgErr ReadEntry(const DynEventEntry& entry, Wish* wish)
{
    const TDR type = TypeOf(entry.map, entry.refType, 1);
    wish->kind = {entry.eventSource, entry.eventCode, entry.eventFlags};
    if (entry.name)
        wish->name = entry.name;
    if (type)
        if (const MgErr err = wish->value.Take(type, entry.refs))
            return err;
    if (type || entry.refs)
        if (const MgErr err = CollectRefs(type, type ? wish->value.Datum() : entry.refs, &wish->refs))
            return err;
    return CheckSources(wish->kind, wish->refs);
}

// wish still has the callback of the former one.
static MgErr OpenCallback(const DynEventEntry& entry, Wish* wish)
{
    const std::shared_ptr<EventCallback> former = std::exchange(wish->callback, nullptr);
    if (!(entry.flags & kCallsUnit))
        return kNoErr;
    if (!entry.callback)
        return kBadKQRefErr;
    if (entry.parameterStays && former)
        return EventCallback::Create(entry.callback, former->ParameterType(), former->Parameter(), &wish->callback);
    return EventCallback::Create(entry.callback, TypeOf(entry.map, entry.parameterType, 0), entry.parameter, &wish->callback);
}

static bool StaysAsItIs(const DynEventEntry& entry)
{
    return !TypeOf(entry.map, entry.refType, 1) && entry.formerRefs && entry.formerRefs == entry.refs;
}

MgErr EventRegistrationObject::Enter(const Wish& wish) const
{
    for (const uint32_t ref : wish.refs)
        if (const MgErr err = gEventOracle.RegisterForEvent(wish.kind, {m_queue, ref, wish.callback}))
            return err;
    return kNoErr;
}

void EventRegistrationObject::Leave(const Wish& wish) const
{
    for (const uint32_t ref : wish.refs)
        (void)gEventOracle.UnregisterForEvent(wish.kind, m_queue, ref);  // the queue is there
}

void EventRegistrationObject::ReadEntries(std::vector<Change>* changes)
{
    DynEventEntry* const entries = (*m_info.Get())->Entries();
    const ThMutexHolder lock(gEventOracle.RegistrationLock());  // another thread may be about to replace what they point to
    for (int32_t i = 0; i < Count(); i++) {
        if (StaysAsItIs(entries[i]))
            continue;
        Change& change = changes->emplace_back(Change{&entries[i], &m_wishes[uint32_t(i)], {}});
        change.wish.callback = change.place->callback;
        change.err = CodeOf([&] { return ReadEntry(entries[i], &change.wish); });
    }
}

MgErr EventRegistrationObject::Register()
{
    std::vector<Change> changes;  // first what they bring, then what was there before: both end without the lock
    ReadEntries(&changes);
    MgErr err = kNoErr;
    for (Change& change : changes) {
        err = err ? err : change.err;
        err = err ? err : CodeOf([&] { return OpenCallback(*change.entry, &change.wish); });
        if (err)
            change.wish = {};  // nor do the entries behind it want anything
    }
    const ThMutexHolder lock(gEventOracle.RegistrationLock());
    if (m_isClosed)
        return kNoEventRegErr;
    for (auto& [entry, place, wish, ignored] : changes) {
        std::swap(*place, wish);
        Leave(wish);
        err = err ? err : Enter(*place);
        entry->refs = place->value.Datum() ? place->value.Datum() : place->refs.empty() ? nullptr : entry->refs;
        entry->formerRefs = nullptr;
        entry->parameter = place->callback ? place->callback->Parameter() : nullptr;
        entry->name = place->name.empty() ? nullptr : place->name.c_str();
    }
    return err;
}

MgErr EventRegistrationObject::UnregisterAll()
{
    std::vector<Wish> former(m_wishes.size());
    const ThMutexHolder lock(gEventOracle.RegistrationLock());
    if (m_isClosed)
        return kNoEventRegErr;
    m_wishes.swap(former);
    for (const Wish& wish : former)
        Leave(wish);
    return kNoErr;
}

void EventRegistrationObject::Close(int32_t force)
{
    const ThMutexHolder lock(gEventOracle.RegistrationLock());
    m_isClosed = true;
    (void)gEventOracle.DestroyQueueObject(m_queue, force);  // with all that is registered for it
}

// -- Sessions of libraries

static const RefObject* AsObject(uint32_t refnum) { return reinterpret_cast<const RefObject*>(uintptr_t(refnum)); }

static RefObjSession SessionOf(uint32_t refnum)
{
    const ThMutexHolder hold(gRefObjMutex);
    const RefObject* const object = AsObject(refnum);
    return RefObjLookupRefnum(object, false) && !object->sessions.empty() ? object->sessions[0] : RefObjSession();
}

static uint32_t EventCodeOf(const EventKind& kind) { return kind.type & 0x1FFFFFFF; }

void EventRegistrationObject::TellLibraries(int32_t argument) const
{
    for (const Wish& wish : m_wishes)
        for (const uint32_t ref : wish.refs)
            if (IsUDRefnumEventSource(wish.kind.source))
                if (const RefObjSession session = SessionOf(ref); session.id)
                    (void)GMUnregisterSesnEvents(session.session, session.id, int32_t(EventCodeOf(wish.kind)), argument);  // it is over either way
}

void EventRegistrationObject::AddEventsOf(const RefObject* object, std::vector<uint32_t>* codes) const
{
    for (const Wish& wish : m_wishes)
        for (const uint32_t ref : wish.refs)
            if (IsUDRefnumEventSource(wish.kind.source) && StandsForSameSession(AsObject(ref), object))
                codes->push_back(EventCodeOf(wish.kind));
}

void EventRegistrationObject::Forget(const RefObject* object)
{
    for (Wish& wish : m_wishes)
        if (IsUDRefnumEventSource(wish.kind.source))
            std::erase_if(wish.refs, [&](uint32_t ref) {
                const bool goes = StandsForSameSession(AsObject(ref), object);
                if (goes)
                    (void)gEventOracle.UnregisterForEvent(wish.kind, m_queue, ref);  // the queue is there
                return goes;
            });
}

template <class Visit> static void ForEachRegistration(Visit visit)
{
    CookieList refnums;
    if (!gDynamicEventRegJar.IsValid())
        return;
    const ThMutexHolder lock(gEventOracle.RegistrationLock());
    (void)gDynamicEventRegJar.GetCookieList(refnums);  // without memory, as if there were none
    for (int32_t i = 0; i < refnums.Count(); i++)
        if (const RegistrationPtr registration = Find(refnums.At(i)))
            visit(*registration);
}

std::vector<uint32_t> GetUDRefnumEvents(const RefObject* object)
{
    std::vector<uint32_t> codes;
    ForEachRegistration([&](const EventRegistrationObject& each) { each.AddEventsOf(object, &codes); });
    return codes;
}

void UnregisterUDRefnumEvents(const RefObject* object)
{
    ForEachRegistration([&](EventRegistrationObject& each) { each.Forget(object); });
}

// -- What programs call

static void EndWithRun(void* refnum) { (void)DynEventFreeRegInfo(nullptr, uint32_t(uintptr_t(refnum)), 1, 0, 0); }  // the program may have ended it

static void* AsArgument(uint32_t refnum) { return reinterpret_cast<void*>(uintptr_t(refnum)); }

static RegistrationPtr New(int32_t count, int32_t isForCallbacks, uint32_t* refnum)
{
    RegistrationPtr made(new EventRegistrationObject(count, isForCallbacks));
    *refnum = gDynamicEventRegJar.NewCookie(made);
    if (!*refnum) {
        made->Close(0);
        return nullptr;
    }
    made->AddRef();  // the jar's
    if (GetCurrentQElement())
        RTSetCleanupProc(EndWithRun, AsArgument(*refnum), kCleanupOnIdle);
    return made;
}

DynEventRegHandle DynEventAllocRegInfo(int32_t count, int32_t isForCallbacks, uint32_t* refnum)
{
    constexpr int32_t kMostEntries = INT32_MAX / sizeof(DynEventEntry) - 1;
    if (!refnum || count < 0 || count > kMostEntries)
        return nullptr;
    RegistrationPtr registration = Find(*refnum);
    if (registration && !isForCallbacks)
        return registration->Count() == count ? registration->Info() : nullptr;
    if (registration)
        (void)DynEventFreeRegInfo(nullptr, *refnum, 0, 0, 0);  // another thread may have ended it
    *refnum = 0;
    registration = New(count, isForCallbacks, refnum);
    return registration ? registration->Info() : nullptr;
}

MgErr DynEventRegister(DSHeader*, uint32_t refnum, DynEventRegHandle info, int32_t registers, int32_t)
{
    const RegistrationPtr registration = Find(refnum);
    if (!registration || registration->Info() != info)
        return kNoEventRegErr;
    return registers ? registration->Register() : registration->UnregisterAll();
}

MgErr DynEventFreeRegInfo(DSHeader*, uint32_t refnum, int32_t force, int32_t unregisterArgument, int32_t)
{
    EventRegistrationObject* ended = nullptr;
    RTSetCleanupProc(EndWithRun, AsArgument(refnum), kCleanupRemove);
    {
        const ThMutexHolder lock(gEventOracle.RegistrationLock());
        if (const MgErr err = gDynamicEventRegJar.DisposeCookie(refnum, &ended))
            return err;
    }
    ended->Close(force);
    ended->TellLibraries(unregisterArgument);
    ended->Release();
    return kNoErr;
}

uint32_t FindEventRegistration(uint32_t refnum, DynEventRegHandle* info)
{
    const RegistrationPtr registration = Find(refnum);
    *info = registration ? registration->Info() : nullptr;
    return registration ? registration->Queue() : 0;
}

MgErr DynEventCheckRegInfo(int32_t count, const uint32_t* current, uint32_t* observed, uint32_t occurrence)
{
    MgErr err = kNoErr;
    if (!current || !observed)
        return kArgErr;
    for (int32_t i = 0; i < count; i++) {
        if (current[i] == observed[i])
            continue;
        if (const RegistrationPtr former = Find(observed[i]))
            err = gEventOracle.UnobserveQueue(former->Queue(), occurrence);
        observed[i] = 0;
        if (const RegistrationPtr next = Find(current[i])) {
            err = gEventOracle.ObserveQueue(next->Queue(), occurrence);
            observed[i] = current[i];
        }
    }
    return err;
}

void DynEventAllocGUIDInfo() {}

// -- Start and end

static int32_t IsEventReqOrCallbackRefNum(JQContext*, int32_t refnum, int32_t) { return gDynamicEventRegJar.IsACookie(uint32_t(refnum)); }

MgErr InitEventRegistrations()
{
    MgErr err = gDynamicEventRegJar.IsValid() ? MgErr(kNoErr) : gDynamicEventRegJar.Create();
    for (const int32_t kind : {kRefCallback, kRefEventReg})
        err = err ? err : RegisterIsARefnumFunction(kind, IsEventReqOrCallbackRefNum);
    return err;
}

void UninitEventRegistrations()
{
    CookieList left;
    (void)gDynamicEventRegJar.GetCookieList(left);  // without memory they stay
    for (int32_t i = 0; i < left.Count(); i++)
        (void)DynEventFreeRegInfo(nullptr, left.At(i), 1, 0, 0);
    (void)gDynamicEventRegJar.Dispose();
}
