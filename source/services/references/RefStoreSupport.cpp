/*
 * Keeps text objects under numbers and optional names, and passes a lock on each from one caller
 * to the next. RefStoreSupport_Run holds the store's mutex for a whole operation, packs its
 * arguments into a Call and lets RefStore::Run choose the method. A caller that can't have a lock
 * is queued with its occurrence and returns; Write or Delete sets the occurrence, and the caller
 * must then call again with kRefStoreWaited to learn the outcome. Failures inside are thrown or
 * returned, and leave as error codes.
 */
#include "services/references/RefStoreSupport.h"
#include "core/Guarded.h"
#include "core/lists/CookieJar.h"
#include "core/memory/MemoryManager.h"
#include "core/signals/Occurrence.h"
#include "core/threads/Lock.h"
#include "core/times/Clock.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <deque>
#include <map>
#include <memory>

namespace {

struct StoredObject {
    int32_t lockCount = 1;          // 1 if the object is free; below 0: number of waiters
    std::deque<uint32_t> waiters{}; // their occurrences, first come first served
    std::string data{}, name{};
    // False also between the release by one caller and the return of the waiter that the lock was
    // passed to; lockCount is below 1 then.
    bool isLocked = false;
    double created = 0;
    uint32_t index = 0, reads = 0, writes = 0, waits = 0;
};

std::string Hex(uint32_t reference)
{
    // Room for "0x", eight digits and the terminating null, 11 characters in all. Shorter numbers
    // are padded to six digits: 0x1a2b gives "0x001a2b".
    char text[12];
    snprintf(text, sizeof text, "0x%06lx", static_cast<unsigned long>(reference));
    return text;
}

// Throws if the text can't be stored, so callers copy texts before they change an object.
void PutText(OrNull<LStrHandle*> to, const std::string& text) { OrThrow(SetLStrHandleText(to, text.data(), int32_t(text.size()))); }

}  // namespace

class RefStore {
public:
    // The arguments of one call. The pointers belong to the caller; `flags` carries the request in
    // and the answers out.
    struct Call {
        uint32_t* reference;
        LStrHandle *name, *data;
        RefStoreFlags* flags;
        uint32_t occurrence;
        RefStoreReferences*** references;
        RefStoreObjectInfo* info;
        std::string message{};

        bool Has(RefStoreFlags flag) const { return *flags & flag; }
        void Answer(RefStoreFlags flag) { *flags |= flag; }
    };

    bool Init() { return !m_jar.Create(); }
    ~RefStore()
    {
        // Needs the jar, so it comes before the jar is disposed of. Clumps that still wait for a
        // lock are woken.
        DeleteAll();
        (void)m_jar.Dispose();
    }

    MgErr Run(RefStoreOperation operation, Call* call);

private:
    static constexpr RefStoreFlags kAnswers = kRefStoreNotLocked | kRefStoreQueued | kRefStoreIsLocked | kRefStoreCreated;

    StoredObject* Find(uint32_t reference) const
    {
        StoredObject* object = nullptr;
        return m_jar.GetCookieInfo(reference, &object) ? nullptr : object;
    }
    MgErr FindOrCreate(Call* call);
    MgErr FindByName(const std::string& name, Call* call) const;
    MgErr Create(const std::string& name, Call* call);
    MgErr Use(RefStoreOperation operation, StoredObject* object, bool waited, bool gaveUp, Call* call);
    void Lock(StoredObject* object, bool waited, bool gaveUp, Call* call);
    MgErr Write(StoredObject* object, Call* call);
    void Delete(uint32_t reference);
    void DeleteAll();
    void List(Call* call);
    void TellOfChange() const
    {
        if (m_listChanged)
            (void)Occur(m_listChanged);
    }

    ::Lock<"RefStoreSupport"> m_lock;
    // Holds plain pointers. The store owns the objects, and Delete frees them.
    CookieJar<StoredObject*> m_jar;
    // Holds only objects with a name; each name belongs to one object.
    std::map<std::string, uint32_t> m_names;
    // m_static is the reference of the static object, and m_listChanged the occurrence to set when
    // objects come or go. Both are 0 if there is none.
    uint32_t m_static = 0, m_created = 0, m_listChanged = 0;
    friend MgErr RefStoreSupport_Run(RefStore**, RefStoreOperation, uint32_t*, LStrHandle*, LStrHandle*, RefStoreFlags*, uint32_t,
                                     RefStoreReferences***, OrNull<LStrHandle*>, RefStoreObjectInfo*);
};

// -- Finding and making

MgErr RefStore::FindByName(const std::string& name, Call* call) const
{
    const auto found = m_names.find(name);
    if (found != m_names.end()) {
        *call->reference = found->second;
        return kNoErr;
    }
    call->message = name.empty() ? "You cannot lookup anonymous objects (name = \"\")."
                                 : "Currently, there exist no object with the name '" + name + "'.";
    return kArgErr;
}

