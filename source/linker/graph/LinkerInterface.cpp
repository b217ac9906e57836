/*
 * Closes and purges link objects, either at once or later from the main loop, and hands other
 * calls on to the linker's functions. Handling one object may delete others, so the loops go over
 * watchers instead of plain pointers. A posted request carries watchers too, and handles its
 * objects in one close operation when it runs. Flags on the object keep PostCloseOrPurgeLinkObj
 * from posting the same request twice, and running the request clears them.
 */
#include "linker/graph/LinkerInterface.h"
#include "components/PostWork.h"
#include "components/IKQLinkerCallbacks.h"
#include "core/memory/LettingGo.h"
#include "linker/LinkerImports.h"
#include "linker/close/CloseOperation.h"
#include "linker/graph/LoadState.h"

MgErr (*gCloseAllCancelProc)(JQContext*) = nullptr;

// -- Closing everything

static bool IsClone(const LinkObj* object)
{
    IKQLinkerCallbacks& units = Component<IKQLinkerCallbacks>::Get();
    // An object of another type has no unit and doesn't count as a clone, so CloseAllLinkObjs
    // handles it in the first pass.
    Gexon* unit = object->InheritsFrom(kAnyKQLinkObjType) ? units.GetKQForLinkObj(object) : nullptr;
    return unit && units.GetOriginalOfClone(unit);
}

MgErr LinkerInterface::CloseAllLinkObjs(OrNull<JQContext*> context, const CloseOptions& options)
{
    IProject& projects = Component<IProject>::Get();
    // A null context stands for all contexts. Both checks come before the close operation begins,
    // so a refusal leaves everything open.
    if (!context)
        if (MgErr err = projects.MayCloseAll(options))
            return err;
    if (options.mayBeRefused && gCloseAllCancelProc)
        if (MgErr err = gCloseAllCancelProc(context))
            return err;
    AutoCloseOperation scope(AutoCloseOperation::Order(options.mayBeRefused));
    // The watchers are made anew for the second pass, so it doesn't go over objects that the first
    // one deleted.
    for (bool clones : {false, true})  // clones last: they are deleted with their originals
        for (const LinkObjWatcher& watcher : WatchLinkObjs(kLinkBaseType)) {
            LinkObj* object = watcher.Get();
            if (!object || (context && object->Identity().GetContext() != context) || IsClone(object) != clones)
                continue;
            if (!context)
                projects.CloseLinkObj(object, options);
            // Asked again, because CloseLinkObj may have deleted the object.
            if (watcher.Get())
                object->Purge(options.mayBeRefused, options.withoutQuestions);
        }
    return scope.Finish();
}

MgErr LinkerInterface::DoOperationUnderCloseOperation(MgErr (*operation)(JQContext*), OrNull<JQContext*> context)
{
    // Lives until operation has returned, so that operation runs wholly inside the close
    // operation.
    const AutoCloseOperation scope;
    return operation(context);
}

bool LinkerInterface::IsCloseOpInProgress() { return LinkObj::CloseOperation::GCloseOp().IsInProgress(); }

void LinkerInterface::NotifyLinkRefsContextBeingDestroyed(JQContext* context)
{
    // Collected first, so that ContextBeingDestroyed may change the table or delete references
    // without disturbing the walk.
    std::vector<LinkRefWatcher> refs;
    for (LinkRefIterator all(kLinkBaseType); all.More(); all.Next())
        if (all.Current()->Identity().GetContext() == context)
            refs.emplace_back(all.Current());
    for (const LinkRefWatcher& ref : refs)
        if (ref.Get())
            (void)ref.Get()->ContextBeingDestroyed(context);  // the context is deleted whatever the references return
}

// -- Passing on

LinkObj* LinkerInterface::ExtLibObjFindByName(const LinkIdentity& identity, LinkObjType typeOrDefault)
{
    return ::LinkObjFindByName(identity, typeOrDefault ? typeOrDefault : kExtLibLinkObjType);
}

LoadState* LinkerInterface::GetgLoadState() { return gLoadState; }

void LinkerInterface::UninstallLoadProgressProc(int32_t tokenOrNone) { Component<IProgressProc>::Get().UninstallLoadProgressProc(tokenOrNone); }

MgErr LinkerInterface::PostCloseOrPurgeLinkObj(LinkObj* object, Bool32 purgeOnly, Bool32 direct, int32_t unused)
{
    // Without the ::, this method would call itself without end. The integers become bool here, so
    // any nonzero value counts as true.
    return ::PostCloseOrPurgeLinkObj(object, purgeOnly, direct, unused);
}

// -- Requests that wait for the main loop

namespace {
struct CloseRequest {
    std::vector<LinkObjWatcher> objects;
    // first and second become the arguments of Purge or MarkAndPurge. They come from direct and
    // unused of the posting functions, so the value of unused is passed on. CloseAllLinkObjs gives
    // Purge mayBeRefused and withoutQuestions in these places.
    bool purgeOnly, first, second;
};
}

static void CloseOrPurge(const CloseRequest& request)
{
    for (const LinkObjWatcher& watcher : request.objects) {
        LinkObj* object = watcher.Get();
        if (!object)
            continue;
        // Cleared before the call, because the object may be gone after it.
        object->ClearFlags(kObjPostPending | kObjClosePostPending);
        if (request.purgeOnly)
            object->Purge(request.first, request.second);
        else
            object->MarkAndPurge(request.first, request.second);
    }
}

static void CloseOrPurgeLinkObjProc(std::unique_ptr<CloseRequest> request)
{
    AutoCloseOperation scope(AutoCloseOperation::Order(request->first));
    CloseOrPurge(*request);
}

static MgErr Post(std::unique_ptr<CloseRequest> request)
{
    return PostWork<CloseOrPurgeLinkObjProc>({.disturbs = Disturbs::kCalls}, std::move(request));
}

MgErr PostCloseOrPurgeLinkObj(LinkObj* object, bool purgeOnly, bool direct, bool unused)
{
    const uint64_t before = object->Flags();
    // A close request sets both flags, so a later purge request is dropped. After a mere purge
    // request, kObjClosePostPending is still clear, and a close request is posted as well.
    if (before & (purgeOnly ? kObjPostPending : kObjClosePostPending))
        return kNoErr;
    object->SetFlags(purgeOnly ? kObjPostPending : kObjPostPending | kObjClosePostPending);
    const LettingGo reserve;
    const MgErr err = CodeOf([&] {
        auto request = std::make_unique<CloseRequest>();
        request->objects.emplace_back(object);
        request->purgeOnly = purgeOnly, request->first = direct, request->second = unused;
        return Post(std::move(request));
    });
    // Takes back just the flags that this call has set. If a purge was already pending,
    // kObjPostPending stays until that request runs.
    if (err)  // otherwise the object could never be closed
        object->ClearFlags((kObjPostPending | kObjClosePostPending) & ~before);
    return err;
}

// Neither tests nor sets the pending flags, so it posts even if another request for one of the
// objects is waiting.
MgErr PostCloseOrPurgeLinkObjWatcherList(std::vector<LinkObjWatcher> objects, bool purgeOnly, bool direct, bool unused)
{
    const LettingGo reserve;
    return CodeOf([&] { return Post(std::make_unique<CloseRequest>(CloseRequest{std::move(objects), purgeOnly, direct, unused})); });
}
