#include "host/commands/ClosedUnits.h"
#include "classes/api/UDClassAPILinkObj.h"
#include "classes/library/UDClassLibrary.h"
#include "components/IAppServerExec.h"
#include "components/IRemotePanel.h"
#include "components/IUDClass.h"
#include "context/ContextApi.h"
#include "host/commands/StopInTime.h"
#include "host/connection/Channels.h"
#include "host/notices/TargetErrorLog.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/KindNames.h"
#include "linker/graph/LinkRef.h"
#include "server/refs/KQRef.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"
#include "units/KQDisposal.h"
#include "units/PostedClosings.h"
#include <algorithm>

Gexon* UnitOf(OrNull<LinkObj*> object) { return object && object->InheritsFrom(kAnyKQLinkObjType) ? GetKQFromLinkObj(object) : nullptr; }

bool IsOpen(const Gexon* unit) { return unit->m_remoteViewers || KQHasReferences(unit, nullptr); }

void LetGoOfClients(Gexon* unit)
{
    IAppServerExec& server = Component<IAppServerExec>::Get();
    if (server.KQHasReferences(unit, nullptr) && !KQIsCalledByRef(unit))
        server.DisposeKQRefList(unit);
}

void LetGoOfViewersAndClients(Gexon* unit)
{
    Component<IRemotePanel>::Get().FPDisconnectClientsOfKQ(unit);
    LetGoOfClients(unit);
}

Gexon* ProgramOf(Gexon* caller)
{
    return caller->Kind() == kPxCallerKQ || KQIsProbe(caller) || !caller->GetOriginal()->m_linkObj ? nullptr : caller->GetOriginal();
}

std::vector<Gexon*> UsersOf(const Gexon* unit)
{
    std::vector<Gexon*> users(unit->m_callers.begin(), unit->m_callers.end());
    for (LinkRefIterator refs(unit->m_linkObj->GetRefdBy(), kStaticRef); refs.More(); refs.Next())
        users.push_back(UnitOf(refs.Current()->GetRefer()));
    return users;
}

void LetGoOfHost(RTConnection* host, Gexon* unit)
{
    auto* const object = static_cast<DownLoadableLinkObj*>(unit->m_linkObj);
    (void)CloseChannel(host, object->GetEjqChannel());
    object->ClearFlags(DownLoadableLinkObj::kDownloaded);
    unit->m_flags5 &= ~kKQKeptForHost;
}

// Returns also those that call a class's member by dispatch, even if they only know a method that it overrides.
static std::vector<Gexon*> CallersOf(const Gexon* unit)
{
    std::vector<Gexon*> callers(unit->m_callers.begin(), unit->m_callers.end());
    if (!unit->IsClassMember())
        return callers;
    Component<IUDClass>::Get().GetDispatchedCallers(UnitOf(unit->m_linkObj), &callers);
    for (UDClassAPILinkObj* const api : static_cast<UDClassLibrary*>(unit->m_library)->APIs().All())
        if (api->GetKQ() == unit)
            for (LinkObj* const caller : CollectDynamicCallers(api))
                if (Gexon* const above = UnitOf(caller))
                    callers.push_back(above);
    return callers;
}

bool IsNeededByOthers(const Gexon* unit, LinkObjFlags marks)
{
    const auto isOther = [=](Gexon* user) { return ProgramOf(user) && !ProgramOf(user)->m_linkObj->HasFlags(marks); };
    return std::ranges::any_of(CallersOf(unit), isOther) || (!RunsItself(unit) && std::ranges::any_of(UsersOf(unit), isOther));
}

// -- Closed units that had to stay loaded. Such a unit is unloaded with the last unit that calls it, or once it has ended; only then are
// its viewers and clients told.

namespace {

struct ClosedUnit {
    DownLoadableWatcher object;
    bool runsOn = false;  // it was stopped, but hasn't ended yet; no thread waits for that again
};

}  // namespace

static std::vector<ClosedUnit> gStillThere;  // has each unit only once

static auto FindClosed(const DownLoadableLinkObj* object)
{
    return std::ranges::find_if(gStillThere, [=](const ClosedUnit& closed) { return closed.object.Get() == object; });
}

