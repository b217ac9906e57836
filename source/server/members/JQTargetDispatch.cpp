// Properties and methods of targets, through a reference.
#include "context/ContextConfig.h"
#include "context/JQContext.h"
#include "context/JQTarget.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "server/CallFrame.h"
#include "server/JQTargetRef.h"
#include "server/members/PropertyPath.h"
#include "server/members/PropertyVector.h"
#include "server/methods/JQTargetMethods.h"
#include "server/properties/JQTargetProperties.h"
#include "server/ThisApp.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"

// A caller that may use the application's properties may also use its target's.
static bool MayAsk(const Caller& caller, const JQContext& there)
{
    const bool may = caller.May(&ContextConfig::appPropertiesEnabled, there);
    if (!may)
        DBG_REPORT(kDPrintf, "A remote app tried to ask a target (which is forbidden)!!");
    return may;
}

// Resolves the reference anew for each entry and reads from the target found then, so an entry
// doesn't rely on what held for the one before it.
static MgErr DoProperty(const JQTargetRef* ref, const Caller& caller, const JQObjParamRec& entry)
{
    JQTargetRef* found = nullptr;
    if (const MgErr err = ResolveJQTargetRef(ref->SelfRef(), &found, true))
        return err;
    const bool reads = entry.flags & kParamIsRead;
    const JQTargetProperty property = FindJQTargetProperty(NumberOf(entry));
    // Each write ends here, even if the property can be read. A read whose reason is kIgnored
    // returns kNoErr and leaves entry.data as it was.
    if (!reads || !property.read) {
        const char* const what = reads && property.notRead == kNoService ? "Deprecated" : "Unhandled";
        DBG_REPORT(kDWarn, "DoJQTargetProperty : " << what << " property " << DbgFmtHex(property.number));
        return reads ? property.notRead : property.notWritten;
    }
    // The type function is called without a test, so a row that has a read function must have a
    // type as well.
    if (BringsOtherType(caller, entry, property.type()))
        return kFailureErr;
    return CodeOf([&] { property.read(*found->GetJQTarget(), ValueCell(entry.data)); });
}

MgErr ThisApp::JQTargetAttrVector(JQTargetRef* ref, int32_t, const PropertyCall& call, VectorOutcome* outcome)
{
    if (!MayAsk(call.caller, *GetContext()))
        return kForbiddenErr;
    // Keeps the error of the latest entry that failed; a success doesn't clear it. Results of
    // error A, success, error B leave B, and error A followed by successes leaves A.
    MgErr last = kNoErr;
    // DoProperty gets only entries that AlongPaths passes on to it; the error seen below is that
    // of the whole step, path included.
    const auto follow = AlongPaths(*GetContext(), kClassTarget, call.caller, [&](const JQObjParamRec& entry, PStr) { return DoProperty(ref, call.caller, entry); });
    WorkOffVector(call, outcome, [&](JQObjParamRec& entry, PStr text) {
        const MgErr err = follow(entry, text);
        last = err ? err : last;
        return err;
    });
    return call.options.Has(PropMethOptions::kGoOnAfterErrors) ? kNoErr : last;  // the outcome has the index and the error
}

static MgErr CallMethod(const JQTargetRef* ref, const JQMethCallRec& call, MethodOutcome* outcome)
{
    JQTargetRef* found = nullptr;
    // The reference must resolve before the method is looked up, so a bad reference is reported
    // ahead of an unknown method.
    if (const MgErr err = ResolveJQTargetRef(ref->SelfRef(), &found, true))
        return err;
    const JQTargetMethod method = FindJQTargetMethod(uint32_t(call.method));
    // The row's reason becomes the result, and only a number that no system knows is logged.
    if (!method.call) {
        if (method.notCalled == kNoMethod)
            DBG_REPORT(kDWarn, "JQTargetRefDoMethodSub : Unknown JQTarget method");
        return method.notCalled;
    }
    if (BringsOtherTypes(method, call))
        return kFailureErr;
    // The method may throw; CodeOf makes the exception an error code, so it doesn't leave the
    // dispatcher.
    return CodeOf([&] { return method.call(JQTargetMethodCall(*found->GetJQTarget(), call, outcome)); });
}

MgErr ThisApp::JQTargetDoMethod(JQTargetRef* ref, int32_t, const JQMethCallRec& call, MethodOutcome* outcome)
{
    // MayAsk comes first, so a refused caller doesn't get the reference resolved. The refusal
    // passes through DefaultsAfterError just like an error of the method.
    return DefaultsAfterError(MayAsk(call.caller, *GetContext()) ? CallMethod(ref, call, outcome) : kForbiddenErr, call);
}
