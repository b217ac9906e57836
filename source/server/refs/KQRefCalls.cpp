#include "components/IJQMain.h"
#include "context/CompNode.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/Guarded.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/EContext.h"
#include "server/AppServerExec.h"
#include "server/CallFrame.h"
#include "server/members/Members.h"
#include "server/refs/CallGate.h"
#include "server/refs/KQRef.h"
#include "server/running/RunKQMethod.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "types/kinds/texts/TDString.h"
#include "units/Gexon.h"

// -- Methods and properties

static KQRef* ResolveUnmarked(uint32_t ref)
{
    KQRef* const record = ResolveKQRef(ref);
    return record && !(record->kqroFlags & kKqroMarked) ? record : nullptr;
}

MgErr KQRefDoMethod(uint32_t ref, const JQMethCallRec& call, MethodOutcome* outcome)
{
    KQRef* const record = ResolveUnmarked(ref);
    const auto ask = [&] { return record->app->KQDoMethod(record, call, outcome); };
    return DefaultsAfterError(record ? AskFor(record->app, outcome, ask) : kBadKQRefErr, call);
}

MgErr KQRefAttrVector(uint32_t ref, const PropertyCall& call, VectorOutcome* outcome)
{
    KQRef* const record = ResolveUnmarked(ref);
    const auto ask = [&] { return record->app->KQAttrVector(record, call, outcome); };
    const MgErr err = record ? AskFor(record->app, outcome, ask) : kBadKQRefErr;
    return DefaultsAfterError(err, call, outcome->failingIndex);
}

MgErr KQRefGetAttribute(uint32_t ref, uint32_t property, void* data, const Caller& caller)
{
    JQObjParamRec entry;
    InitObjParamRec(&entry, property, data, true, kClassUnit);
    VectorOutcome outcome{.mayWait = false};
    const MgErr err = KQRefAttrVector(ref, {{&entry, 1}, caller}, &outcome);
    return err ? err : outcome.error;
}

MgErr KQRefAbort(uint32_t ref)
{
    JQObjParamRec result;
    MethodOutcome outcome;
    const MgErr err = KQRefDoMethod(ref, {.method = kAbortMethod, .count = 1, .parameters = &result}, &outcome);
    return err == kInProgressErr ? kNoErr : err;  // in progress means that the other machine has been told
}

MgErr KQRefSetControlValueFromC(uint32_t ref, LStrHandle controlName, const TDR& type, void* data, OrNull<PStr> errorText)
{
    constexpr int32_t kSetControlValue = 1051;
    JqVariant made;
    JqVariant* value = &made;
    if (type.IsJqVariant())
        value = *static_cast<JqVariant**>(data);
    else if (const MgErr err = made.SetContents(data, type))
        return err;
    JQObjParamRec parameters[3];  // the first is for a result
    parameters[1].type = GetStringTD();
    parameters[1].data = &controlName;
    parameters[2].type = GetJqVariantTD();
    parameters[2].data = &value;
    MethodOutcome outcome{.mayWait = false};
    const MgErr err = KQRefDoMethod(ref, {.method = kSetControlValue, .count = std::size(parameters), .parameters = parameters}, &outcome);
    if (errorText)
        PStrCpy(errorText, outcome.errorText);
    return err;
}

// -- Calls of compiled code

// Returns the context of the unit whose clump runs on the calling thread. Does what GetCurrentKQContext does, which exec calls through an
// interface.
static inline JQContext* CallersContext()
{
    const EContext* const runner = GetCurrentECTX();
    const QElement* const clump = runner ? runner->running.Get() : nullptr;
    const Gexon* const unit = clump && clump->dataSpace ? clump->dataSpace->unit : nullptr;
    return unit ? unit->GetContext() : nullptr;
}

// Returns the context that a call has to keep open: if it closed, the called unit would be deleted, and its caller would wait forever. Null
// if the caller belongs to the same context, and so ends with it.
static JQContext* ContextInUse(const KQRef& ref)
{
    JQContext* const context = ref.app->GetContext();
    return context == CallersContext() ? nullptr : context;
}

static MgErr BeginCall(uint32_t ref, DataSpace** dataSpace)
{
    const ThMutexHolder holder(gKQRefMutex);
    KQRef* const record = ResolveUnmarked(ref);
    if (!record)
        return kBadKQRefErr;
    if (const JQContext* const context = record->app->GetContext(); context && context->IsRemoteExecution())
        return kNotInThisSystemErr;
    if (record->reservation != kKQRefReserved)
        return kNotReservedErr;
    // The instance itself, not the proxy through which a client calls it.
    *dataSpace = record->targetDS ? KQRefEffectiveDS(record, true) : nullptr;
    if (!*dataSpace)
        return kBadKQRefErr;
    const PausedCalls calls(*record);
    if (!record->gate->AddCall())
        return kMemErr;
    JQContext* const context = ContextInUse(*record);
    if (context && !CompNode::HoldOpen(context)) {
        record->gate->EndCall();
        return kBadKQRefErr;  // the context is closing, with its units
    }
    record->callsFromElsewhere += context != nullptr;
    return kNoErr;
}

static MgErr EndCall(uint32_t ref)
{
    bool releases = false;
    JQContext* held = nullptr;
    {
        const ThMutexHolder holder(gKQRefMutex);
        KQRef* const record = ResolveKQRef(ref);
        if (!record || !record->gate->Calls()) {
            DBG_REPORT(kDWarn, "KQRefFinishNativeCall: bad kqRef");
            return kFailureErr;
        }
        const PausedCalls calls(*record);
        releases = record->gate->EndCall() == 0 && record->kqroFlags & kKqroMarked;
        held = record->callsFromElsewhere ? ContextInUse(*record) : nullptr;
        record->callsFromElsewhere -= held != nullptr;
    }
    if (held)
        held->ReleaseRefLater();
    if (releases && Component<IJQMain>::Get().PostUserEvent(kDestroyKQRefEvent, {ref}, false))
        return KQRefDestroyMessage(ref);  // if the release can't be posted, it is done on this thread
    return kNoErr;
}

// The rare parts of a call are functions of their own, so that a plain call needs no stack frame.
[[gnu::noinline]] static MgErr BeginWithLock(uint32_t ref, DataSpace** dataSpace) noexcept { return Guarded<&BeginCall, kErrorCode>(ref, dataSpace); }
[[gnu::noinline]] static MgErr EndWithLock(uint32_t ref) noexcept { return Guarded<&EndCall, kErrorCode>(ref); }

MgErr KQRefPrepNativeCall(uint32_t reservedRef, DataSpace** dataSpace) noexcept
{
    DataSpace* const called = CallGate::Enter(reservedRef, CallersContext());
    if (!called) [[unlikely]]
        return BeginWithLock(reservedRef, dataSpace);
    *dataSpace = called;
    return kNoErr;
}

MgErr KQRefFinishNativeCall(uint32_t reservedRef) noexcept
{
    return CallGate::Leave(reservedRef) ? MgErr(kNoErr) : EndWithLock(reservedRef);
}
