// How contexts end. Releasing the last reference starts a close operation of the linker, which closes everything loaded into the context.
// At the end of that operation the context itself is deleted.
#include "components/PostWork.h"
#include "config/ConfigManager.h"
#include "context/CompNode.h"
#include "context/ContextApi.h"
#include "context/ContextConfig.h"
#include "context/ContextHelpers.h"
#include "context/ContextImports.h"
#include "context/ContextIterators.h"
#include "context/ContextLists.h"
#include "context/ContextNotify.h"
#include "context/JQContext.h"
#include "context/KQTypes.h"
#include "core/JQExcept.h"
#include "core/threads/ThThread.h"
#include "types/core/variants/TagDataTable.h"
#include <deque>

// Contexts wait here between DelayContextUnInit and ProcessUninitQueue. The deque is never
// deleted, so it can still be used while static objects are destroyed at exit.
static std::deque<JQContext*>& UninitQueue()  // main thread
{
    static auto* queue = new std::deque<JQContext*>;
    return *queue;
}

// Only the main thread closes contexts. Without a main loop each thread may.
static bool MayClose() { return ThIsStartUpThread() || !Component<IJQMain>::IsProvided(); }

// The message is evaluated only if gNitPickCntxtRefs is set, so it must have no side effects.
#define REPORT_COUNT(message)                                                \
    do {                                                                     \
        if (gNitPickCntxtRefs)                                               \
            DBG_REPORT(kDPrintf, message);                                   \
    } while (0)

// Doesn't look at m_closing, so the caller must already know that the context stays alive.
// HoldOpen is for a context that may be closing.
uint32_t JQContext::AddRef()
{
    const uint32_t count = ++m_references;
    REPORT_COUNT("*---: " << DbgFmtPStr(m_name) << "::AddRef() to new m_RefCnt = " << count);
    return count;
}

// Returns the references left, or the result of PostClose or CloseNow. With 3 references the count
// goes to 2 on any thread. With 1, a thread that may close goes to 0 and closes the context if no
// method or application holds it. Another thread leaves the count at 1 and hands that reference to
// a posted close.
int32_t JQContext::ReleaseRef()
{
    const bool mayClose = MayClose();
    uint32_t count = m_references;
    do {
        // Only the main loop may release the last reference: the context stays alive until then.
        if (!mayClose && count <= 1)
            return count ? PostClose(false) : 0;
    } while (count && !m_references.compare_exchange_weak(count, count - 1));
    REPORT_COUNT("*---: " << DbgFmtPStr(m_name) << "::ReleaseRef() to new m_RefCnt = " << (count ? count - 1 : 0));
    // count still has the value from before the decrement. Holds by methods and by the application
    // also keep the context open, even when its own count is 0.
    if (!mayClose || TotalRefCnt() != 0)
        return count ? count - 1 : 0;
    return CloseNow();
}

uint32_t JQContext::AddAppServerIncDecMethodRefCount()
{
    // Once marked, the context gives no new hold, and the caller gets the unchanged count.
    if (m_stateFlags & kContextMarked) {
        DBG_REPORT(kDPrintf, DbgFmtPStr(m_name) << " is marked for destruction hence can not increment IncDecMethodRefCnt");
        return m_methodReferences;
    }
    const uint32_t count = ++m_methodReferences;
    REPORT_COUNT("*--- " << DbgFmtPStr(m_name) << "::AddAppServerIncDecMethodRefCount to new m_AppServerIncDecMethodRefCnt count=" << count);
    return count;
}

uint32_t JQContext::ReleaseAppServerIncDecMethodRefCount()
{
    AddRef();  // another thread may close the context as soon as the method's hold is released
    uint32_t count = m_methodReferences;
    // A failed exchange reloads count, and the loop stops at 0, so the count can't wrap.
    while (count && !m_methodReferences.compare_exchange_weak(count, count - 1)) {
    }
    if (count == 0) {
        DBG_REPORT(kDWarn, "App Server Ref Cnt < 0");
        ReleaseRef();
        return 0;
    }
    REPORT_COUNT("*--- " << DbgFmtPStr(m_name) << "::ReleaseAppServerIncDecMethodRefCount. to new m_AppServerIncDecMethodRefCnt count=" << count - 1);
    ReleaseRefLater();  // closing takes time, and the method's caller still has work to do
    return count - 1;
}

void JQContext::ReleaseRefLater()
{
    // With a total of 2 this reference isn't the last and is simply released. With 1, the posted
    // close takes it over, and it is released here only if posting failed.
    if (TotalRefCnt() > 1 || PostClose(false) != kNoErr)
        ReleaseRef();
}

uint32_t JQContext::GetAppRefCount() const { return m_app ? Component<IAppServerExec>::Get().NAppRefs(m_app.get()) : 0; }

uint32_t JQContext::TotalRefCnt() const
{
    // Read one after another, so the sum can be out of date while other threads take or release
    // holds.
    const uint32_t own = m_references, methods = m_methodReferences, application = GetAppRefCount();
    REPORT_COUNT("*--- " << DbgFmtPStr(m_name) << "::TotalRefCnt=" << own + methods + application << " = m_RefCnt=" << own
                         << " + AppServerIncDecRefMethodCount=" << methods << " + AppRefCount=" << application);
    return own + methods + application;
}