MgErr RefStore::FindOrCreate(Call* call)
{
    const std::string name = StdStringFromLStr(*call->name);
    const MgErr err = call->Has(kRefStoreByName) ? FindByName(name, call) : kNoErr;
    // Without kRefStoreCreate the result of the lookup is final; if no name was asked for either,
    // the reference stays as it is and the call succeeds. With it, only a successful lookup by
    // name ends here.
    if (!call->Has(kRefStoreCreate) || (call->Has(kRefStoreByName) && !err))
        return err;
    // While there is a static object, nothing new is created. The call succeeds with the static
    // reference and a message.
    if (!m_static)
        return Create(name, call);
    *call->reference = m_static;
    call->message = "Static object (" + Hex(m_static) + ") already exists!";
    return kNoErr;
}

MgErr RefStore::Create(const std::string& name, Call* call)
{
    // Anonymous objects never collide here, because the empty name isn't entered in the map. For a
    // name in use, the caller gets the existing reference along with the error.
    if (const auto same = m_names.find(name); same != m_names.end()) {
        *call->reference = same->second;
        call->message = "An object with the name '" + name + "' already exists.";
        return kArgErr;
    }
    *call->reference = 0;
    auto object = std::make_unique<StoredObject>();
    object->name = name;
    object->data = StdStringFromLStr(*call->data);
    GetFloat64Time(&object->created);
    const uint32_t reference = m_jar.NewCookie(object.get());
    if (!reference)
        return kMemErr;
    // Until the name is entered, `object` remains the owner. If that fails, the cookie is taken
    // back, so that no reference to a destroyed object is left.
    if (!name.empty())
        if (const MgErr err = CodeOf([&] { m_names.emplace(name, reference); })) {
            (void)m_jar.DisposeCookie(reference);
            return err;
        }
    // Now the store owns the object. Indexes count creations from 0 and aren't used again after a
    // deletion.
    object.release()->index = m_created++;
    *call->reference = reference;
    // Removes the message that a failed FindByName may have left.
    call->message.clear();
    call->Answer(kRefStoreCreated);
    if (call->Has(kRefStoreStatic))
        m_static = reference;
    TellOfChange();
    return kNoErr;
}

// -- Locks

void RefStore::Lock(StoredObject* object, bool waited, bool gaveUp, Call* call)
{
    const auto place = std::ranges::find(object->waiters, call->occurrence);
    const bool isQueued = waited && place != object->waiters.end();
    const bool isHandedOver = object->lockCount < 1 && !object->isLocked;  // to a waiter that hasn't come back for the lock yet
    if (waited ? isHandedOver && !isQueued : object->lockCount > 0) {
        // Copied first: if this throws, the lock hasn't been taken.
        PutText(call->data, object->data);
        object->lockCount -= !waited;
        object->isLocked = true;
        return;
    }
    const bool goesOnWaiting = !waited || (isQueued && !gaveUp);
    if (!goesOnWaiting)
        PutText(call->data, object->data);  // data may be read without the lock
    call->Answer(goesOnWaiting ? kRefStoreNotLocked | kRefStoreQueued : kRefStoreNotLocked);
    // A first request joins the queue. A queued caller that gives up leaves it and returns its
    // count, and one that goes on waiting keeps its place.
    if (!waited) {
        object->waiters.push_back(call->occurrence);
        object->lockCount--;
        object->waits++;
    } else if (isQueued && gaveUp) {
        object->waiters.erase(place);
        object->lockCount++;
    }
}

// Stores the data and releases the lock, which passes to the first waiter that still exists.
MgErr RefStore::Write(StoredObject* object, Call* call)
{
    if (!object->isLocked) {
        call->message = "Object " + Hex(*call->reference) + " not locked - cannot set data.";
        return kNotLockedErr;
    }
    if (!call->Has(kRefStoreOnlyRelease))
        object->data = StdStringFromLStr(*call->data);
    object->writes++;
    object->isLocked = false;
    // Each round returns one count, first that of the writer and then that of each waiter that is
    // gone. With a count of -2 and the first of two waiters gone, it goes to -1, then to 0 when
    // the second is woken. If that one is gone too, it ends at 1 and the object is free.
    for (bool isGone = true; isGone;) {
        object->lockCount++;
        isGone = !object->waiters.empty();
        if (isGone) {
            const uint32_t next = object->waiters.front();
            object->waiters.pop_front();
            isGone = Occur(next) != kNoErr;
        }
    }
    return kNoErr;
}

// -- The rest

void RefStore::Delete(uint32_t reference)
{
    StoredObject* found = nullptr;
    if (m_jar.DisposeCookie(reference, &found))
        return;
    const std::unique_ptr<StoredObject> object(found);
    if (!object->name.empty())
        m_names.erase(object->name);
    if (m_static == reference)
        m_static = 0;
    // Woken waiters call again, no longer find the object, and get kArgErr with
    // kRefStoreNotLocked.
    for (const uint32_t waiter : object->waiters)
        (void)Occur(waiter);
    TellOfChange();
}

void RefStore::DeleteAll()
{
    // Works on a copy of the list, since Delete changes the jar.
    CookieList all;
    (void)m_jar.GetCookieList(all);
    for (int32_t i = 0; i < all.Count(); i++)
        Delete(all.At(i));
}

