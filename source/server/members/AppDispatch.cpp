// Properties and methods of the application: who may use them. What they do: AppProperties.h, AppMethods.h.
#include "context/ContextConfig.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "server/members/MemberInfo.h"
#include "server/members/PropertyVector.h"
#include "server/properties/AppProperties.h"
#include "server/serialized/SerializedCalls.h"
#include "server/ThisApp.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"

MgErr ThisApp::AppAttrVector(uint32_t, JQContext*, uint32_t count, JQObjParamRec* vector, const PropMethOptions& options, int32_t* error,
                             uint32_t* failingIndex, PStr errorText, PropAsyncRefBase** async)
{
    const bool beginsWithRead = count && (vector[0].flags & (kParamIsRead | kParamHasPath)) == kParamIsRead;
    const SerializeKQServerCall guard(!beginsWithRead && AnyAttrFlag(kClassApplication, count, vector, kIsSerialized));
    if (!guard.ShouldSerialize())
        return AppAttrVectorInternal(count, vector, options, error, failingIndex, errorText, async);
    return SerializeVector(
        this, kClassApplication, count, vector,
        [=, this](int32_t* entryError, uint32_t* index, PStr text, PropAsyncRefBase** later) {
            return AppAttrVectorInternal(count, vector, options, entryError, index, text, later);
        },
        async);
}

MgErr ThisApp::AppAttrVectorInternal(uint32_t count, JQObjParamRec* vector, const PropMethOptions& options, int32_t* error, uint32_t* failingIndex,
                                     PStr errorText, PropAsyncRefBase** async)
{
    const bool isLocal = options.Has(PropMethOptions::kLocalCaller);
    if (!isLocal && !GetContext()->Config().appPropertiesEnabled) {
        DBG_REPORT(kDPrintf, "ThisApp::AppAttrVectorInternal : A remote app tried to get or set an app property (which is forbidden)!!");
        return kForbiddenErr;
    }
    WorkOffVector(count, vector, options, {error, failingIndex, errorText}, PendingEntry::kPasses, [&](JQObjParamRec& entry, PStr) -> MgErr {
        if (!isLocal && TestAttrFlag(kClassApplication, entry, kLocalOnly))
            return kForbiddenErr;
        if (!isLocal && BringsOtherType(entry, GetPropTD(kClassApplication, entry)))
            return kFailureErr;
        return entry.flags & kParamIsRead ? AppGetAttribute(*this, entry.id, entry.data) : AppSetAttribute(*this, entry.id, entry.data, &entry, async);
    });
    return kNoErr;
}

MgErr ThisApp::AppDoMethod(uint32_t, JQContext*, int32_t method, int32_t count, JQObjParamRec* parameters, const PropMethOptions& options,
                           PStr errorText, MethAsyncRef** async, const ConnInfo* connection)
{
    const SerializeKQServerCall guard(TestMethFlag(kClassApplication, uint32_t(method), kIsSerialized));
    if (!guard.ShouldSerialize())
        return AppDoMethodInternal(method, count, parameters, options, errorText, async, connection);
    return SerializeMethod(
        this, kClassApplication, method, count, parameters,
        [=, this](PStr text, MethAsyncRef** later) { return AppDoMethodInternal(method, count, parameters, options, text, later, connection); }, async);
}

MgErr ThisApp::AppDoMethodInternal(int32_t method, int32_t count, JQObjParamRec* parameters, const PropMethOptions& options, PStr errorText,
                                   MethAsyncRef** async, const ConnInfo* connection)
{
    const bool isLocal = options.Has(PropMethOptions::kLocalCaller);
    if (!isLocal &&
        (!GetContext()->Config().appPropertiesEnabled || TestMethFlag(kClassApplication, uint32_t(method), kLocalOnly))) {
        DBG_REPORT(kDPrintf, "ThisApp::AppDoMethodInternal : A remote app tried to do an app method (which is forbidden!!)");
        return kForbiddenErr;
    }
    if (!isLocal && BringsOtherTypes(kClassApplication, uint32_t(method), count, parameters))
        return kFailureErr;
    const MgErr err = CodeOf([&] { return AppDoMethodImplementation(method, count, parameters, options, errorText, async, connection); });
    return DefaultsAfterError(err, parameters, 0, uint32_t(count));
}
