#include "components/IJQMain.h"
#include "context/CompNode.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "exec/dataspace/DSHeader.h"
#include "server/AppServerExec.h"
#include "server/CallFrame.h"
#include "server/members/Members.h"
#include "server/refs/KQRef.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "types/kinds/texts/TDString.h"

// -- Methods and properties

static KQRef* ResolveUnmarked(uint32_t ref)
{
    KQRef* const record = ResolveKQRef(ref);
    return record && !(record->kqroFlags & kKqroMarked) ? record : nullptr;
}

MgErr KQRefDoMethod(uint32_t ref, JQContext* callerContext, int32_t method, int32_t count, JQObjParamRec* parameters, const PropMethOptions& options,
                    PStr errorText, MethAsyncRef** async, KQRefMethPB* block)
{
    const CallFrame frame(errorText, async);
    KQRef* const record = ResolveUnmarked(ref);
    const auto call = [&] { return record->app->KQDoMethod(record, callerContext, method, count, parameters, options, errorText, async, block); };
    const MgErr err = record ? frame.Ask(record->app, call) : kBadKQRefErr;
    return DefaultsAfterError(err, parameters, 0, uint32_t(count));
}

MgErr KQRefAttrVector(uint32_t ref, PropertyVector vector, const PropMethOptions& options, VectorOutcome* outcome)
{
    KQRef* const record = ResolveUnmarked(ref);
    const auto ask = [&] { return record->app->KQAttrVector(record, vector, options, outcome); };
    const MgErr err = record ? AskForVector(record->app, outcome, ask) : kBadKQRefErr;
    return DefaultsAfterError(err, vector.data(), outcome->failingIndex, uint32_t(vector.size()));
}

MgErr KQRefGetAttribute(uint32_t ref, uint32_t property, void* data, const PropMethOptions& options)
{
    JQObjParamRec entry;
    InitObjParamRec(&entry, property, data, true, kClassUnit);
    VectorOutcome outcome{.mayWait = false};
    const MgErr err = KQRefAttrVector(ref, {&entry, 1}, options, &outcome);
    return err ? err : outcome.error;
}

MgErr KQRefAbort(uint32_t ref)
{
    constexpr int32_t kAbort = 1004;
    JQObjParamRec result;
    MethAsyncRef* async = nullptr;
    const MgErr err = KQRefDoMethod(ref, nullptr, kAbort, 1, &result, PropMethOptions(), nullptr, &async, nullptr);
    return err == kInProgressErr ? kNoErr : err;  // the other machine has been told
}

MgErr KQRefSetControlValueFromC(uint32_t ref, LStrHandle control, const TDR& type, void* data, PStr errorText)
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
    parameters[1].data = &control;
    parameters[2].type = GetJqVariantTD();
    parameters[2].data = &value;
    return KQRefDoMethod(ref, nullptr, kSetControlValue, std::size(parameters), parameters, PropMethOptions(), errorText, nullptr, nullptr);
}

// -- Calls of compiled code

// With the context would go what is being called, and nobody would wake its caller. Null: he belongs to that context, and ends with it.
static JQContext* ContextInUse(const KQRef& ref)
{
    JQContext* const context = ref.app->GetContext();
    return context == GetCurrentKQContext() ? nullptr : context;
}

// Place: where the call begins.
template <class Place> static MgErr BeginCall(uint32_t ref, DataSpace** dataSpace, Place place)
{
    const ThMutexHolder holder(gKQRefMutex);
    KQRef* const record = ResolveUnmarked(ref);
    if (!record)
        return kBadKQRefErr;
    if (const JQContext* const context = record->app->GetContext(); context && context->IsRemoteExecution())
        return kNotInThisSystemErr;
    if (record->reservation != kKQRefReserved)
        return kNotReservedErr;
    *dataSpace = place(record);
    if (!*dataSpace)
        return kBadKQRefErr;
    if (JQContext* const context = ContextInUse(*record); context && !CompNode::HoldOpen(context))
        return kBadKQRefErr;  // its units are just being taken apart
    record->callCount++;
    return kNoErr;
}

MgErr KQRefPrepNativeCall(uint32_t ref, DataSpace** dataSpace) { return BeginCall(ref, dataSpace, InstanceOfRef); }
MgErr KQRefPrepOutsideCall(uint32_t ref, DataSpace** dataSpace)
{
    return BeginCall(ref, dataSpace, [](const KQRef* record) { return record->targetDS; });
}

MgErr KQRefFinishNativeCall(uint32_t ref)
{
    bool releases = false;
    JQContext* held = nullptr;
    {
        const ThMutexHolder holder(gKQRefMutex);
        KQRef* const record = ResolveKQRef(ref);
        if (!record || record->callCount == 0) {
            DBG_REPORT(kDWarn, "KQRefFinishNativeCall: bad kqRef");
            return kFailureErr;
        }
        releases = --record->callCount == 0 && record->kqroFlags & kKqroMarked;
        held = ContextInUse(*record);
    }
    if (held)
        held->ReleaseRefLater();
    if (releases && Component<IJQMain>::Get().PostUserEvent(kDestroyKQRefEvent, {ref}, false))
        return KQRefDestroyMessage(ref);  // better here than never
    return kNoErr;
}
