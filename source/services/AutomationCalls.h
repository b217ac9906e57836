// What programs call to reach automation objects and objects of managed code. There are none here: programs get an error, which
// they pass on like any other. Arguments beyond those named are never looked at.
#pragma once
#include "services/errors/ErrorClusters.h"
#include "types/core/DSTM.h"

extern "C" {

// Of the refnum type at that entry. kArgErr: it is no automation refnum. A refnum that names no interface has nothing to open.
MgErr AutoOpen(const DSTM* map, uint32_t autoRefTmi);
// Also of an array of one dimension, by the address of its handle: then the error is that of its elements, if it has any.
MgErr AutoClose(const DSTM* map, uint32_t tmi, const void* value);  // tmi: of an automation refnum, or of an array of them

MgErr SetOLEVariantErrorIOClust(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t unused, OrNull<DSHeader*> header, int32_t nodeOrNone);
// The source is what the cluster has already, or else the name of that node.
MgErr DotNetSetErrorIOClust(ErrorIOClust* cluster, Bool32 status, int32_t code, int32_t listId, OrNull<DSHeader*> header,
                            int32_t nodeOrNone);

}  // extern "C"

// Those whose whole work is to answer. X(name, answer)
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
