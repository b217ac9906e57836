/*
 * Leads callers from what they have, such as a parent context, an application reference, a data
 * space or a unit, to the context behind it, and passes the work on. Opening picks the node and
 * the binding, lets the node find or make the context, and turns exceptions into codes. The
 * functions for applications resolve the reference first and reach settings through the context's
 * binding. Those for units look up the owner first, and without one they return an error or false,
 * or do nothing. Untitled names draw on one counter shared by all threads.
 */
#include "context/ContextApi.h"
#include "config/ConfigManager.h"
#include "context/CompNode.h"
#include "context/ContextHelpers.h"
#include "context/ContextIterators.h"
#include "context/ContextNotify.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"
#include "core/memory/MemoryManager.h"
#include <atomic>

// The length byte is octal: \31 is 25, the number of characters that follow.
uint8_t gDEFAULT_JQCONTEXT_NAME[256] = "\31Main Application Instance";

// -- Opening and closing

MgErr CloseJQContextObj(OrNull<JQContext**> contextInOut)
{
    // Nothing to close counts as success.
    if (!contextInOut || !*contextInOut)
        return kNoErr;
    if (!JQContext::IsValidContext(*contextInOut)) {
        DBG_REPORT(kDWarn, "CloseJQContextObj() parameter jqCntxtPtr is NULL");
        return kNoContextErr;
    }
    // The caller's pointer is cleared before the release, which can close the context. What
    // ReleaseRef returns, a count or an error, is dropped.
    std::exchange(*contextInOut, nullptr)->ReleaseRef();
    return kNoErr;
}

JQContext* OpenJQContextUnder(OrNull<JQContext*> parent, ConstPStr name, JQContextFlags flags, JQContextState state, bool mustBeNew,
                              OrNull<ConfigManager*> config, int32_t execSelector, OrNull<MgErr*> err)
{
    JQContext* opened = nullptr;
    const MgErr failure = CodeOf([&] {
        // A parent can be without a node: ~CompNode sets m_node to null in contexts still under
        // it.
        CompNode* const node = parent ? parent->Node() : gLocalHost;
        if (!node)
            throw JQExcept(kNoContextErr, "OpenJQContextUnder(): no component node", _fileName_, __LINE__);
        // OpenJQContextObj takes ownership of the binding, so the parent's is cloned, not shared.
        auto binding = parent ? parent->GetBinding()->Clone() : std::make_unique<LocalHostBinding>(config);
        opened = node->OpenJQContextObj(name, std::move(binding), {execSelector, flags, state, mustBeNew, config});
    });
    // Success leaves *err as it was, so a caller who reads it afterwards must set it to kNoErr
    // first.
    if (err && failure)
        *err = failure;
    return opened;
}

JQContext* OpenJQContextUnderMyComputer(ConstPStr name, OrNull<ConfigManager*> config, OrNull<MgErr*> err, JQContextFlags flags)
{
    // If gMyComputerJQContext is null, the context is opened under gLocalHost. As mustBeNew is
    // false, an existing context with the same name and flags is handed out again.
    return OpenJQContextUnder(gMyComputerJQContext, name, flags | kPrivateContext, kContextOpen, false, config, 1, err);
}

static bool IsNameTaken(ConstPStr name)
{
    for (ContextListIter context; context.GetContext(); context.NextContext())
        if (PStrEqual(context.GetContext()->Name(), name))
            return true;
    return false;
}

static int32_t NextUntitledNumber()
{
    static constinit std::atomic<uint32_t> last = 1;
    // last starts at 1, so the first number is 2. After 2147483647 the mask gives 0, which is
    // replaced by 1. A failed exchange reloads number, so two threads at once don't get the same
    // one.
    uint32_t number = last, next;
    do {
        next = (number + 1) & INT32_MAX;
        next = next ? next : 1;
    } while (!last.compare_exchange_weak(number, next));
    return int32_t(next);
}

void NewUntitledJQContextName(PStr out, OrNull<ConstPStr> prefix)
{
    // The longest suffix has 21 characters, and sizeof counts 22 with the final zero: 255 - 22 + 1
    // = 234. A prefix of 234 and a suffix of 21 just fill the 255 characters of a PStr.
    constexpr int32_t kLongestPrefix = 255 - int32_t(sizeof " Untitled  2147483647") + 1;
    uint8_t start[256];
    CToPStr("AppInstance", start);
    if (prefix)
        PStrNCpy(start, prefix, kLongestPrefix + 1);
    // Each try takes a new number, so the loop moves past names in use. The name isn't reserved:
    // it stays free only until somebody opens it.
    do
        PPrintf(out, "%p Untitled  %d", start, NextUntitledNumber());
    while (IsNameTaken(out));
}

// -- On line and off line

MgErr TakeAllJQContextsOffline()
{
    MgErr first = kNoErr;
    for (ContextListIter context; context.GetContext(); context.NextContext()) {
        const MgErr err = CodeOf([&] { return context.GetContext()->GoOnline(0, 0); });
        // An error doesn't end the loop, so the contexts after it are still asked. kInProgressErr
        // doesn't count as a failure.
        if (!first && err != kInProgressErr)
            first = err;
    }
    return first;
}

// -- The application behind a reference

JQContext* JQContextFromAppRef(uint32_t appRef) { return Component<IAppServerExec>::Get().GetContextFromAppRef(appRef); }

