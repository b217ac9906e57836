/*
 * Builds a context, makes it findable, and passes requests on to its settings, target and
 * execution behaviour. The constructor fills in the object and publishes it in the global lists;
 * Init then registers it with its target and installs the behaviour that the run, pause and reset
 * calls need. Replacing the behaviour while units can still be reset leads to CheckKQStates, at
 * once or by a posted call. The lists, guarded by one lock, tell which addresses are live
 * contexts, and the cookie jar turns numbers back into contexts.
 */
#include "context/JQContext.h"
#include "components/PostWork.h"
#include "config/ConfigManager.h"
#include "context/CompNode.h"
#include "context/ContextConfig.h"
#include "context/ContextHelpers.h"
#include "context/ContextIterators.h"
#include "context/ContextLists.h"
#include "context/ContextNotify.h"
#include "context/KQTypes.h"
#include "core/JQExcept.h"
#include "files/paths/PathFunctions.h"

ContextLists& TheContextLists()
{
    // Allocated once and not deleted, so that code which runs while the process exits can still
    // take the lock and search the lists.
    static auto* lists = new ContextLists;
    return *lists;
}

// -- Making

void JQContext::AppDeletor::operator()(ThisApp* app) const { Component<IAppServerExec>::Get().DeleteThisApp(app); }

// A throw in here skips the destructor and destroys only the members. No member destructor
// releases the raw pointers m_binding and m_cfgManager, so their references are taken last, after
// the steps that can throw.
JQContext::JQContext(CompNode* node, ConstPStr name, std::unique_ptr<JQContextBinding> binding, JQContextFlags flags,
                     JQContextState state, OrNull<ConfigManager*> cfgManager)
    : m_cfgManager(cfgManager), m_flags(SanitizeFlags(flags, true)), m_stateFlags(state),
      m_config(std::make_unique<ContextConfig>()), m_profilingStats(std::make_unique<JQContextProfilingStatHelper>()),
      m_inDark(std::make_unique<JQContextInDarkHelper>())
{
    // The context is still incomplete when it is passed on here: its name and node aren't set yet.
    if (Component<IAppServerExec>::IsProvided())
        m_app.reset(Component<IAppServerExec>::Get().CreateThisApp(*this));
    // A missing application object is an error only if there is a server that should have made it.
    // Without a server the context does without one.
    if (Component<IAppServerExec>::IsProvided() && !m_app)
        throw JQExcept(kMemErr, "Failed to allocate ThisApp", _fileName_, __LINE__);
    // The name is a Pascal string: name[0] is its length, so this also refuses an empty name.
    if (!name || !name[0] || !binding)
        throw JQExcept(kNoContextNameErr,
                       "THROW JQContext::ConstructJQContext() Non zero length name and non-null cntxtBinding info required",
                       _fileName_, __LINE__);
    // A Pascal string takes at most 256 bytes, the length byte and 255 characters. m_name has 257
    // zeroed bytes, so a zero byte is left after even the longest name.
    PStrCpy(m_name, name);
    SetDefaultServiceName(name);
    LoadConfigEntries();
    m_remoteDebug->Init();
    Publish(node);
    // Until here the unique_ptr would have deleted the binding on a throw. From now on the context
    // holds it by a counted reference.
    m_binding = binding.release();
    m_binding->AddRef();
    if (m_cfgManager)
        m_cfgManager->AddRef();
}

// Sets the context's number in its atomic group and adds the context to the list, under one lock: the number depends on those of the listed
// contexts.
void JQContext::Publish(CompNode* node)
{
    ContextLists& lists = TheContextLists();
    std::lock_guard lock(lists.lock);
    m_atomicID = AssignAtomicID(JQContextFlags(m_flags.load()));
    // Makes room first, so that push_back can't fail for lack of memory once the node has the
    // context. Otherwise the node could keep a pointer to a context whose construction failed.
    lists.contexts.reserve(lists.contexts.size() + 1);
    node->Add(this);
    m_node = node;
    lists.contexts.push_back(this);
}

