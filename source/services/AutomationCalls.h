// The functions by which programs use automation objects and objects of managed code. This platform has neither, so programs
// get an error, which they handle like any other. Arguments without a name are never read.
#pragma once
#include "services/errors/ErrorClusters.h"
#include "types/core/DSTM.h"

extern "C" {

// The type-map entry is the type of the refnum. Returns kArgErr if that isn't an automation refnum. If the refnum names no
// interface, there is nothing to open.
MgErr AutoOpen(const DSTM* map, uint32_t autoRefTmi);
// Closes a refnum, or the elements of a one-dimensional array of refnums; `value` is then the address of the array's handle.
// For an array, returns the error of its elements, if it has any. `tmi` is the type of the refnum or array.
MgErr AutoClose(const DSTM* map, uint32_t tmi, const void* value);

MgErr SetOLEVariantErrorIOClust(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t unused, OrNull<DSHeader*> header, int32_t nodeOrNone);
// Uses the source text that the cluster already has, or else the name of the node.
MgErr DotNetSetErrorIOClust(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, OrNull<DSHeader*> header,
                            int32_t nodeOrNone);

}  // extern "C"

// Functions that do nothing but return an error: X(name, error)
#define AUTOMATION_CALLS(X) \
    X(AutoInvoke, kAutomationErr) X(AutoPropGet, kAutomationErr) X(AutoPropSet, kAutomationErr) \
    X(ConvertToOLEVariant, kArgErr) X(OleVariantCreateForAutoCall, kArgErr) \
    X(ConvertToJQData, kNotSupportedErr) X(ConvertToJQDataDSTM, kNotSupportedErr) X(DBConvertVarToData, kNotSupportedErr) \
    X(DotNetPropPushArgFunc, kNotSupportedErr) X(DotNetPropPopArgFunc, kNotSupportedErr) X(DotNetPropSetGet, kNotSupportedErr) \
    X(DotNetReleaseInstance, kNotSupportedErr) X(DotNetInvokePopArgFunc, kNotSupportedErr) \
    X(DotNetInvokePushArgFunc, kNotSupportedErr) X(DotNetInvokeMethod, kNotSupportedErr) \
    X(DotNetInvokeConstructor, kNotSupportedErr) X(DotNetDownCast, kNotSupportedErr) \
    X(DNReleaseCookie, kNotSupportedErr) X(InitJqVarToDNTypeAndGetContents, kNotSupportedErr) \
    X(DNGetClassInstanceFromCookie, kNotSupportedErr) X(EventCallbackKQCall, kNotSupportedErr) X(DNAllocCookieForObject, kNotSupportedErr)

#define AUTOMATION_CALL(name, answer) extern "C" MgErr name(...) noexcept;
AUTOMATION_CALLS(AUTOMATION_CALL)
#undef AUTOMATION_CALL