void JQContext::Purge()
{
    const bool held = TotalRefCnt() != 0;
    REPORT_COUNT("*--- " << DbgFmtPStr(m_name) << "::Purge() " << (held ? "NO" : "YES"));
    if (held)
        return;
    // The posted close releases one reference, and at a total of 0 there is none to give it.
    AddRef();
    // Lowered directly if posting failed, because ReleaseRef could close the context at once,
    // inside this call.
    if (PostClose(false) != kNoErr)
        m_references--;
}

uint32_t JQContext::ResetRefCountsForShutdown()
{
    // Leaves one reference, so the next ReleaseRef on the main thread closes the context unless
    // the application still has references, which aren't reset here. Returns how many method holds
    // were dropped.
    m_references = 1;
    return m_methodReferences.exchange(0);
}

void JQContext::Mark(ContextMark mode)
{
    // The flags are only ever set here, not cleared. kContextCloseBegun stops CloseLinkObjs from
    // closing the contents twice; kContextMarked refuses further method holds.
    if (mode == kMarkClosing || mode == kMarkBoth)
        m_stateFlags |= kContextCloseBegun;
    if ((mode == kMarkNoMoreAppRefs || mode == kMarkBoth) && !(m_stateFlags & kContextMarked)) {
        DBG_REPORT(kDPrintf, "*--- Marking " << DbgFmtPStr(m_name) << " to prevent further apprefs");
        m_stateFlags |= kContextMarked;
    }
}

// Posts a close each time, even if one is already posted: each gives back a reference of its own.
MgErr JQContext::PostClose(bool force)
{
    // Takes no reference: the posted call releases one that the caller already has. If posting
    // fails, the caller still has it.
    return PostWork<PostedCloseJQContext>({.disturbs = Disturbs::kCalls}, this, force);
}

void JQContext::PostedCloseJQContext(JQContext* context, bool force)
{
    // The context may have been deleted while the call waited to run.
    if (!IsValidContext(context))
        return;
    if (force && context->TotalRefCnt() > 1)
        DBG_REPORT(kDWarn, "Force delete on " << context << " is not implemented yet");
    // If the context waits, its reference passes to the next posted close and must not be released
    // here.
    if (!context->WaitsForItsUnits())
        context->ReleaseRef();
}

// True if the unit runs by itself or for a client.
static bool Runs(Gexon* unit)
{
    return HasOwnRun(Component<IGexon>::Get().GetKQExecState(unit));
}

bool JQContext::HasRunningUnits(const JQContext* context)
{
    TestSetIterator unit(context);
    while (unit && !Runs(*unit))
        ++unit;
    // The iterator gives null at its end, so this is true only if the loop stopped at a running
    // unit.
    return *unit != nullptr;
}

// Called when the application's last user has released it. If units still run, they are told to end, and the context closes after the last
// of them; no thread blocks for it. Returns false if the context can close now or was opened again.
bool JQContext::WaitsForItsUnits()
{
    // With a total above 1 this isn't the last reference, so the caller just releases it. At exit
    // nothing waits for units.
    if (TotalRefCnt() > 1 || Component<IJQMain>::Get().IsAppExiting() || !HasRunningUnits(this))
        return false;
    {
        std::lock_guard lock(TheContextLists().lock);
        if (m_references != 1)
            return false;  // another thread has just opened it again
        // Set under the lock that HoldExisting and HoldOpen take, so from here on neither hands
        // the context out while its units end.
        m_closing = true;
    }
    // Runs is tested before state is used. The reset is asked for without waiting, so one slow
    // unit doesn't hold up the others.
    for (TestSetIterator unit(this); unit; ++unit)
        if (IKQExecutionState* const state = Component<IGexon>::Get().GetExecutionInterface(*unit); Runs(*unit) && state->KQType() != kPxCallerKQ)
            (void)ContextResetKQ(state->DataBlock(), 0);  // calls by clients were stopped with their references
    // HasRunningUnits is the condition that holds the close back. If posting fails, the result is
    // false, and the caller releases the reference at once.
    return !PostWork<PostedCloseJQContext, HasRunningUnits>({.disturbs = Disturbs::kCalls}, this, false);
}

void JQContext::DoPostedCloses()
{
    // Each posted close holds one reference, so if 2 are taken back, 2 are released. Units that
    // still run aren't waited for.
    for (ContextListIter context; JQContext* const each = context.GetContext(); context.NextContext())
        for (int32_t left = PurgeWork<PostedCloseJQContext>(each); left > 0; left--)
            each->ReleaseRef();
}

int32_t JQContext::CloseNow()
{
    {
        std::lock_guard lock(TheContextLists().lock);
        // HoldExisting counts under this lock, so a context is either held before this test and
        // stays open, or is marked below and no longer found.
        if (m_references != 0)
            return m_references;  // another thread has just opened it again
        m_closing = true;
    }
    Mark(kMarkNoMoreAppRefs);
    return Component<ILinker>::Get().DoOperationUnderCloseOperation(CloseLinkObjs, this);
}