// The checks run in order, each on the flags that the earlier ones left. 0xA001 (user priority,
// atomic, private) loses kAtomicContext and becomes 0x8001. 0xA000, without kPrivateContext, loses
// both flags and becomes 0. If warn is false, the same flags are removed without a message.
JQContextFlags JQContext::SanitizeFlags(JQContextFlags flags, bool warn)
{
    auto remove = [&](JQContextFlags flag, _DebugOutputLevel severity, const char* reason) {
        flags &= ~flag;
        if (warn)
            DBG_REPORT(severity, reason);
    };
    if ((flags & kPrivateButAllowSaveChanges) && !(flags & kPrivateContext))
        remove(kPrivateButAllowSaveChanges, kDWarn,
               "Non-private context constructed with kPrivateButAllowSaveChanges, which is illegal. Removing kPrivateButAllowSaveChanges flag.");
    if ((flags & kUserPriorityContext) && (flags & kAtomicContext))
        remove(kAtomicContext, kDWarn,
               "Context constructed with kUserPriorityContext and kAtomicContext flags, which are contradictary. Defaulting to kUserPriorityContext.");
    if ((flags & kUserPriorityContext) && !(flags & kPrivateContext))
        remove(kUserPriorityContext, kDWarnInternal,
               "Non-private context constructed with kUserPriorityContext, which is illegal. Removing kUserPriorityContext flag.");
    if ((flags & kApplyChanges_ReaderContext) && (flags & kApplyChanges_NoParticipation))
        remove(kApplyChanges_ReaderContext, kDWarnInternal,
               "Context constructed with kApplyChanges_NoParticipation and kApplyChanges_ReaderContext, which are contradictory. Defaulting to kApplyChanges_NoParticipation");
    return flags;
}

// Plain and user-priority contexts get 0, private ones share 0xAAAAAAAA, and each atomic context
// gets a number of its own above that. The caller must hold the lock of the context lists until
// the new context is in the list, or two atomic contexts could get the same number.
uint32_t JQContext::AssignAtomicID(JQContextFlags flags)
{
    constexpr uint32_t kPrivateGroup = 0xAAAAAAAA;
    if ((flags & kUserPriorityContext) || !(flags & (kPrivateContext | kAtomicContext)))
        return 0;
    if (!(flags & kAtomicContext))
        return kPrivateGroup;
    const auto& contexts = TheContextLists().contexts;
    uint32_t id = kPrivateGroup + 1;
    // Finds the lowest number that no listed context uses: if 0xAAAAAAAB and 0xAAAAAAAD are taken,
    // the result is 0xAAAAAAAC. Numbers of contexts that have left the list are used again.
    while (std::any_of(contexts.begin(), contexts.end(), [&](const JQContext* other) { return other->m_atomicID == id; }))
        id++;
    return id;
}

// Call once, after construction: a context that already has a behaviour is refused. The binding is
// initialized before the target makes the behaviour, because the target is given the binding for
// it.
void JQContext::Init(int32_t execSelector, int32_t unused)
{
    JQTarget* const target = GetJQTarget();
    if (MgErr err = target->Register(this))
        throw JQExcept(err, "THROW JQContext::Init() Failed to Register JQContext to JQTarget", _fileName_, __LINE__);
    if (m_execBehavior) {
        DBG_REPORT(kDWarnInternal, "JQContext already has Exec SubSystem!!!");
        throw JQExcept(kArgErr, "THROW JQContext::Init() JQContext already has exec subsystem", _fileName_, __LINE__);
    }
    try {
        m_binding->Init(this);
        // Holds a reference to the new behaviour until SetTargetExecBehavior has stored its own,
        // and drops it if that call throws.
        CountedPtr<TargetExecBehavior> behavior(target->IExecSubSystem(this, execSelector, m_binding));
        SetTargetExecBehavior(behavior, unused);
    } catch (const JQExcept& thrown) {
        // If Initialize threw, the new behaviour is already stored, and this uninitializes and
        // releases it. If the failure came earlier, both pointers are null and the call does
        // nothing.
        SetTargetExecBehavior(nullptr, 0);
        throw JQExcept(thrown.err(), "RE-THROW JQContext::Init() Failed to Initializing JQContext", _fileName_, __LINE__);
    }
}

