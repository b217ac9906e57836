// Properties and methods of the application: who may use them. What they do: AppProperties.h, AppMethods.h.
#include "context/ContextConfig.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "server/members/Members.h"
#include "server/members/PropertyVector.h"
#include "server/methods/AppMethodTable.h"
#include "server/properties/AppProperties.h"
#include "server/serialized/SerializedCalls.h"
#include "server/ThisApp.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"

MgErr ThisApp::AppAttrVector(uint32_t, PropertyVector vector, const PropMethOptions& options, VectorOutcome* outcome)
{
    const bool beginsWithRead = !vector.empty() && (vector[0].flags & (kParamIsRead | kParamHasPath)) == kParamIsRead;
    const SerializeKQServerCall guard(!beginsWithRead && AnyAttrFlag(kClassApplication, vector, kIsSerialized));
    if (!guard.ShouldSerialize())
        return AppAttrVectorInternal(vector, options, outcome);
    return SerializeVector(
        this, kClassApplication, vector, [=, this](VectorOutcome* later) { return AppAttrVectorInternal(vector, options, later); }, &outcome->async);
}

MgErr ThisApp::AppAttrVectorInternal(PropertyVector vector, const PropMethOptions& options, VectorOutcome* outcome)
{
    const bool isLocal = options.Has(PropMethOptions::kLocalCaller);
    if (!isLocal && !GetContext()->Config().appPropertiesEnabled) {
        DBG_REPORT(kDPrintf, "ThisApp::AppAttrVectorInternal : A remote app tried to get or set an app property (which is forbidden)!!");
        return kForbiddenErr;
    }
    // Only one of them can answer later.
    PropAsyncRefBase* pending = nullptr;
    WorkOffVector(vector, options, outcome, [&](JQObjParamRec& entry, PStr) -> MgErr {
        const bool reads = entry.flags & kParamIsRead;
        const auto property = FindAppProperty(NumberOf(entry));
        if (!isLocal && property.flags & kLocalOnly)
            return kForbiddenErr;
        if (!isLocal && BringsOtherType(entry, property.TypeFor(reads)))
            return kFailureErr;
        if (reads)
            return AppGetAttribute(*this, property, entry.data);
        const MgErr err = AppSetAttribute(*this, property, entry.data, &entry, outcome->mayWait && !pending ? &pending : nullptr);
        if (err == kInProgressErr)
            pending->erri = uint32_t(&entry - vector.data()) + 1;
        return err;
    });
    if (!pending)
        return kNoErr;
    if (outcome->error)
        pending->ierr = outcome->error, pending->erri = outcome->failingIndex;
    outcome->async = pending;
    return kInProgressErr;
}

MgErr ThisApp::AppDoMethod(uint32_t, JQContext*, int32_t method, int32_t count, JQObjParamRec* parameters, const PropMethOptions& options,
                           PStr errorText, MethAsyncRef** async, const ConnInfo* connection)
{
    const SerializeKQServerCall guard(FindAppMethod(uint32_t(method)).flags & kIsSerialized);
    if (!guard.ShouldSerialize())
        return AppDoMethodInternal(method, count, parameters, options, errorText, async, connection);
    return SerializeMethod(
        this, kClassApplication, method, count, parameters,
        [=, this](PStr text, MethAsyncRef** later) { return AppDoMethodInternal(method, count, parameters, options, text, later, connection); }, async);
}

MgErr ThisApp::AppDoMethodImplementation(const Method<AppMethodCall>& method, int32_t count, JQObjParamRec* parameters, const PropMethOptions& options,
                                         PStr errorText, MethAsyncRef** async, const ConnInfo* connection)
{
    const bool isLocal = options.Has(PropMethOptions::kLocalCaller);
    const CallFrame frame(errorText, async);
    if (!method.call) {
        if (method.notCalled == kNoMethod)
            DBG_REPORT(kDPrintf, "AppDoMethod: bad selector: " << method.number);
        return method.notCalled;
    }
    if (!isLocal && BringsOtherTypes(method, count, parameters))
        return kFailureErr;
    return CodeOf([&] { return method.call(AppMethodCall(*this, count, parameters, isLocal, connection, errorText, async)); });
}

MgErr ThisApp::AppDoMethodInternal(int32_t number, int32_t count, JQObjParamRec* parameters, const PropMethOptions& options, PStr errorText,
                                   MethAsyncRef** async, const ConnInfo* connection)
{
    const AppMethod method = FindAppMethod(uint32_t(number));
    if (!options.Has(PropMethOptions::kLocalCaller) && (!GetContext()->Config().appPropertiesEnabled || method.flags & kLocalOnly)) {
        DBG_REPORT(kDPrintf, "ThisApp::AppDoMethodInternal : A remote app tried to do an app method (which is forbidden!!)");
        return kForbiddenErr;
    }
    const MgErr err = AppDoMethodImplementation(method, count, parameters, options, errorText, async, connection);
    return DefaultsAfterError(err, parameters, 0, uint32_t(count));
}