static void CloseLater(DownLoadableLinkObj* object, bool runsOn)
{
    if (const auto known = FindClosed(object); known != gStillThere.end())
        known->runsOn |= runsOn;
    else
        gStillThere.push_back({DownLoadableWatcher(object), runsOn});
}

void CloseOnceItEnds(DownLoadableLinkObj* object) { CloseLater(object, true); }

bool IsToBeClosed(const DownLoadableLinkObj* object)
{
    const auto closed = FindClosed(object);
    return closed != gStillThere.end() && closed->runsOn;
}

// Returns whether other units keep this one loaded. Units that it calls itself don't count.
static bool StaysForOthers(const Gexon* unit)
{
    const AutoLinkObjFlags below(1, AutoLinkObjFlags::kTransient);
    unit->m_linkObj->MarkApp(below.Mask(), 0);
    return IsNeededByOthers(unit, below.Mask());
}

MgErr CloseInTime(OrNull<DownLoadableLinkObj*> object)
{
    const DownLoadableWatcher watcher(object);
    if (const Gexon* const unit = UnitOf(object); !IsHeld(unit)) {
        if (!StaysForOthers(unit)) {
            if (const MgErr err = StopInTime(unit))
                return err;
        } else if (RunsItself(unit)) {
            (void)ContextResetKQ(unit->m_execution.DataBlock(), 0);  // not when the unit is unloaded: then somebody else may run it
        }
    }
    Gexon* const unit = UnitOf(watcher.Get());  // stopping takes time, in which the object may have been unloaded
    if (!unit)
        return kNoErr;
    ForgetClosings(unit);  // removes entries that were made when its run ended
    if (!IsHeld(unit)) {
        if (!StaysForOthers(unit))
            LetGoOfViewersAndClients(unit);
        else if (std::ranges::any_of(CallersOf(unit), ProgramOf))  // a reference in a diagram doesn't keep it from clients
            CloseLater(watcher.Get(), false);
    }
    unit->MarkAndPurge(0, 1);
    return kNoErr;
}

MgErr CloseInTime(const std::vector<Gexon*>& units, const JQContext* context)
{
    std::vector<LinkObjWatcher> objects;
    for (Gexon* const unit : units)
        objects.emplace_back(unit->m_linkObj);
    if (const MgErr err = StopInTime(RunsOf({units.begin(), units.end()}), context)) {
        for (const LinkObjWatcher& each : objects)
            if (const Gexon* const unit = UnitOf(each.Get())) {
                if (IsStopping(unit))
                    LogReasons({unit->m_identity.GetDelimitedName() + " can't be replaced yet: it was stopped, but doesn't end"});
                CloseOnceItEnds(static_cast<DownLoadableLinkObj*>(each.Get()));
            }
        return err;
    }
    const AutoCloseOperation operation(AutoCloseOperation::kDirect);  // the units are unloaded when the operation ends
    for (const LinkObjWatcher& each : objects)
        if (Gexon* const unit = UnitOf(each.Get())) {
            ForgetClosings(unit);
            LetGoOfViewersAndClients(unit);
        }
    for (const LinkObjWatcher& each : objects)
        if (each.Get())
            each.Get()->MarkAndPurge(0, 1);
    return kNoErr;
}

void CloseWhatMayGoNow()
{
    for (size_t i = 0; i < gStillThere.size();) {
        ClosedUnit closed = gStillThere[i];
        DownLoadableLinkObj* const object = closed.object.Get();
        Gexon* const unit = UnitOf(object);
        const bool isWantedAgain = unit && HostHas(unit);  // also if that host has disconnected since
        if (unit && !isWantedAgain && (StaysForOthers(unit) || (IsStopping(unit) ? closed.runsOn : RunsItself(unit)))) {
            i++;
            continue;
        }
        gStillThere.erase(gStillThere.begin() + ptrdiff_t(i));
        if (!unit || isWantedAgain || IsHeld(unit))
            continue;
        if (CloseInTime(object) && closed.object.Get())  // the unit was also started again without a host, and is closed once it has ended
            CloseOnceItEnds(closed.object.Get());
        i = 0;  // starts again, because the closed unit may have been the last caller of another one
    }
}