bool JQContext::IsValidContext(OrNull<const void*> context)
{
    // Compares addresses under the lock and never reads through the pointer, so a pointer to a
    // deleted context may be passed. The lock is released on return, so the answer by itself
    // doesn't keep the context alive.
    std::lock_guard lock(TheContextLists().lock);
    return Contains(TheContextLists().contexts, context);
}

void JQContext::SetGUID(OrNull<const JQGuidType*> guid)
{
    // Null leaves the present GUID as it is; it doesn't clear it.
    if (guid)
        m_guid = *guid;
}

// -- Node, target, application

JQContext* JQContext::FindSibling(ConstPStr name) const { return m_node ? m_node->FindJQContext(name) : nullptr; }
JQTarget* JQContext::GetJQTarget() const { return m_node ? m_node->GetJQTarget() : nullptr; }
JQContext* JQContext::Maker() const
{
    // The maker is kept as a cookie because it may be deleted before this context. Its cookie then
    // finds nothing, and the main context takes its place.
    JQContext* const maker = m_maker ? FromCookie(m_maker) : nullptr;
    return maker ? maker : gMyComputerJQContext;
}
uint32_t JQContext::GetImportedHandle() const { return m_app ? Component<IAppServerExec>::Get().GetSelfRef(m_app.get()) : 0; }
MgErr JQContext::GoOnline(int32_t unused, int32_t unused2) { return GetJQTarget()->GoOnline(this, unused, unused2); }
bool JQContext::IsOnline() const { return m_binding && m_binding->GetJQContextOnLineState() == 1; }

const DirChain* JQContext::TargetLibChain() const
{
    const JQTarget* target = GetJQTarget();
    return target ? target->TargetLibChain() : nullptr;
}

// -- Settings

MgErr JQContext::CfgGetDefault(SettingType type, const char* name, void* value) const
{
    return m_cfgManager ? m_cfgManager->GetDefault(type, name, value) : kConfigNotSetErr;
}

MgErr JQContext::CfgWrite(SettingType type, const char* name, const void* value, bool inMemoryOnly)
{
    return m_cfgManager ? m_cfgManager->Write(type, name, value, inMemoryOnly) : kConfigNotSetErr;
}

MgErr JQContext::GetPrefFilePath(Path* path) const
{
    return m_cfgManager ? m_cfgManager->GetPrefFilePath(path) : kConfigNotSetErr;
}

MgErr JQContext::GetHostPrefsSection(LStrHandle* section) const
{
    return m_cfgManager ? m_cfgManager->GetHostPrefsSection(section) : kConfigNotSetErr;
}

// -- Bound file

MgErr JQContext::SetBoundFile(OrNull<ConstPath> path, int32_t resFileOrNone, uint32_t magicFlags)
{
    // File 0 means no file. If just one of the two is given, the old binding is cleared as well
    // before kArgErr is returned. Passing neither is the normal way to unbind, and succeeds.
    const bool complete = path && resFileOrNone;
    m_boundPath = complete ? *path : PathRef();
    m_boundFile = complete ? resFileOrNone : 0;
    m_boundMagicFlags = complete ? magicFlags : 0;
    if (complete || (!path && !resFileOrNone))
        return kNoErr;
    DBG_REPORT(kDWarn, "provided only one of path and rf " << DbgFmtAddress(path));
    return kArgErr;
}

MgErr JQContext::CopyBoundFile(const JQContext& other)
{
    // The address of m_boundPath is never null, even if the other context has no file. Passing it
    // along with file 0 would count as half a binding and return kArgErr, so null is passed
    // instead.
    return SetBoundFile(other.m_boundFile ? &other.m_boundPath : nullptr, other.m_boundFile, other.m_boundMagicFlags);
}

MgErr JQContext::GetBoundFilePath(Path* path) const
{
    if (m_boundFile)
        return m_boundPath.CopyToPath(path);
    FDestroyPath(path);
    return kNoErr;
}

// -- Units

