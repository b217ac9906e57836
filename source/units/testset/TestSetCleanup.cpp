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

template <class Visit> static void ForEachContext(OrNull<JQContext*> context, Visit visit)  // null: all contexts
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
        const bool mayGo = !unit->IsClone() && !RunsItself(unit) && !HostHas(unit) && unit->IsPurgeable();
        const bool gone = mayGo && unit->MarkAndPurge(0, 0);  // once it is marked, not even its run keeps it
        unit = gone ? context->LastKQ() : previous;  // other units may have been deleted with it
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
    if (Component<IJQMain>::Get().IsAppExiting()) {  // the exit may still be refused
        DBG_REPORT(kDPrintf, "Posted PurgeTestSetProc handled while IsQuormexQuitting - reposting to avoid losing unsaved changes");
        return PostPurgeTSEvt();
    }
    PurgeTestSet_DEPRECATED(nullptr);
    Component<IEditor>::Get().CheckEmptyTestSet();
}

void PostPurgeTSEvt() { (void)PostWork<PurgeTestSetProc_DEPRECATED>({.unique = true, .disturbs = Disturbs::kCalls}); }

// Returns the next unit to close. Callers come first. Clones are closed with their originals and never alone:
// removing a clone's link object may leave the clone where it is.
static Gexon* NextToClose(const JQContext* context)
{
    Gexon* unit = context->LastKQ();
    while (unit && unit->IsClone())
        unit = unit->m_testSet.previous;
    return unit;
}

static void LetGo(Gexon* unit)
{
    IAppServerExec& server = Component<IAppServerExec>::Get();
    ForcePurgeable(unit);
    if (unit->Kind() != kPxCallerKQ)
        return server.DisposeKQRefList(unit);
    DBG_REPORT(kDPrintf, "Killing off ProxyCaller KQ in CleanUpTestSet() : " << unit);
    if (unit->m_callees.Count())
        server.DisposeKQRefList(unit->m_callees.At(0));
}

// Lets all units go before the first one is deleted: who gives back a unit also releases what was reserved with it, such as units that it
// only refers to, and classes.
static void LetAllGo(const JQContext* context)
{
    const AutoCloseOperation closing;  // units are deleted when it ends
    for (const LinkObjWatcher& watcher : WatchLinkObjs(kAnyKQLinkObjType))
        if (Gexon* const unit = GetKQFromLinkObj(watcher.Get()); unit && unit->GetContext() == context && !unit->IsClone())
            LetGo(unit);
}

// Closes what nothing needs any more, and then the classes of which there are still values, for example in a queue: without its units a class
// can't be used, so a placeholder takes their values over.
static void CloseClassesOf(JQContext* context)
{
    (void)Component<ILinker>::Get().CloseAllLinkObjs(context, {.withoutQuestions = true});  // what stays is closed below
    const AutoCloseOperation closing;
    for (const LinkObjWatcher& watcher : WatchLinkObjs(kClassLinkObjType))
        if (LinkObj* const object = watcher.Get(); object && object->Identity().GetContext() == context)
            (void)object->RemoveRecurse();
}

static void CloseUnitsOf(JQContext* context)
{
    LetAllGo(context);
    CloseClassesOf(context);
    while (Gexon* unit = NextToClose(context)) {
        LetGo(unit);
        if (IsValidKQ(unit)) {  // a proxy caller is deleted with the last reference that it serves
            AutoCloseOperation closing;
            unit->PhasedCloseDisconnectResetAndRemove(3);
        }
        PurgeTestSet_DEPRECATED(context);
    }
}

// Closes the probes that are left, which are in no test set. Probes on wires were deleted with the units that they
// watched. Others are left from a download that found no wire for them, or from a damaged file that was therefore
// read as a probe.
static void CloseProbesOf(JQContext* context)
{
    for (const LinkObjWatcher& watcher : WatchLinkObjs(kKQLinkObjType)) {
        LinkObj* const object = watcher.Get();
        const Gexon* const unit = GetKQFromLinkObj(object);
        if (unit && unit->Kind() == kProbeKQ && unit->GetContext() == context)
            (void)object->RemoveRecurse();
    }
}

// Closes the libraries that remained open because their data were in use. They are closed before their units are
// removed one by one.
static void CloseWhatStayed()
{
    ForEachContext(nullptr, [](JQContext* context) { context->Mark(kMarkClosing); });
    (void)Component<ILinker>::Get().CloseAllLinkObjs(nullptr, {});  // the units are removed in any case
}

MgErr CleanUpTestSet(Bool32 quitting, Bool32 direct, OrNull<JQContext*> context, bool shutDownServer)
{
    if (shutDownServer)
        Component<IAppServerExec>::Get().AppServerShutDown(context);
    if (!context || context == GetMyComputerJQContext())
        Component<IRemotePanel>::Get().CleanUpFPPConnections();  // closes the panels that the clients show
    if (Component<ILinker>::Get().CloseAllLinkObjs(context, {.mayBeRefused = quitting != 0, .withoutQuestions = direct != 0}))
        return kArgErr;
    if (!context) {  // the engine is shutting down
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
