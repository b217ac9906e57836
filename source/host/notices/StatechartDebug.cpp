/*
 * Keeps a debugging session for each statechart of a unit, and passes the steps of running code to
 * the development host. A report finds or adds the session in a table, stores the activity or data
 * there, and then posts a message if a host is connected. Requests from the host look up the same
 * session to connect it, disconnect it, or fire the occurrence that the code waits for. Because a
 * step is stored before it is posted, a host that connects late can still fetch the current state.
 * The table's lock and a session's lock are never held together, nor during a post.
 */
#include "host/notices/StatechartDebug.h"
#include "components/IAppServerExec.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "core/signals/Occurrence.h"
#include "core/threads/Lock.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/dataspace/DataSpace.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "units/Gexon.h"
#include <algorithm>
#include <memory>
#include <set>
#include <vector>

namespace {

// StoreList copies this struct as it is into the list for the host, so its size and the order of
// its members have to agree with GetStatechartDebugListTD.
struct Activity {
    int32_t component, kind;
    bool operator==(const Activity&) const = default;
};

// A shared_ptr that was given a deleter calls it even if the pointer is null, which can happen
// after CopyData, so this has to accept null.
struct DisposeVariant {
    void operator()(OrNull<JqVariant*> variant) const { (void)JqVariantDestroy(variant); }
};
using Data = std::shared_ptr<const JqVariant>;  // the data is never changed, so that it can be copied without the lock

struct SessionId {
    LinkIdentity unit;
    std::string name;

    bool operator<(const SessionId& other) const
    {
        // The name decides only if CompareIgnoringPath gives 0. Units that it treats as equal
        // therefore share the session of a statechart.
        const int32_t order = unit.CompareIgnoringPath(other.unit);
        return order ? order < 0 : name < other.name;
    }
};

class ScDbgSession {
public:
    explicit ScDbgSession(SessionId id) : m_id(std::move(id)), m_occurrence(AllocOccur())
    {
        // When the constructor throws, the destructor doesn't run, so DeallocOccur never gets 0.
        if (!m_occurrence)
            throw std::bad_alloc();
    }
    ~ScDbgSession() { (void)DeallocOccur(m_occurrence); }
    ScDbgSession(const ScDbgSession&) = delete;
    ScDbgSession& operator=(const ScDbgSession&) = delete;

    const SessionId& Id() const { return m_id; }
    uint32_t Occurrence() const { return m_occurrence; }

    void Note(const Activity& activity);
    void SetData(Data data);
    void Read(std::vector<Activity>* activities, Data* data);

    // Tells the host, if one is connected. Sets *wait to true if the code has to wait for the host's answer.
    MgErr Report(OrNull<Gexon*> unit, RTOpCode op, int32_t a, int32_t b, int32_t* wait);
    void Connect(OrNull<Gexon*> unit);
    void Disconnect();

    bool m_isRegistered = false;  // a cleanup for the end of the run is registered; guarded by the table's lock

private:
    // In kNotConnected, reports are stored but not posted. In kConnected, the next report asks the
    // host to fetch everything. In kSynchronised, the host has been told to do so, and gets single
    // events.
    enum State { kNotConnected, kConnected, kSynchronised };

    State GetState();
    bool Advance(State from, State to);

    const SessionId m_id;
    const uint32_t m_occurrence;
    Lock<"statechart session"> m_lock;  // guards the members that follow
    State m_state = kNotConnected;
    std::vector<Activity> m_activities;
    Data m_data;
};

using Session = std::shared_ptr<ScDbgSession>;

// Orders the sessions by their identity, and lets the set be searched with a plain SessionId, so
// that a lookup needs no session and no occurrence. The identity is const, because changing it
// would break the order of the set.
struct ById {
    using is_transparent = void;
    static const SessionId& Id(const Session& session) { return session->Id(); }
    static const SessionId& Id(const SessionId& id) { return id; }
    bool operator()(const auto& a, const auto& b) const { return Id(a) < Id(b); }
};

class StateDbgMgr {
public:
    Session Find(const SessionId& id);
    Session FindOrAdd(const SessionId& id, bool* added);
    void EndWithRun(const Session& session);  // when the run of the calling clump ends
    void Disconnect(const JQContext* context);

private:
    static void EndOfRun(void* held);

    Lock<"statechart sessions"> m_lock;
    std::set<Session, ById> m_sessions;  // a session that is removed is destroyed after the lock is released
};

}  // namespace

