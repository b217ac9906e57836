#include "host/commands/ClosedUnits.h"
#include "components/IAppServerExec.h"
#include "components/IRemotePanel.h"
#include "host/commands/StopInTime.h"
#include "host/notices/TargetErrorLog.h"
#include "linker/close/AutoCloseOperation.h"
#include "server/refs/KQRef.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"
#include "units/KQDisposal.h"
#include "units/PostedClosings.h"
#include <algorithm>

Gexon* UnitOf(OrNull<LinkObj*> object) { return object && object->InheritsFrom(kAnyKQLinkObjType) ? GetKQFromLinkObj(object) : nullptr; }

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

bool IsCalledByOthers(const Gexon* unit, LinkObjFlags mark)
{
    return std::ranges::any_of(unit->m_callers, [=](Gexon* caller) {
        const LinkObj* const object = caller->Kind() == kPxCallerKQ || KQIsProbe(caller) ? nullptr : caller->GetOriginal()->m_linkObj;
        return object && !object->HasFlags(mark);
    });
}

// -- What had to stay. It goes with the last unit that calls it, or once it has ended; only then do its viewers and clients hear of it.

namespace {

struct ClosedUnit {
    DownLoadableWatcher object;
    bool runsOn = false;  // though it was stopped. Nobody waits for that once more
};

}  // namespace

static std::vector<ClosedUnit> gStillThere;  // each once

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

// Those that it calls itself don't keep it.
static bool StaysForOthers(const Gexon* unit)
{
    const AutoLinkObjFlags below(1, AutoLinkObjFlags::kTransient);
    unit->m_linkObj->MarkApp(below.Mask(), 0);
    return IsCalledByOthers(unit, below.Mask());
}

MgErr CloseInTime(OrNull<DownLoadableLinkObj*> object)
{
    const DownLoadableWatcher watcher(object);
    if (const Gexon* const unit = UnitOf(object); !IsHeld(unit) && !StaysForOthers(unit))
        if (const MgErr err = StopInTime(unit))
            return err;
    Gexon* const unit = UnitOf(watcher.Get());  // all may have changed meanwhile
    if (!unit)
        return kNoErr;
    ForgetClosings(unit);  // those of the end of its run
    if (!IsHeld(unit)) {
        if (StaysForOthers(unit))
            CloseLater(watcher.Get(), false);
        else
            LetGoOfViewersAndClients(unit);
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
    const AutoCloseOperation operation(AutoCloseOperation::kDirect);  // they go at its end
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

// He has opened it since, and may have gone again: then it runs on without him.
static bool HasHostAgain(DownLoadableLinkObj* object) { return object->GetEjqChannel() || UnitOf(object)->m_flags5 & kKQKeptForHost; }

void CloseWhatMayGoNow()
{
    for (size_t i = 0; i < gStillThere.size();) {
        ClosedUnit closed = gStillThere[i];
        DownLoadableLinkObj* const object = closed.object.Get();
        Gexon* const unit = UnitOf(object);
        const bool isWantedAgain = unit && HasHostAgain(object);
        if (unit && !isWantedAgain && (StaysForOthers(unit) || (closed.runsOn && IsStopping(unit)))) {
            i++;
            continue;
        }
        gStillThere.erase(gStillThere.begin() + ptrdiff_t(i));
        if (!unit || isWantedAgain || IsHeld(unit))
            continue;
        if (CloseInTime(object) && closed.object.Get())  // it runs on by itself, too. It goes once it has ended
            CloseOnceItEnds(closed.object.Get());
        i = 0;  // perhaps it was the last one that called another
    }
}