bool JQContext::NoKQsLoaded() const
{
    // True if exactly one end of the chain is null. This is only logged: the result depends on the
    // first unit alone.
    if (!m_firstKQ != !m_lastKQ) {
        uint8_t text[256];
        Component<IGexon>::Get().GetKQDebugString(m_firstKQ ? m_firstKQ : m_lastKQ, text);
        DBG_REPORT(kDWarn, (m_firstKQ ? "first without last: " : "last without first: ") << DbgFmtPStr(text));
    }
    return !m_firstKQ;
}

bool JQContext::OnTestSet(Gexon* unit) const { return Component<IGexon>::Get().OnTestSetCheap(unit, m_firstKQ); }
MgErr JQContext::CleanUpUnits(Bool32 quitting) { return Component<IKQStuff>::Get().CleanUpTestSet(quitting, 0, this); }

static IKQExecutionState* StateOf(OrNull<Gexon*> unit) { return Component<IGexon>::Get().GetExecutionInterface(unit); }

// Can only switch the system to idle, never to active. The search ends at the first unit, in any
// context, that has a run of its own.
void CheckSetSystemIdle()
{
    if (!Component<IJQMain>::Get().SystemStateActive())
        return;  // the system is idle already; each run calls this as it ends, and there may be thousands of units
    for (ContextListIter context; context.GetContext(); context.NextContext())
        for (TestSetIterator unit(context.GetContext()); unit; ++unit)
            if (HasOwnRun(Component<IGexon>::Get().GetKQExecState(*unit)))
                return;
    Component<IJQMain>::Get().SetSystemActive(0);
}

// -- Running

static bool HasBehavior(OrNull<const TargetExecBehavior*> behavior)
{
    // The commands below ask this first, so a command without a behaviour leaves a message in the
    // log. The plain queries, such as GetRTProtocol, test the pointer themselves and stay silent.
    if (!behavior)
        DBG_REPORT(kDWarnInternal, "Missing Execution Interface!!");
    return behavior;
}

void* JQContext::RTProtoServer() const { return m_execBehavior ? m_execBehavior->RTProtoServer() : nullptr; }
RTProtocol* JQContext::GetRTProtocol() const { return m_execBehavior ? m_execBehavior->GetRTProtocol() : nullptr; }
bool JQContext::IsRemoteRTExecEngine() const
{
    RTProtocol* const protocol = GetRTProtocol();
    return protocol && Component<IRTProtocol>::Get().RTProtocol_IsRemoteRTExecEngine(protocol);
}
bool JQContext::IsRemoteExecution() const { return !m_execBehavior || m_execBehavior->IsRemoteExecution(); }

MgErr JQContext::DoRunCommand(Gexon* unit, Bool32 retrySuspended, Bool32 flushAutoSaves)
{
    return HasBehavior(m_execBehavior) ? m_execBehavior->DoRunCommand(StateOf(unit), retrySuspended, flushAutoSaves) : kWrongStateErr;
}

MgErr JQContext::DoResetCommand(Gexon* unit, uint8_t unused)
{
    return HasBehavior(m_execBehavior) ? m_execBehavior->DoResetCommand(StateOf(unit), unused) : kNoExecBehaviorErr;
}

MgErr JQContext::DoPauseCommand(Gexon* unit)
{
    return HasBehavior(m_execBehavior) ? m_execBehavior->DoPauseCommand(StateOf(unit)) : kNoExecBehaviorErr;
}

MgErr JQContext::ResetKQ(DataSpace* ds, Bool32 wait)
{
    return HasBehavior(m_execBehavior) ? m_execBehavior->ResetKQ(ds, wait) : kNoExecBehaviorErr;
}

void JQContext::Reset(DataSpace* ds, Bool32 wait)
{
    if (HasBehavior(m_execBehavior))
        m_execBehavior->Reset(ds, wait);
}

static bool CanReset(OrNull<Gexon*> unit)
{
    // A unit without an execution state counts as one that can't be reset. Callers may therefore
    // use StateOf without a null test on units that pass.
    const IKQExecutionState* state = StateOf(unit);
    return state && state->CanReset();
}