// Returns the table of sessions. It is never destroyed, because code may still report while the engine stops.
static StateDbgMgr& StateDbg()
{
    static StateDbgMgr& manager = *new StateDbgMgr;
    return manager;
}

// -- A session

void ScDbgSession::Note(const Activity& activity)
{
    constexpr int32_t kLastKind = 12;
    // Other kinds aren't stored, but SCDbgNotify still posts them.
    if (activity.kind < 1 || activity.kind > kLastKind)
        return;
    const std::lock_guard lock(m_lock);
    if (activity.kind & 1)
        return m_activities.push_back(activity);
    // An even kind ends the odd one before it: {7, 4} removes a stored {7, 3}. If the same
    // activity has begun twice, one end removes one entry; an end without a beginning changes
    // nothing.
    const auto begun = std::ranges::find(m_activities, Activity{activity.component, activity.kind - 1});
    if (begun != m_activities.end())
        m_activities.erase(begun);
}

void ScDbgSession::SetData(Data data)
{
    const std::lock_guard lock(m_lock);
    m_data.swap(data);  // the old data is destroyed after the lock is released
}

void ScDbgSession::Read(std::vector<Activity>* activities, Data* data)
{
    // Both members are read under one lock. The variant itself isn't copied here: the caller gets
    // a share in it, which keeps it alive even if SetData replaces it meanwhile.
    const std::lock_guard lock(m_lock);
    *activities = m_activities;
    *data = m_data;
}

ScDbgSession::State ScDbgSession::GetState()
{
    const std::lock_guard lock(m_lock);
    return m_state;
}

// Changes the state if it is still `from`. Returns false if the host has disconnected meanwhile.
bool ScDbgSession::Advance(State from, State to)
{
    const std::lock_guard lock(m_lock);
    // If the state is no longer `from`, it is left alone. Report relies on this: for a
    // synchronised session the call changes nothing and just tells whether the host is still
    // there.
    if (m_state == from)
        m_state = to;
    return m_state != kNotConnected;
}

static MgErr Post(OrNull<Gexon*> unit, RTOpCode op, const std::string& session, int32_t a = 0, int32_t b = 0, OrNull<bool*> posted = nullptr)
{
    bool unused = false;
    return Component<IStatechartHost>::Get().PostStatechartMessage(unit, op, session, a, b, posted ? posted : &unused);
}

// Reports to the host. The first message to a host that has just connected sends the complete state instead.
MgErr ScDbgSession::Report(OrNull<Gexon*> unit, RTOpCode op, int32_t a, int32_t b, int32_t* wait)
{
    const State state = GetState();
    if (state == kNotConnected)
        return kNoErr;
    bool posted = false;
    // The synchronising message replaces the event instead of preceding it. Nothing is lost,
    // because the caller has already stored the event, and the host finds it in the session's
    // data.
    const MgErr err = state == kConnected ? Post(unit, kOpStatechartSyncDbg, m_id.name, 0, 0, &posted) : Post(unit, op, m_id.name, a, b, &posted);
    // If nothing was posted, *wait stays 0, as no host would answer, and a connected session stays
    // kConnected, so that the next report tries to synchronise again. If the host disconnects
    // during the post, Advance returns false and the code doesn't wait either.
    if (!err && posted)
        *wait = Advance(kConnected, kSynchronised);
    return err;
}

// Only a session that isn't connected changes its state here; one that is synchronised stays so.
// The code isn't made to wait until its next report.
void ScDbgSession::Connect(OrNull<Gexon*> unit)
{
    (void)Post(unit, kOpStatechartSyncDbgNoOcc, m_id.name);  // a host that misses this message connects again
    (void)Advance(kNotConnected, kConnected);
}

void ScDbgSession::Disconnect()
{
    {
        // The state has to change before the occurrence fires. A report that advances later then
        // sees that there is no host and doesn't wait; one that advanced earlier may be waiting,
        // and is released by the occurrence.
        const std::lock_guard lock(m_lock);
        m_state = kNotConnected;
    }
    (void)Occur(m_occurrence);
}

// -- All sessions

Session StateDbgMgr::Find(const SessionId& id)
{
    const std::lock_guard lock(m_lock);
    const auto found = m_sessions.find(id);
    return found == m_sessions.end() ? nullptr : *found;
}

