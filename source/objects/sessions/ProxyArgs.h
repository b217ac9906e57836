// Arguments for a library that opens and closes sessions on behalf of another library, for example on another
// machine.
#pragma once
#include "objects/sessions/GenClass.h"

// Describes the call that the library must make. The texts are valid until its procedure returns.
struct CProxyArgs {
    const char* library;   // path, in the format shared by all platforms
    const char* function;
    int32_t callingConvention;
    const char* className;
    int32_t index;         // index of the session
    int32_t lastIndex;
    int32_t takesContext;  // only for opening: 1 if the function has a parameter for the context
};
static_assert(sizeof(CProxyArgs) == 28);

class ProxyArgs {
public:
    enum Purpose { kOpen, kClose };

    // Finds the library's procedure: in the class itself, or along its first parents. The description is always
    // that of the class itself. Returns kArgErr, and reports it, if there is no procedure, or the function to call
    // is unknown.
    [[nodiscard]] MgErr Find(Purpose purpose, OrNull<const OMClassMgr*> mgr, OrNull<const OMClass*> cls, int32_t index, int32_t lastIndex,
                             void** proc, const OMRCGenTypeProps** props);
    CProxyArgs ForCall() const;  // valid while this object exists and isn't moved

private:
    MgErr Describe(Purpose purpose, const OMRCGenTypeProps& props, OrNull<const OMClass*> cls);

    std::string m_library, m_function, m_className;
    CProxyArgs m_args = {};
};
