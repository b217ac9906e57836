/*
 * Keeps a linked list of panel observers for each unit, and a count of the remote ones.
 * FPObserverList does the linking and searching under one lock that all units share. The list owns
 * its observers: removal unlinks an observer under the lock, and deletes it after the lock is
 * released. Queries pass a test to Find, and those that collect several observers return false
 * from it to reach the end of the list.
 */
#include "core/threads/Lock.h"
#include "panels/viewers/RemoteFPObserver.h"
#include "context/JQContext.h"
#include "core/times/Uptime.h"
#include "panels/serving/FPServerConnection.h"
#include "units/Gexon.h"

// The second time is copied from the first, so m_created must be declared before m_statusTime.
FPObserver::FPObserver() : m_created(UptimeInSecs()), m_statusTime(m_created) {}

void FPObserver::SetFPObserverStatusInternal(Status status)
{
    m_status = status;
    m_statusTime = UptimeInSecs();
}

MgErr LocalFPObserver::GiveupControlRight()
{
    SetFPObserverStatus(kWatches);
    return kNoErr;
}

// -- The list

class FPObserverList {
public:
    // The const_cast lets queries on a const unit share this class; they must not call Add or
    // Take.
    explicit FPObserverList(const Gexon* unit) : m_unit(const_cast<Gexon*>(unit)) {}

    // New observers go to the front with a turn one higher than the former first, so turns fall
    // along the list, for example 2, 1, 0. CopyViewers depends on this order. An empty list starts
    // at 0 again.
    void Add(FPObserver* observer)
    {
        const std::lock_guard lock(M_observersListRights);
        observer->m_next = m_unit->m_fpObservers;
        observer->m_turn = observer->m_next ? observer->m_next->m_turn + 1 : 0;
        m_unit->m_fpObservers = observer;
        Count(observer, 1);
    }
    // Removes the first observer that passes the test, and returns it; null if there is none.
    template <class Test> FPObserver* Take(Test test)
    {
        const std::lock_guard lock(M_observersListRights);
        // Points to the link instead of the observer, so the first observer is unlinked like any
        // other.
        FPObserver** link = &m_unit->m_fpObservers;
        while (*link && !test(*link))
            link = &(*link)->m_next;
        FPObserver* const taken = *link;
        if (!taken)
            return nullptr;
        *link = taken->m_next;
        Count(taken, -1);
        return taken;
    }
    static uint32_t TurnOf(const FPObserver* observer) { return observer->m_turn; }
    // The test runs with the lock held. The result is used after the lock is released, so it is
    // valid only until someone removes that observer.
    template <class Test> FPObserver* Find(Test test) const
    {
        const std::lock_guard lock(M_observersListRights);
        FPObserver* observer = m_unit->m_fpObservers;
        while (observer && !test(observer))
            observer = observer->m_next;
        return observer;
    }

private:
    // Call with the lock held. Viewers of a clone also count for its original: with one viewer of
    // its own and two on a clone, the original has 3. Its own list may therefore hold fewer remote
    // observers than the count says, or none.
    void Count(const FPObserver* observer, int32_t change)
    {
        if (!observer->IsRemotePanelObserver())
            return;
        m_unit->m_remoteViewers += change;
        if (m_unit->IsClone())
            m_unit->GetOriginal()->m_remoteViewers += change;
    }

    static inline constinit Lock<"M_observersListRights"> M_observersListRights;
    Gexon* const m_unit;
};

void AddFPObserver(Gexon* unit, FPObserver* observerGivenAway) { FPObserverList(unit).Add(observerGivenAway); }

// Call without the list's lock: an observer may send messages when it is deleted.
static bool Delete(OrNull<FPObserver*> observer)
{
    if (observer)
        observer->DeleteSelf();
    // The pointer is only compared with null, which is allowed after the deletion. The result
    // tells DeleteAllFPObservers whether to go on.
    return observer;
}

void RemoveFPObserver(Gexon* unit, FPObserver* observer)
{
    Delete(FPObserverList(unit).Take([=](const FPObserver* each) { return each == observer; }));
}

void DeleteAllFPObservers(Gexon* unit)
{
    // The lock is taken anew in each round, so observers that are added meanwhile are deleted,
    // too.
    while (Delete(FPObserverList(unit).Take([](const FPObserver*) { return true; }))) {
    }
}

std::vector<FPObserver*> FPObserversOf(const Gexon* unit)
{
    std::vector<FPObserver*> all;
    FPObserverList(unit).Find([&](FPObserver* observer) {
        all.push_back(observer);
        return false;
    });
    return all;
}

RemoteFPObserver* FindRemoteFPObserver(const Gexon* unit, OrNull<const FPServerConnection*> connection)
{
    // The test has made sure that a found observer is remote, which the cast relies on; null stays
    // null.
    return static_cast<RemoteFPObserver*>(FPObserverList(unit).Find([=](const FPObserver* observer) {
        return connection && observer->IsRemotePanelObserver() &&
               static_cast<const RemoteFPObserver*>(observer)->AsViewer().connection == connection->Number();  // connection may be ending
    }));
}