Session StateDbgMgr::FindOrAdd(const SessionId& id, bool* added)
{
    if (const Session session = Find(id))
        return session;
    // The session is made without the lock, so two threads may both make one for the same
    // identity. The set keeps the first, and the other is destroyed once the lock is released,
    // since `made` is declared before it.
    const Session made = std::make_shared<ScDbgSession>(id);
    const std::lock_guard lock(m_lock);
    const auto [place, isNew] = m_sessions.insert(made);  // gives the session of another thread if that has added one first
    *added = isNew;
    return *place;
}

// Ends the session when the run ends. The registration holds the session, because the table may no longer have it by then.
void StateDbgMgr::EndWithRun(const Session& session)
{
    {
        const std::lock_guard lock(m_lock);
        // Each report comes through here, but one registration per session is enough until
        // EndOfRun clears the flag. The flag is set before registering, so that a second thread
        // doesn't register too.
        if (std::exchange(session->m_isRegistered, true))
            return;
    }
    auto held = std::make_unique<Session>(session);
    // Once registered, the pointer belongs to EndOfRun, which deletes it. If registering fails,
    // `held` deletes it here.
    if (RTSetCleanupProc(EndOfRun, held.get(), kCleanupOnIdle)) {
        (void)held.release();
        return;
    }
    const std::lock_guard lock(m_lock);
    session->m_isRegistered = false;  // the next report tries to register again
}

void StateDbgMgr::EndOfRun(void* held)
{
    // Declared before the lock, so that it is destroyed after it. If this is the last reference,
    // the session and its occurrence are freed without the lock.
    const std::unique_ptr<Session> session(static_cast<Session*>(held));
    StateDbgMgr& manager = StateDbg();
    const std::lock_guard lock(manager.m_lock);
    (*session)->m_isRegistered = false;
    // The table may hold another session under the same identity: a thread can look up a session
    // just before its run ends, and register it after it was removed. Comparing the pointers keeps
    // the newer session in the table.
    const auto found = manager.m_sessions.find((*session)->Id());
    if (found != manager.m_sessions.end() && *found == *session)
        manager.m_sessions.erase(found);
}

void StateDbgMgr::Disconnect(const JQContext* context)
{
    // The sessions are collected first and disconnected without the table's lock. The copies keep
    // them alive if their runs end meanwhile. They stay in the table with their activities and
    // data, so the host can connect to them again.
    std::vector<Session> sessions;
    {
        const std::lock_guard lock(m_lock);
        std::ranges::copy_if(m_sessions, std::back_inserter(sessions),
                             [=](const Session& session) { return session->Id().unit.GetContext() == context; });
    }
    for (const Session& session : sessions)
        session->Disconnect();
}

// -- From the code of statecharts

static MgErr FindUnit(OrNull<const uint32_t*> unitRef, Gexon** unit)
{
    if (!Component<IAppServerExec>::IsProvided())
        return kNotSupportedErr;
    // A null reference, or one that leads to no data space, ends in kArgErr like a data space
    // without a unit.
    const DataSpace* const dataSpace = unitRef ? Component<IAppServerExec>::Get().TargetDS(*unitRef) : nullptr;
    *unit = dataSpace ? dataSpace->Header()->unit : nullptr;
    if (*unit)
        return kNoErr;
    DBG_REPORT(kDWarn, "No caller in CreateDBG_SESSION_ID?!");
    return kArgErr;
}

static Session SessionOf(Gexon* unit, const JQGuidType* statechart)
{
    // The text of a GUID has 36 characters, and the terminating null makes 37.
    char name[37];
    OrThrow(GUIDToText(statechart, name));
    bool added = false;
    const Session session = StateDbg().FindOrAdd({unit->m_identity, name}, &added);
    if (added)
        (void)Post(unit, kOpStatechartAttachDbg, session->Id().name);  // if this fails, the host is told when it connects
    StateDbg().EndWithRun(session);
    return session;
}

// The common path of the two functions that statecharts call. It clears the results, finds the
// unit and the session, and gives the occurrence; `step` then stores the news and posts it. *wait
// stays 0 unless `step` sets it, so the code goes on after any error before that.
template <class Step> static MgErr Report(OrNull<const uint32_t*> unitRef, const JQGuidType* statechart, int32_t* wait,
                                          uint32_t* occurrence, Step step)
{
    if (!statechart || !wait || !occurrence)
        return kArgErr;
    *wait = 0;
    *occurrence = 0;
    // Making a session can throw, for example if there is no memory. CodeOf turns that into an
    // error code, so that no exception reaches the statechart's code.
    return CodeOf([&]() -> MgErr {
        Gexon* unit;
        if (const MgErr err = FindUnit(unitRef, &unit))
            return err;
        const Session session = SessionOf(unit, statechart);
        *occurrence = session->Occurrence();
        return step(*session, unit);
    });
}