void JQContext::Abandon()
{
    {
        std::lock_guard lock(TheContextLists().lock);
        // Set before the release, which on another thread only posts the close. Until that runs,
        // HoldExisting must not find the context.
        m_closing = true;
    }
    ReleaseRef();
}

MgErr JQContext::CloseLinkObjs(JQContext* context)
{
    // CloseNow can come here more than once for a context, but its contents are closed only the
    // first time. The flag is set before closing, so a nested call doesn't start again.
    if (!(context->m_stateFlags & kContextCloseBegun)) {
        context->Mark(kMarkClosing);
        Component<ILinker>::Get().CloseAllLinkObjs(context, {.withoutQuestions = true});
    }
    return context->DelayContextUnInit();
}

MgErr JQContext::DelayContextUnInit()
{
    if (!Component<ILinker>::Get().IsCloseOpInProgress())
        DBG_REPORT(kDWarn, "JQContext::DelayContextUnInit : We shoud have been within close operation");
    // Growing the queue can fail for lack of memory. The context is then not queued, and the error
    // goes back to the caller.
    const MgErr err = CodeOf([this] { UninitQueue().push_back(this); });
    if (err)
        DBG_REPORT(kDWarn, "JQContext::DelayContextUnInit failed " << err);
    return err;
}

MgErr JQContext::ProcessCtxtUninitQueue()
{
    // An empty queue starts no close operation. ProcessUninitQueue ignores its argument, hence the
    // null.
    return UninitQueue().empty() ? kNoErr : Component<ILinker>::Get().DoOperationUnderCloseOperation(JQContext::ProcessUninitQueue, nullptr);
}

MgErr JQContext::ProcessUninitQueue(JQContext*)
{
    MgErr first = kNoErr;
    // The number is fixed at the start, so contexts queued while others are destroyed wait for the
    // next pass.
    for (size_t left = UninitQueue().size(); left > 0; left--) {
        JQContext* const context = UninitQueue().front();
        UninitQueue().pop_front();
        // A context can be in the queue twice. Once the first entry has deleted it, the second
        // ends here.
        if (!IsValidContext(context)) {
            DBG_REPORT(kDWarnInternal, "Someone killed this ctxt early.");
            continue;
        }
        // Somebody took a reference after the context was queued. Releasing that one leads through
        // CloseNow and queues the context again.
        if (context->m_references != 0)
            continue;
        const MgErr err = context->UnInit();
        first = first ? first : err;
        delete context;
    }
    return first;
}

MgErr JQContext::UnInit()
{
    // Marked first, so that no method can take a new hold while the parts are taken down.
    Mark(kMarkBoth);
    Component<ILinker>::Get().NotifyLinkRefsContextBeingDestroyed(this);
    if (TagDataTable* table = std::exchange(m_tagData, nullptr))
        delete table;
    if (JQTarget* target = GetJQTarget())
        target->UnRegister(this);
    CleanUpUnits(0);
    if (m_firstKQ || m_lastKQ)
        DBG_REPORT(kDWarn, "During destruction, KQs still loaded in context " << DbgFmtPStr(m_name));
    // Observers are told while the binding, the settings and the execution behaviour are still
    // there. The units have already been cleaned up.
    CntxtNotifyObservers(this, kContextEnding);
    m_inDark.reset();
    if (ConfigManager* config = std::exchange(m_cfgManager, nullptr))
        config->RemoveRef();
    // An error is kept and returned at the end, so the binding is released and posted work removed
    // all the same.
    const MgErr err = CodeOf([this] { SetTargetExecBehavior(nullptr, 0); });
    if (JQContextBinding* binding = std::exchange(m_binding, nullptr))
        binding->Release();
    // Done last, so that work posted by the steps above is removed too and doesn't run for a
    // deleted context.
    PurgeWork<PostedCloseJQContext>(this);
    PurgeWork<PostedCheckKQStates>(this);
    PurgeWork<InitRemoteDebugProtocolProc>(this);
    return err;
}

JQContext::~JQContext()
{
    DBG_REPORT(kDPrintf, "*--- Destructing " << this);
    if (m_firstKQ || m_lastKQ)
        DBG_REPORT(kDWarnInternal, "During destruction, KQs still loaded in " << this);
    // UnInit sets this flag, so a context without it was deleted by another way.
    if (!(m_stateFlags & kContextMarked)) {
        DBG_REPORT(kDWarn, "JQContext was never unInited!!!");
        Mark(kMarkBoth);
    }
    m_remoteDebug.reset();
    {
        // The lock is given up before m_node->Remove, which takes it itself.
        std::lock_guard lock(TheContextLists().lock);
        EraseFirst(TheContextLists().contexts, this);
    }
    m_execBehavior = nullptr;
    if (m_node)
        m_node->Remove(this);
    // UnInit sets the binding and the settings to null after releasing them, so they are released
    // here only if it didn't run.
    if (m_binding)
        m_binding->Release();
    if (m_cfgManager)
        m_cfgManager->RemoveRef();
    Component<IVarStorage>::Get().UninitVarStorage(this);
    m_app.reset();
    DisposeCookie();
}
