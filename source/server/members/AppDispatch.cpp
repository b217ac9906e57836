// Checks who may use the application's properties and methods. AppProperties.h and AppMethodTable.h have what they do.
#include "context/ContextConfig.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "server/members/PropertyPath.h"
#include "server/members/PropertyVector.h"
#include "server/methods/AppMethodTable.h"
#include "server/properties/AppProperties.h"
#include "server/serialized/SerializedCalls.h"
#include "server/ThisApp.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"

MgErr ThisApp::AppAttrVector(uint32_t, const PropertyCall& call, VectorOutcome* outcome)
{
    const PropertyVector vector = call.entries;
    // True if the first entry is a read without a path. Such a request isn't serialized, even if a
    // later entry has kIsSerialized.
    const bool beginsWithRead = !vector.empty() && (vector[0].flags & (kParamIsRead | kParamHasPath)) == kParamIsRead;
    const SerializeKQServerCall guard(!beginsWithRead && AnyAttrFlag(kClassApplication, vector, kIsSerialized));
    if (!guard.ShouldSerialize())
        return AppAttrVectorInternal(call, outcome);
    // The work may run after this function has returned, so the lambda holds its own copy of call
    // and writes to the outcome it is given then, not to this one.
    return SerializeVector(
        this, kClassApplication, vector, [=, this](VectorOutcome* later) { return AppAttrVectorInternal(call, later); }, &outcome->async);
}

MgErr ThisApp::AppAttrVectorInternal(const PropertyCall& call, VectorOutcome* outcome)
{
    // Tested once for the whole request, so a refused caller gets no entry carried out.
    if (!call.caller.May(&ContextConfig::appPropertiesEnabled, *GetContext())) {
        DBG_REPORT(kDPrintf, "ThisApp::AppAttrVectorInternal : A remote app tried to get or set an app property (which is forbidden)!!");
        return kForbiddenErr;
    }
    // Only one property of a request can be answered later.
    PropAsyncRefBase* pending = nullptr;
    const auto doProperty = [&](JQObjParamRec& entry, PStr) -> MgErr {
        const bool reads = entry.flags & kParamIsRead;
        const auto property = FindAppProperty(NumberOf(entry));
        // The second argument says whether the entry writes; flags such as kOnlyFromHosts restrict
        // only writing and calling.
        if (!call.caller.MayUse(property.flags, !reads))
            return kForbiddenErr;
        // TypeFor gives GNullTD if the property has no function for this direction, so that case
        // isn't taken for a wrong type.
        if (BringsOtherType(call.caller, entry, property.TypeFor(reads)))
            return kFailureErr;
        if (reads)
            return AppGetAttribute(*this, property, entry.data, call.caller);
        // The address of pending is passed only while the caller can wait and no other property
        // has taken it; otherwise the setter gets null.
        const MgErr err = AppSetAttribute(*this, property, entry.data, &entry, outcome->mayWait && !pending ? &pending : nullptr);
        // The index counts from 1: the third entry has offset 2 and gets 3. This needs entry to be
        // an element of call.entries itself, not a copy, and pending to be set before
        // kInProgressErr is returned.
        if (err == kInProgressErr)
            pending->erri = uint32_t(&entry - call.entries.data()) + 1;
        return err;
    };
    WorkOffVector(call, outcome, AlongPaths(*GetContext(), kClassApplication, call.caller, doProperty));
    // Errors of single entries are in outcome, so kNoErr here doesn't mean that each entry
    // succeeded.
    if (!pending)
        return kNoErr;
    // An error of another entry goes into the later answer too, and its index replaces the one set
    // in doProperty.
    if (outcome->error)
        pending->ierr = outcome->error, pending->erri = outcome->failingIndex;
    outcome->async = pending;
    return kInProgressErr;
}

MgErr ThisApp::AppDoMethod(uint32_t, const JQMethCallRec& call, MethodOutcome* outcome)
{
    const SerializeKQServerCall guard(FindAppMethod(uint32_t(call.method)).flags & kIsSerialized);
    if (!guard.ShouldSerialize())
        return AppDoMethodInternal(call, outcome);
    return SerializeMethod(this, kClassApplication, call, [=, this](MethodOutcome* later) { return AppDoMethodInternal(call, later); }, &outcome->async);
}

static MgErr CallMethod(ThisApp& app, const AppMethod& method, const JQMethCallRec& call, MethodOutcome* outcome)
{
    // Without a function the row's reason is the result. With kIgnored that is kNoErr, so the
    // caller sees success though nothing ran.
    if (!method.call) {
        if (method.notCalled == kNoMethod)
            DBG_REPORT(kDPrintf, "AppDoMethod: bad selector: " << method.number);
        return method.notCalled;
    }
    if (BringsOtherTypes(method, call))
        return kFailureErr;
    return CodeOf([&] { return method.call(AppMethodCall(app, call, outcome)); });
}

MgErr ThisApp::AppDoMethodInternal(const JQMethCallRec& call, MethodOutcome* outcome)
{
    // Looked up before the rights are tested, because MayUse needs the row's flags. Calling a
    // method counts as writing.
    const AppMethod method = FindAppMethod(uint32_t(call.method));
    if (!call.caller.May(&ContextConfig::appPropertiesEnabled, *GetContext()) || !call.caller.MayUse(method.flags, true)) {
        DBG_REPORT(kDPrintf, "ThisApp::AppDoMethodInternal : A remote app tried to do an app method (which is forbidden!!)");
        return kForbiddenErr;
    }
    return DefaultsAfterError(CallMethod(*this, method, call, outcome), call);
}