// Starts from the beginning at each call and keeps no iterator, so it can be used again after
// units have been closed. Callers take null to mean that no such unit is left.
static Gexon* FirstThatCanReset(const JQContext* context)
{
    TestSetIterator unit(context);
    while (unit && !CanReset(*unit))
        ++unit;
    return *unit;
}

// Order matters: the old behaviour is uninitialized while it is still stored, and the new one is
// stored before its Initialize runs. If Initialize throws, the new behaviour therefore stays in
// place, and Init's handler removes it.
MgErr JQContext::SetTargetExecBehavior(OrNull<TargetExecBehavior*> behavior, int32_t unused)
{
    // Setting the same behaviour again must not uninitialize it, as it stays in use.
    if (behavior == m_execBehavior)
        return kNoErr;
    const bool busy = FirstThatCanReset(this);
    if (m_execBehavior)
        m_execBehavior->Uninitialize();
    MgErr result = kNoErr;
    if (busy && Component<IJQMain>::Get().WIsAtRootLevel()) {
        CheckKQStates();
    } else if (busy) {
        // Away from the root level the resets, which wait for units, are left to a posted call. If
        // there is no new behaviour, kInProgressErr tells the caller that they are still to come.
        const MgErr err = PostWork<PostedCheckKQStates>({.unique = true, .disturbs = Disturbs::kEvents}, this);
        result = err ? err : kInProgressErr;
    }
    m_execBehavior = behavior;
    if (!m_execBehavior)
        return result;
    result = m_execBehavior->Initialize(this, 0, unused);
    if (result && result != kInProgressErr)
        throw JQExcept(result, "THROW JQContext::SetTargetExecBehavior() :: Error initializing Exec Sub System of the target", _fileName_, __LINE__);
    return result;
}

void JQContext::PostedCheckKQStates(JQContext* context)
{
    // The context may have been deleted between posting and this call.
    if (IsValidContext(context))
        context->CheckKQStates();
}

// Returns what keeps a unit from being idle although it no longer runs, as text for the log. Null if nothing does.
static const char* Unsettled(Gexon* unit)
{
    IGexon& units = Component<IGexon>::Get();
    const IKQExecutionState* const execution = StateOf(unit);
    if (!execution)
        return nullptr;
    const KQExecState state = execution->GetKQExecState();
    int32_t isProbe = 0;
    Component<IProbeRuntime>::Get().IsSubKQOfSmartProbe(isProbe, unit);
    // A probe may have any reserved count, and is unsettled only while active or running.
    const bool isExempt = execution->KQType() == kProbeKQ || isProbe;  // probes are reserved by the unit that they watch
    const int16_t reserved = units.GetReservedCount(unit);
    const bool stateOK = isExempt ? state != kKQActive && state != kKQRunning : !IsInUse(state);
    const bool reservedOK = reserved == 0 || isExempt;
    // A unit reserved 2 times with 2 references to it is fully explained. With 3 reservations and
    // 2 references it is reported. The count is named first, even if the state is wrong too.
    if (!stateOK && !reservedOK && state == kKQReserved && units.CountKQRefs(unit) == reserved)
        return nullptr;  // clients hold it by their references
    return !reservedOK ? " has a number of un-accounted reservedCount" : stateOK ? nullptr : " is in invalid state";
}