void RefStore::List(Call* call)
{
    CookieList all;
    OrThrow(m_jar.GetCookieList(all));
    // One number for the count and one for each reference: 16 bytes for three objects.
    OrThrow(DSSetHandleSizeOrNewHandle(call->references, uint32_t(sizeof(int32_t) * (1 + all.Count()))));
    (**call->references)->count = all.Count();
    for (int32_t i = 0; i < all.Count(); i++)
        (**call->references)->references[i] = all.At(i);
    // There is one listener at a time. A later call replaces it, and a call with 0 leaves it in
    // place.
    if (call->occurrence)
        m_listChanged = call->occurrence;
}

MgErr RefStore::Use(RefStoreOperation operation, StoredObject* object, bool waited, bool gaveUp, Call* call)
{
    switch (operation) {
    case kRefStoreRead:
        PutText(call->data, object->data);
        object->reads++;
        if (object->isLocked)
            call->Answer(kRefStoreIsLocked);
        return kNoErr;
    case kRefStoreLock:
        Lock(object, waited, gaveUp, call);
        return kNoErr;
    case kRefStoreWrite:
        return Write(object, call);
    case kRefStoreDelete:
        // The texts are copied before Delete destroys the object.
        PutText(call->name, object->name);
        PutText(call->data, object->data);
        Delete(*call->reference);
        return kNoErr;
    case kRefStoreInfo:
        // The assignment below replaces the whole record, so the name handle is filled first and
        // then carried over.
        PutText(&call->info->name, object->name);
        *call->info = {object->created, object->index, object->reads,      object->writes,
                       object->waits,   uint32_t(object->data.size()), call->info->name, object->isLocked};
        return kNoErr;
    default:
        // Only kRefStoreName comes here. Without kRefStoreWantName it just tells whether the
        // reference is valid.
        if (call->Has(kRefStoreWantName))
            PutText(call->name, object->name);
        return kNoErr;
    }
}

MgErr RefStore::Run(RefStoreOperation operation, Call* call)
{
    // Read before the answers are cleared, because they share bits: kRefStoreNotLocked is
    // kRefStoreGiveUp, and kRefStoreQueued is kRefStoreWaited. A queued caller receives 0x03.
    // Passed back unchanged, that means giving up; to go on waiting it must pass 0x02 without
    // 0x01.
    const bool waited = call->Has(kRefStoreWaited), gaveUp = call->Has(kRefStoreGiveUp);
    *call->flags &= ~kAnswers;
    if (operation == kRefStoreFindStatic)
        *call->flags |= kRefStoreStatic;
    // Replaces the caller's reference for whatever operation follows, also for a deletion.
    if (call->Has(kRefStoreStatic) && m_static) {
        *call->reference = m_static;
        call->message = "Using static object " + Hex(m_static) + ".";
    }
    switch (operation) {
    case kRefStoreFind:
    case kRefStoreFindStatic: return FindOrCreate(call);
    case kRefStoreList: return List(call), kNoErr;
    case kRefStoreDeleteAll: return DeleteAll(), kNoErr;
    default: break;
    }
    if (operation < kRefStoreFind || operation > kRefStoreName) {
        call->message = "Invalid operation (" + std::to_string(operation) + ") on object " + Hex(*call->reference) + ".";
        return kArgErr;
    }
    if (StoredObject* const object = Find(*call->reference))
        return Use(operation, object, waited, gaveUp, call);
    call->message = "Object " + Hex(*call->reference) + " is not valid.";
    if (operation == kRefStoreLock)
        call->Answer(kRefStoreNotLocked);
    return kArgErr;
}

// -- For external code

MgErr RefStoreSupport_Init(RefStore** instance)
{
    *instance = nullptr;
    return CodeOf([&]() -> MgErr {
        auto store = std::make_unique<RefStore>();
        if (!store->Init())
            return kMemErr;
        *instance = store.release();
        return kNoErr;
    });
}

MgErr RefStoreSupport_Dispose(RefStore** instance)
{
    if (!*instance)
        return kArgErr;
    // Takes no lock, so no other call for this instance may be running.
    delete std::exchange(*instance, nullptr);
    return kNoErr;
}

MgErr RefStoreSupport_Run(RefStore** instance, RefStoreOperation operation, uint32_t* reference, LStrHandle* name, LStrHandle* data,
                          RefStoreFlags* flagsInOut, uint32_t occurrence, RefStoreReferences*** references, OrNull<LStrHandle*> message,
                          RefStoreObjectInfo* infoInOut)
{
    RefStore* const store = *instance;
    if (!store)
        return kArgErr;
    return CodeOf([&] {
        const std::lock_guard lock(store->m_lock);
        RefStore::Call call{reference, name, data, flagsInOut, occurrence, references, infoInOut};
        const MgErr err = store->Run(operation, &call);
        // Successful calls can have a message too, such as the one about the static object.
        // Without a message the caller's string isn't touched.
        if (!call.message.empty())
            PutText(message, call.message);
        return err;
    });
}
