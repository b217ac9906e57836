// Functions that host programs and built libraries call by name, apart from those of the clients themselves.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"

// Functions for objects of user-defined classes that clients in other environments hold. This target has no
// such clients. Each function reports the call and returns kNotSupportedErr. X(name)
#define CLASS_INSTANCE_COOKIE_CALLS(X) \
    X(CommonCreateCookieForJQClassInstance) X(CommonReplaceCookieWithJQClassInstance) X(CommonReleaseCookies) X(CommonValidateJQClassInstance) \
    X(AddJQClassInstanceByPathstr) X(AddJQClassInstanceByPath) X(AddJQClassInstanceByOMUDClass) X(AddJQClassInstanceByValue) \
    X(GetJQClassInstanceRefByCookie) X(ReleaseJQClassCookie) X(GetClientCookieJar)

extern "C" {

#define CLASS_INSTANCE_COOKIE_CALL(name) MgErr name(...);
CLASS_INSTANCE_COOKIE_CALLS(CLASS_INSTANCE_COOKIE_CALL)
#undef CLASS_INSTANCE_COOKIE_CALL

// Returns 1 if version has the same major and minor number as the engine. engineVersion may be null;
// *engineVersion is 0 until the engine has started.
OUTSIDE_API int32_t _CompatibleWithQuormexVersion(uint32_t version, OrNull<uint32_t*> engineVersion);
OUTSIDE_API int32_t InitUIThreadClient();
OUTSIDE_API MgErr GetClientJQContext(...);
OUTSIDE_API int32_t JustInTimeAdvice(uint32_t unused, uint32_t unused2, uint32_t unused3);

}