// UnInit releases the binding, so a context can be without one, and its settings are then null.
static ConfigManager* SettingsOf(const JQContext* context)
{
    return context->GetBinding() ? context->GetBinding()->GetCfgAccess() : nullptr;
}

MgErr TargetAppGetConfigSettings(uint32_t appRef, SettingType type, ConstPStr name, void* value)
{
    const JQContext* context = JQContextFromAppRef(appRef);
    if (!context)
        return kNoContextErr;
    ConfigManager* settings = SettingsOf(context);
    return settings ? settings->GetDefault(type, name, value) : kConfigNotSetErr;
}

MgErr TargetAppSetConfigSettings(uint32_t appRef, SettingType type, ConstPStr name, const void* value, Bool32 inMemoryOnly)
{
    if (!name || !name[0])
        return kArgErr;
    const JQContext* context = JQContextFromAppRef(appRef);
    if (!context)
        return kNoContextErr;
    ConfigManager* settings = SettingsOf(context);
    // Missing settings give kNotFoundErr here, but kConfigNotSetErr when reading.
    return settings ? settings->Write(type, name, value, inMemoryOnly) : kNotFoundErr;
}

MgErr TargetURL(uint32_t appRef, LStrHandle* out)
{
    if (!out)
        return kArgErr;
    const JQContext* context = JQContextFromAppRef(appRef);
    // Without a context, *out stays as it was.
    return context ? PToLHStr(context->GetJQTarget()->URL(), out) : kNoContextErr;
}

MgErr TargetClassName(uint32_t appRef, LStrHandle* out)
{
    if (!out)
        return kArgErr;
    const JQContext* context = JQContextFromAppRef(appRef);
    return context ? DSCopyHandle(out, context->GetJQTarget()->ClassName()) : kBadObjRefErr;
}

MgErr IsRunningBuiltAppKQs(uint32_t appRef, OrNull<int32_t*> out)
{
    const JQContext* context = JQContextFromAppRef(appRef);
    // This function answers kArgErr for a reference without a context. With a null out, the call
    // only tells whether there is one.
    if (!context)
        return kArgErr;
    if (out)
        *out = context->InDark() && context->InDark()->HasUnits();
    return kNoErr;
}

// Outside libraries look these functions up by their names. The engine itself doesn't call them.
extern "C" {
// The header defines these inline, and an inline function that nobody calls may leave no symbol
// behind. The attribute makes the compiler emit each of them, so that a lookup by name finds it.
[[gnu::used]] MgErr TargetGetPPSymbol(...);
[[gnu::used]] MgErr TargetModelName(...);
[[gnu::used]] MgErr TargetIfdefinedPPSymbol(...);
[[gnu::used]] int32_t TargetProject(...);
[[gnu::used]] int32_t TargetItemFromAppRef(...);
[[gnu::used]] int32_t IsBuildContext(...);
[[gnu::used]] MgErr GetComputingDeviceConfig(...);
}

// -- Units

static JQContext* OwnerOf(const Gexon* unit) { return Component<IGexon>::Get().GetContext(unit); }
// Goes through the unit that the data space belongs to. Null if it has none.
static JQContext* OwnerOf(DataSpace* ds)
{
    const Gexon* unit = Component<IGexon>::Get().GetDataSpaceKQ(ds);
    return unit ? OwnerOf(unit) : nullptr;
}

MgErr ContextRunKQ(Gexon* unit, bool retrySuspended, bool askEditor, bool flushAutoSaves)
{
    JQContext* const context = OwnerOf(unit);
    // Tested before the editor is asked, so the editor isn't consulted about a unit that has no
    // context to run it.
    if (!context)
        return kWrongStateErr;
    if (askEditor && !Component<IEditor>::Get().OnRunningKQ(unit))
        return kKQBadErr;
    return context->DoRunCommand(unit, retrySuspended, flushAutoSaves);
}

MgErr ContextResetKQ(DataSpace* ds, bool wait)
{
    const LettingGo reserve;
    JQContext* const context = OwnerOf(ds);
    return context ? context->ResetKQ(ds, wait) : kNoExecBehaviorErr;
}

void ContextResetDataSpace(DataSpace* ds, bool wait)
{
    // A data space without an owner is passed over silently, as there is no result to report it
    // in.
    if (JQContext* const context = OwnerOf(ds))
        context->Reset(ds, wait);
}

MgErr ContextDoResetKQ(Gexon* unit)
{
    JQContext* const context = OwnerOf(unit);
    return context ? context->DoResetCommand(unit, 0) : kNoExecBehaviorErr;
}

// A unit without a context has no observers to tell, so its notification is dropped.
static void NotifyOwner(Gexon* unit, CntxtNotificationKind kind)
{
    if (JQContext* const context = OwnerOf(unit))
        CntxtNotifyObservers(context, kind, unit);
}

void ContextSendKQDoneStarted(Gexon* unit) { NotifyOwner(unit, kContextKQDoneStarted); }
void ContextSendKQDoneComplete(Gexon* unit) { NotifyOwner(unit, kContextKQDoneComplete); }

bool IndicatorConstantsEnabledForKQ(const Gexon* unit)
{
    const JQContext* context = OwnerOf(unit);
    return context && context->GetJQTarget()->IndicatorConstantsEnabled();
}