std::vector<PanelViewer> ViewersOf(const Gexon* unit)
{
    std::vector<PanelViewer> viewers;
    // A count of 0 saves taking the lock.
    if (unit->m_remoteViewers)
        FPObserverList(unit).Find([&](const FPObserver* observer) {
            if (observer->IsRemotePanelObserver())
                viewers.push_back(static_cast<const RemoteFPObserver*>(observer)->AsViewer());
            return false;
        });
    return viewers;
}

// Copies viewers in portions. Start with a turn above all others and a span that isn't empty, and
// repeat while the span comes back full. With turns 4 to 0 and room for two, the calls copy 4 and
// 3, then 2 and 1, then 0. Turns never change while an observer is listed, so no viewer is copied
// twice if others come or go between calls.
size_t CopyViewers(const Gexon* unit, uint32_t* turnInOut, std::span<PanelViewer> viewers)
{
    size_t count = 0;
    if (unit->m_remoteViewers)
        FPObserverList(unit).Find([&](const FPObserver* observer) {
            // Skips what earlier calls have copied: the turn of the last copied viewer is the
            // limit, and lower ones are still to come.
            if (!observer->IsRemotePanelObserver() || FPObserverList::TurnOf(observer) >= *turnInOut)
                return false;
            viewers[count++] = static_cast<const RemoteFPObserver*>(observer)->AsViewer();
            if (count < viewers.size())
                return false;
            *turnInOut = FPObserverList::TurnOf(observer);
            return true;
        });
    return count;
}

ViewerKinds KindsOfViewers(const Gexon* unit)
{
    ViewerKinds kinds;
    if (unit->m_remoteViewers)
        FPObserverList(unit).Find([&](const FPObserver* observer) {
            if (observer->IsRemotePanelObserver())
                (static_cast<const RemoteFPObserver*>(observer)->Debugs() ? kinds.debuggers : kinds.panelClients) = true;
            return false;
        });
    return kinds;
}

FPObserver* GetLocalFPObserver(const Gexon* unit)
{
    return FPObserverList(unit).Find([](const FPObserver* observer) { return observer->IsLocalPanelObserver(); });
}

FPObserver* FindControllingFPObserver(const Gexon* unit)
{
    return FPObserverList(unit).Find([](const FPObserver* observer) { return observer->HasControl(); });
}

void RemoveLocalFPObserver(Gexon* unit)
{
    Delete(FPObserverList(unit).Take([](const FPObserver* observer) { return observer->IsLocalPanelObserver(); }));
}

void SetLocalFPObserver(Gexon* unit, FPObserver* observerGivenAway)
{
    // Without this test, the observer would be deleted as the old one and then added again.
    if (observerGivenAway == GetLocalFPObserver(unit))
        return;
    RemoveLocalFPObserver(unit);
    AddFPObserver(unit, observerGivenAway);
}

static bool NeedsPanel(const Gexon* unit)
{
    // Bit n stands for execution state n: 2, 3, 4, 6, 7 and 10 to 15 need a panel. State 12 shifts
    // a 1 to the lowest bit, state 5 a 0. States must be below 32 for the shift.
    constexpr uint32_t kStates = 1 << 2 | 1 << 3 | 1 << 4 | 1 << 6 | 1 << 7 | 0x3F << 10;
    return kStates >> unit->m_execution.GetKQExecState() & 1;
}

static FPObserver* MakeLocalFPObserver(Gexon* unit)
{
    TargetExecBehavior* const behavior = unit->GetContext() ? unit->GetContext()->ExecBehavior() : nullptr;
    FPObserver* const observer = behavior ? behavior->GenerateLocalFPObserver(unit) : nullptr;
    if (!observer)
        return nullptr;
    // The new observer takes control only if nobody has it. This is settled before the observer is
    // added, so it enters the list with its status set.
    if (!FindControllingFPObserver(unit))
        observer->SetFPObserverStatusInternal(FPObserver::kControls);
    AddFPObserver(unit, observer);
    return observer;
}

FPObserver* NeedLocalFPObserver(Gexon* unit)
{
    FPObserver* const observer = GetLocalFPObserver(unit);
    return observer ? observer : MakeLocalFPObserver(unit);
}

// If the state needs no panel, an observer that exists is still handed out, and null is no error.
// If one is needed, kMemErr is returned for any failure to make it, even for a missing context.
MgErr EnsureLocalFPObserver(Gexon* unit, OrNull<FPObserver**> out)
{
    const bool isNeeded = NeedsPanel(unit);
    FPObserver* const observer = isNeeded ? NeedLocalFPObserver(unit) : GetLocalFPObserver(unit);
    if (out)
        *out = observer;
    return isNeeded && !observer ? kMemErr : kNoErr;
}
