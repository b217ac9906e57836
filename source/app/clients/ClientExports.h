// What hosts and built libraries call by name beside the clients themselves.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"

// Objects of user-defined classes as clients of other environments hold them: there are none on this target. Each reports that it
// was called, and answers kNotSupportedErr. X(name)
#define CLASS_INSTANCE_COOKIE_CALLS(X) \
    X(CommonCreateCookieForJQClassInstance) X(CommonReplaceCookieWithJQClassInstance) X(CommonReleaseCookies) X(CommonValidateJQClassInstance) \
    X(AddJQClassInstanceByPathstr) X(AddJQClassInstanceByPath) X(AddJQClassInstanceByOMUDClass) X(AddJQClassInstanceByValue) \
    X(GetJQClassInstanceRefByCookie) X(ReleaseJQClassCookie) X(GetClientCookieJar)

extern "C" {

#define CLASS_INSTANCE_COOKIE_CALL(name) MgErr name(...);
CLASS_INSTANCE_COOKIE_CALLS(CLASS_INSTANCE_COOKIE_CALL)
#undef CLASS_INSTANCE_COOKIE_CALL

// 1: releases of the same major and minor version. *engineVersion, which may be null, is 0 before the engine has started.
OUTSIDE_API int32_t _CompatibleWithQuormexVersion(uint32_t version, OrNull<uint32_t*> engineVersion);
OUTSIDE_API int32_t InitUIThreadClient();
OUTSIDE_API MgErr GetClientJQContext(...);
OUTSIDE_API int32_t JustInTimeAdvice(uint32_t unused, uint32_t unused2, uint32_t unused3);

}
