/*
 * Carries out one registration: it turns the entries that compiled code filled in into wishes, and
 * enters these with the event oracle for the registration's queue. Each entry has a wish at the
 * same index, which owns copies of what the entry described; afterwards the entry points to those
 * copies. Register first prepares new wishes on the side, then swaps them in under the
 * registration lock. Close marks the object as ended and destroys the queue, after which nothing
 * can be registered. The remaining methods serve refnums whose types libraries define.
 */
#include "services/events/RegisteredEvents.h"
#include "components/IAppServerExec.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "objects/sessions/GMSession.h"
#include "types/core/DSTM.h"

EventRegistrationObject::EventRegistrationObject(int32_t count, bool isForCallbacks) : m_wishes(uint32_t(count))
{
    // Two entries, for example, need 2 * 64 + 12 = 140 bytes. If a step fails, the constructor
    // throws, so an existing object has both its record and its queue.
    m_info.Reset(OrThrow(reinterpret_cast<DynEventRegHandle>(DSNewHClr(uint32_t(count) * sizeof(DynEventEntry) + sizeof(DynEventRegInfo)))));
    OrThrow(gEventOracle.CreateQueueObject(&m_queue, 0));
    **m_info.Get() = {m_queue, isForCallbacks, count};
}

// An index below `first` means that there is no type. For refs that is 0 or less, for parameters
// only a negative number.
static TDR TypeOf(OrNull<const DSTM*> map, int32_t index, int32_t first)
{
    return map && index >= first ? map->GetTME(uint32_t(index)).GetTD() : TDR();
}

EventRegistrationObject::~EventRegistrationObject()
{
    // Only `extra` belongs to the entries. What `refs`, `parameter` and `name` point to after
    // Register isn't freed here, and the queue must have been destroyed by Close before.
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
    wish->kind = {EventSource(entry.eventSource), entry.eventCode, entry.eventFlags};
    if (entry.name)
        wish->name = entry.name;
    if (type)
        if (const MgErr err = wish->value.Take(type, entry.refs))
            return err;
    // With a type, the refnums are collected from the wish's own copy, so they agree with what the
    // entry will point to. An entry with neither type nor refs gives a wish without refnums, which
    // registers nothing.
    if (type || entry.refs)
        if (const MgErr err = CollectRefs(type, type ? wish->value.Datum() : entry.refs, &wish->refs))
            return err;
    return CheckSources(wish->kind, wish->refs);
}

// Opens the callback of the new wish. On entry wish->callback is still that of the wish before, whose parameter may be kept.
static MgErr OpenCallback(const DynEventEntry& entry, Wish* wish)
{
    const std::shared_ptr<EventCallback> former = std::exchange(wish->callback, nullptr);
    // Tested before the callback, so that an entry without refnums is no error even if it asks for
    // a unit and names none.
    if (wish->refs.empty())
        return kNoErr;
    if (!entry.callback)
        return entry.flags & kCallsUnit ? kBadKQRefErr : kNoErr;
    // The parameter is taken from the former callback, which `former` keeps alive until the new
    // one is created.
    if (entry.parameterStays && former)
        return EventCallback::Create(entry.callback, former->ParameterType(), former->Parameter(), &wish->callback);
    return EventCallback::Create(entry.callback, TypeOf(entry.map, entry.parameterType, 0), entry.parameter, &wish->callback);
}

static bool StaysAsItIs(const DynEventEntry& entry)
{
    // Equal pointers suffice only for entries without a type. Where there is a type, the data
    // behind the same address may have changed.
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
        (void)gEventOracle.UnregisterForEvent(wish.kind, m_queue, ref);  // can't fail: the queue exists
}

void EventRegistrationObject::ReadEntries(std::vector<Change>* changes)
{
    DynEventEntry* const entries = (*m_info.Get())->Entries();
    // The lock keeps other threads from replacing what the entries point to.
    const ThMutexHolder lock(gEventOracle.RegistrationLock());
    for (int32_t i = 0; i < Count(); i++) {
        if (StaysAsItIs(entries[i]))
            continue;
        // The pointer into m_wishes stays valid because the vector keeps the size that the
        // constructor gave it.
        Change& change = changes->emplace_back(Change{&entries[i], &m_wishes[uint32_t(i)], {}});
        change.wish.callback = change.place->callback;
        // Errors are stored with the change instead of ending the loop, so that Register can deal
        // with them in the order of the entries.
        change.err = CodeOf([&] { return ReadEntry(entries[i], &change.wish); });
    }
}