// Tells all units to end before it waits for the first. During a wait other units may be closed, and this context with them.
void JQContext::CheckKQStates()
{
    int32_t ending = 0;
    // This pass asks for each reset without waiting (0), so that the units can end side by side.
    // The next pass waits for them (1).
    for (TestSetIterator unit(this); unit; ++unit) {
        if (!CanReset(*unit))
            continue;
        Component<IEditor>::Get().RemoveHiliteKQ(*unit);
        ResetKQ(StateOf(*unit)->DataBlock(), 0);
        ending++;
    }
    // Looks for the first unit afresh each time, since a wait may have closed units that an
    // iterator would point to. The counter limits the waits: after 3 requests there are at most 3,
    // so a unit that can still be reset after its wait doesn't keep the loop going forever.
    for (Gexon* unit = FirstThatCanReset(this); unit && ending > 0; unit = FirstThatCanReset(this), ending--) {
        ResetKQ(StateOf(unit)->DataBlock(), 1);
        // Must come directly after the wait and before any use of a member: if the context was
        // deleted meanwhile, even the search for the next unit would read freed memory.
        if (!IsValidContext(this))
            return;
    }
    bool problem = false;
    for (TestSetIterator unit(this); unit; ++unit) {
        const char* const what = Unsettled(*unit);
        if (!what)
            continue;
        uint8_t name[256];
        Component<IGexon>::Get().GetKQDebugString(*unit, name);
        // StateOf can't be null here, because Unsettled returns null for units without an
        // execution state.
        DBG_REPORT(kDPrintf, DbgFmtPStr(name) << what << ", state =" << StateOf(*unit)->GetKQExecState() << ", reservedCount ="
                                              << Component<IGexon>::Get().GetReservedCount(*unit));
        problem = true;
    }
    // Cleans up once for all reported units, after the loop, so that the chain isn't changed while
    // the iterator walks it.
    if (problem)
        CleanUpUnits(0);
}

// -- Cookies

static constinit CookieJar<JQContext*> gContextJar;

// May be called again: a jar that exists is kept, with its cookies.
MgErr JQContext::InitContextJar() { return gContextJar.IsValid() ? kNoErr : gContextJar.Create(); }

MgErr JQContext::DisposeContextJar()
{
    // Cookies that are left are only reported; the jar is disposed of all the same.
    if (gContextJar.IsValid() && gContextJar.Size() != 0)
        DBG_REPORT(kDWarn, "Destroying context cookie jar with " << gContextJar.Size() << " cookies left!");
    return gContextJar.IsValid() ? gContextJar.Dispose() : kNoErr;
}

// Threads may call this at the same time, and all get the same number. Say two of them make 5 and
// 6, and 5 is stored first: the other exchange fails because m_cookie is no longer 0, 6 is
// disposed of, and both return 5. If no cookie could be made, m_cookie stays 0 and the next call
// tries again.
uint32_t JQContext::Cookie()
{
    if (m_cookie)
        return m_cookie;
    const uint32_t made = gContextJar.NewCookie(this);
    uint32_t none = 0;
    if (!m_cookie.compare_exchange_strong(none, made))
        gContextJar.DisposeCookie(made);  // another thread was faster
    return m_cookie;
}

void JQContext::DisposeCookie()
{
    // A context that was never asked for its cookie has none to dispose of. m_cookie keeps its
    // number afterwards, so this belongs at the end of the context's life.
    if (m_cookie)
        gContextJar.DisposeCookie(m_cookie);
}

// Adds no reference: the pointer is subject to the same rule as others kept without one.
JQContext* JQContext::FromCookie(uint32_t cookie)
{
    JQContext* context = nullptr;
    return gContextJar.GetCookieInfo(cookie, &context) == kNoErr ? context : nullptr;
}

// -- Interfaces for other components

const char* JQContextGetName(OrNull<const JQContext*> context) { return reinterpret_cast<const char*>(context ? context->Name() + 1 : kEmptyPStr); }
const DirChain* JQContextGetTargetLibChain(OrNull<const JQContext*> context) { return context ? context->TargetLibChain() : nullptr; }

MgErr JQContextGetBoundFileAndPath(const JQContext* context, int32_t* resourceFile, Path* path)
{
    *resourceFile = context->GetBoundFile();
    return *resourceFile ? context->GetBoundFilePath(path) : kNoErr;
}

DebugStream& DebugStreamPutJQContext(DebugStream& stream, OrNull<const JQContext*> context)
{
    return stream << "[JQContext \"" << DbgFmtPStr(context ? context->Name() : kEmptyPStr) << "\" (" << DbgFmtAddress(context) << ")]";
}

void JQContextGetDbgName(OrNull<const JQContext*> context, PStr out)
{
    // In this format %p takes a Pascal string, not a pointer as in printf; %a takes the address.
    if (context)
        PPrintf(out, "%p [%a]", context->Name(), context);
    else
        CToPStr("None [NULL]", out);
}