MgErr SCDbgNotify(const uint32_t* unitRef, const JQGuidType* statechart, int32_t component, int32_t kind,
                  int32_t* mustWait, uint32_t* occurrence)
{
    return Report(unitRef, statechart, mustWait, occurrence, [&](ScDbgSession& session, Gexon* unit) {
        // Has to come before Report, whose synchronising message doesn't contain this event.
        session.Note({component, kind});
        return session.Report(unit, kOpStatechartHilite, component, kind, mustWait);
    });
}

static MgErr CopyData(OrNull<const JqVariant*> source, Data* data)
{
    JqVariant* copy = nullptr;
    const MgErr err = JqVariantCopy(source, &copy);
    // The pointer takes over the copy even if there was an error, so whatever JqVariantCopy has
    // made is disposed of.
    data->reset(copy, DisposeVariant());
    return err;
}

MgErr SCDbgUpdateGencodeCluster(const uint32_t* unitRef, const JQGuidType* statechart, int32_t count, OrNull<JqVariant* const*> data,
                                int32_t* mustWait, uint32_t* occurrence)
{
    return Report(unitRef, statechart, mustWait, occurrence, [&](ScDbgSession& session, Gexon* unit) {
        Data copy;
        // If the copy fails, the session keeps the data that was published before, and the host
        // isn't told. The count isn't stored; it goes only into the message.
        if (const MgErr err = CopyData(data ? *data : nullptr, &copy))
            return err;
        session.SetData(std::move(copy));
        return session.Report(unit, kOpStatechartUpProbe, count, 0, mustWait);
    });
}

// -- From the host

static SessionId IdOf(const Gexon* unit, OrNull<LStrHandle> name) { return {unit->m_identity, StdStringFromLStr(name)}; }

void HandleStatechartRTOp(Gexon* unit, LStrHandle name, StatechartRequest op)
{
    (void)CodeOf([&]() -> MgErr {  // if memory is short, the request is lost
        const Session session = StateDbg().Find(IdOf(unit, name));
        if (!session)
            return kNoErr;
        switch (op) {
        // Lets the code continue that waits after a report. The state doesn't change, so the next
        // report makes it wait again.
        case kOpStatechartFireRTExec: (void)Occur(session->Occurrence()); break;
        case kOpStatechartConnectSess: session->Connect(unit); break;
        case kOpStatechartDisconnectSess: session->Disconnect(); break;
        default: DBG_REPORT(kDWarn, "Received unknown statechart RT protocol op " << op);
        }
        return kNoErr;
    });
}

// Writes the number of activities and then the activities: two of them take 4 + 2 * 8 = 20 bytes.
// The old handle is disposed of only when the new one is filled, so *list is unchanged if there is
// no memory.
static MgErr StoreList(const std::vector<Activity>& activities, UHandle* list)
{
    const UHandle made = DSNewHandle(uint32_t(sizeof(int32_t) + activities.size() * sizeof(Activity)));
    if (!made)
        return kMemErr;
    *reinterpret_cast<int32_t*>(*made) = int32_t(activities.size());
    std::ranges::copy(activities, reinterpret_cast<Activity*>(*made + sizeof(int32_t)));
    DSDisposeHandle(std::exchange(*list, made));
    return kNoErr;
}

MgErr GetStatechartDebugSessionData(Gexon* unit, LStrHandle name, OrNull<UHandle*> list, OrNull<JqVariant**> data)
{
    return CodeOf([&]() -> MgErr {
        const Session session = StateDbg().Find(IdOf(unit, name));
        if (!session)
            return kArgErr;
        std::vector<Activity> activities;
        Data published;
        // Takes a snapshot, so that the handle and the variant are made without the session's lock
        // while the code may go on reporting.
        session->Read(&activities, &published);
        if (const MgErr err = list ? StoreList(activities, list) : kNoErr)
            return err;
        return data ? JqVariantCopy(published.get(), data) : kNoErr;
    });
}

// An array with one dimension, whose elements are clusters of two integers. StoreList writes this
// layout by hand, so the two have to change together.
TDR GetStatechartDebugListTD() { return TDRArray(1, TDRCluster(TDWCluster(nullptr) << GetiL() << GetiL())); }
void DisconnectStatechartDebugSessions(const JQContext* context) { StateDbg().Disconnect(context); }