MgErr EventRegistrationObject::Register()
{
    // Holds the new wishes, and after the swap the former ones. Both are destroyed after the lock is released.
    std::vector<Change> changes;
    ReadEntries(&changes);
    MgErr err = kNoErr;
    for (Change& change : changes) {
        // If the second of three changed entries fails, the first is still registered, while the
        // second and third get empty wishes and so lose their former registrations.
        err = err ? err : change.err;
        err = err ? err : CodeOf([&] { return OpenCallback(*change.entry, &change.wish); });
        if (err)
            change.wish = {};  // after an error the later entries are cleared as well
    }
    const ThMutexHolder lock(gEventOracle.RegistrationLock());
    // Another thread may have closed the registration while the wishes were prepared without the
    // lock.
    if (m_isClosed)
        return kBadObjRefErr;
    for (auto& [entry, place, wish, ignored] : changes) {
        std::swap(*place, wish);
        // After the swap `wish` is the former one, so this ends the old registrations.
        Leave(wish);
        entry->refs = place->value.Datum() ? place->value.Datum() : place->refs.empty() ? nullptr : entry->refs;
        entry->formerRefs = nullptr;
        entry->parameter = place->callback ? place->callback->Parameter() : nullptr;
        // The pointer has to be taken after the swap, because the characters of a short string can
        // lie inside the string object itself.
        entry->name = place->name.empty() ? nullptr : place->name.c_str();
    }
    // Unchanged wishes are entered again, too: a changed entry may have removed a registration that both share.
    for (const Wish& wish : m_wishes) {
        // The remaining wishes are entered even after an error, and the first error is the one
        // returned.
        const MgErr entered = Enter(wish);
        err = err ? err : entered;
    }
    return err;
}

MgErr EventRegistrationObject::UnregisterAll()
{
    const ThMutexHolder lock(gEventOracle.RegistrationLock());
    if (m_isClosed)
        return kBadObjRefErr;
    // m_wishes is kept: the program may register again with what its entries point to.
    for (const Wish& wish : m_wishes)
        Leave(wish);
    return kNoErr;
}

void EventRegistrationObject::Close(bool force)
{
    const ThMutexHolder lock(gEventOracle.RegistrationLock());
    // Set under the same lock that Register holds while it enters wishes. Without the mark, a late
    // Register could enter wishes for a queue number that CreateQueueObject has already given to
    // someone else.
    m_isClosed = true;
    (void)gEventOracle.DestroyQueueObject(m_queue, force);  // also ends all registrations for this queue
}

// -- Sessions of libraries

static RefObjSession SessionOf(uint32_t refnum)
{
    // The mutex keeps the object from changing between the check that it exists and the reading of
    // its first session. The check has to come first, as the refnum may be out of date.
    const ThMutexHolder hold(gRefObjMutex);
    const RefObject* const object = AsObject(refnum);
    return RefObjLookupRefnum(object, kLockIsHeld) && !object->sessions.empty() ? object->sessions[0] : RefObjSession();
}

// Keeps the lower 29 bits: 0x200003E8 becomes 1000.
static uint32_t EventCodeOf(const EventKind& kind) { return kind.type & 0x1FFFFFFF; }

void EventRegistrationObject::TellLibraries(int32_t argument) const
{
    // Reads m_wishes without the registration lock. By now the refnum is out of the jar and the
    // object is closed, so neither Forget nor Register changes the wishes any more.
    for (const Wish& wish : m_wishes)
        for (const uint32_t ref : wish.refs)
            if (IsUDRefnumEventSource(wish.kind.source))
                if (const RefObjSession session = SessionOf(ref); session.id)
                    // The session's events have ended even if this returns an error.
                    (void)GMUnregisterSesnEvents(session.session, session.id, int32_t(EventCodeOf(wish.kind)), argument);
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
    // The refnums are removed from the wishes as well as from the oracle. Otherwise the next
    // Register would enter them again, and TellLibraries would look up sessions that are gone.
    for (Wish& wish : m_wishes)
        if (IsUDRefnumEventSource(wish.kind.source))
            std::erase_if(wish.refs, [&](uint32_t ref) {
                const bool goes = StandsForSameSession(AsObject(ref), object);
                if (goes)
                    (void)gEventOracle.UnregisterForEvent(wish.kind, m_queue, ref);  // can't fail: the queue exists
                return goes;
            });
}
