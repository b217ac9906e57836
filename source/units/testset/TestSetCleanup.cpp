#include "units/testset/TestSetCleanup.h"
#include "components/PostWork.h"
#include "config/Settings.h"
#include "context/ContextApi.h"
#include "context/ContextIterators.h"
#include "context/JQContext.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/LinkTable.h"
#include "platform/Host.h"
#include "types/core/descriptors/Dictionary.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"
#include "units/KQDisposal.h"
#include "units/KQImports.h"
#include "units/testset/TestSet.h"

template <class Visit> static void ForEachContext(OrNull<JQContext*> context, Visit visit)  // null: all
{
    if (context)
        return visit(context);
    for (ContextListIter all; JQContext* each = all.GetContext(); all.NextContext())
        visit(each);
}

static void PurgeUnitsOf(JQContext* context)
{
    for (Gexon* unit = context->LastKQ(); unit;) {
        Gexon* const previous = unit->m_testSet.previous;
        const bool gone = !unit->IsClone() && unit->IsPurgeable() && unit->MarkAndPurge(0, 0);
        unit = gone ? context->LastKQ() : previous;  // others may have gone with it
    }
}

void PurgeTestSet_DEPRECATED(OrNull<JQContext*> context)
{
    static bool isNested = false;
    const bool wasNested = std::exchange(isNested, true);
    if (Component<IRemotePanel>::Get().GetInFinishDownload())
        DBG_REPORT(kDWarn, "Calling PurgeTestSet_DEPRECATED in the middle of a downloading a KQ.");
    const int32_t wasBusy = Component<IEditor>::Get().StillBusy(1, 0);
    {
        AutoCloseOperation closing;
        ForEachContext(context, PurgeUnitsOf);
    }
    isNested = wasNested;
    if (!wasNested)
        GarbageCollectDictionaries();
    Component<IEditor>::Get().StillBusy(wasBusy, 0);
}

static void PurgeTestSetProc_DEPRECATED()
{
    if (Component<IJQMain>::Get().IsAppExiting()) {  // it may still be refused
        DBG_REPORT(kDPrintf, "Posted PurgeTestSetProc handled while IsQuormexQuitting - reposting to avoid losing unsaved changes");
        return PostPurgeTSEvt();
    }
    PurgeTestSet_DEPRECATED(nullptr);
    Component<IEditor>::Get().CheckEmptyTestSet();
}

void PostPurgeTSEvt() { (void)PostWork<PurgeTestSetProc_DEPRECATED>({.unique = true, .disturbs = Disturbs::kCalls}); }

// Callers first. Clones go with their originals, and never alone: removing one's link object may leave it where it is.
static Gexon* NextToClose(const JQContext* context)
{
    Gexon* unit = context->LastKQ();
    while (unit && unit->IsClone())
        unit = unit->m_testSet.previous;
    return unit;
}

static void CloseUnitsOf(JQContext* context)
{
    IAppServerExec& server = Component<IAppServerExec>::Get();
    while (Gexon* unit = NextToClose(context)) {
        ForcePurgeable(unit);
        if (unit->Kind() == kPxCallerKQ) {
            DBG_REPORT(kDPrintf, "Killing off ProxyCaller KQ in CleanUpTestSet() : " << unit);
            if (unit->m_callees.Count())
                server.DisposeKQRefList(unit->m_callees.At(0));
        } else {
            server.DisposeKQRefList(unit);
        }
        if (IsValidKQ(unit)) {  // a proxy caller goes with the last reference that it serves
            AutoCloseOperation closing;
            unit->PhasedCloseDisconnectResetAndRemove(3);
        }
        PurgeTestSet_DEPRECATED(context);
    }
}

// They are in no test set. Those on wires have gone with what they watched; others are left of a download that found no wire for them, or of
// a file that is damaged and therefore read as a probe.
static void CloseProbesOf(JQContext* context)
{
    for (const LinkObjWatcher& watcher : WatchLinkObjs(kKQLinkObjType)) {
        LinkObj* const object = watcher.Get();
        const Gexon* const unit = GetKQFromLinkObj(object);
        if (unit && unit->Kind() == kProbeKQ && unit->GetContext() == context)
            (void)object->RemoveRecurse();
    }
}

// Libraries with data in use stay at first. They are to go before units are taken from them one by one.
static void CloseWhatStayed()
{
    ForEachContext(nullptr, [](JQContext* context) { context->Mark(kMarkClosing); });
    (void)Component<ILinker>::Get().CloseAllLinkObjs(nullptr, {});  // the units go anyway
}

MgErr CleanUpTestSet(Bool32 quitting, Bool32 direct, OrNull<JQContext*> context, bool shutDownServer)
{
    if (shutDownServer)
        Component<IAppServerExec>::Get().AppServerShutDown(context);
    if (!context || context == GetMyComputerJQContext())
        Component<IRemotePanel>::Get().CleanUpFPPConnections();  // the panels that they show go
    if (Component<ILinker>::Get().CloseAllLinkObjs(context, {.mayBeRefused = quitting != 0, .withoutQuestions = direct != 0}))
        return kArgErr;
    if (!context) {  // the engine ends
        CloseWhatStayed();
        Component<IAppServerExec>::Get().UninitCIntToKQServer();
    }
    ForEachContext(context, CloseUnitsOf);
    ForEachContext(context, CloseProbesOf);
    return kNoErr;
}

namespace {

class KQStuffInterface final : public IKQStuff {
    MgErr CleanUpTestSet(Bool32 quitting, Bool32 direct, OrNull<JQContext*> context) override
    {
        return ::CleanUpTestSet(quitting, direct, context, true);
    }
    void PurgeTestSet(OrNull<JQContext*> context) override { PurgeTestSet_DEPRECATED(context); }
    bool AvoidLaunchingStartupApp() override
    {
        return !ReadSetting("RTTarget.LaunchAppAtBoot") || NoAppEnabled();
    }
};

}  // namespace

IKQStuff* GetKQStuffInterface()
{
    static constinit KQStuffInterface stuff;
    return &stuff;
}
