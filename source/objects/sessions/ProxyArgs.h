// Sessions of some types are opened and closed by a library on behalf of another one, for example on another machine. That
// one gets a description of the call which it makes.
#pragma once
#include "objects/sessions/GenClass.h"

// What the library gets; all texts are its own until the call returns.
struct CProxyArgs {
    const char* library;   // its path, in the form that all platforms share
    const char* function;
    int32_t callingConvention;
    const char* className;
    int32_t index;         // of the session
    int32_t lastIndex;
    int32_t takesContext;  // only when a session is opened: the function is of the kind that gets a context
};
static_assert(sizeof(CProxyArgs) == 28);

class ProxyArgs {
public:
    enum Purpose { kOpen, kClose };

    // Finds the library's procedure, from the class up along the first parents; the description is of the class itself.
    // kArgErr, reported: there is none, or nobody knows what it should call.
    [[nodiscard]] MgErr Find(Purpose purpose, OrNull<const OMClassMgr*> mgr, OrNull<const OMClass*> cls, int32_t index, int32_t lastIndex,
                             void** proc, const OMRCGenTypeProps** props);
    CProxyArgs ForCall() const;  // as long as this lives and stays where it is

private:
    MgErr Describe(Purpose purpose, const OMRCGenTypeProps& props, OrNull<const OMClass*> cls);

    std::string m_library, m_function, m_className;
    CProxyArgs m_args = {};
};
