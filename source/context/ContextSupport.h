// Contexts made for clients and settings, and what a connection keeps of a context. Main thread only.
#pragma once
#include "context/JQContext.h"
#include "platform/OutsideApi.h"
#include <map>

// Makes a private context beside the base, with settings of its own. Without `name`, the setting "url" names it or,
// if that is missing, it is untitled. `settings` is the absolute path of the settings file.
//
// Returns null on failure. *err, which may be null, is then kContextNameTakenErr, kArgErr without a base, or
// another reason. The context belongs to the engine, which closes it at the end.
JQContext* CreateNewJQContext(JQContext* base, OrNull<LStrHandle> name, ConstPath settings, JQContextFlags flags, JQContextState state,
                              int32_t execSelector, OrNull<MgErr*> err);
void CloseCreatedJQContexts();
CPP_API bool IsLocalHostContext(OrNull<const JQContext*> context);

// Finds the units that no other unit calls, and records them as the built application's units.
void CollectTopLevelKQsInDark(JQContext* context);

// The context that a connection uses, and the references that it has received there.
class ContextRefHolder {
public:
    ContextRefHolder() = default;
    ~ContextRefHolder();
    ContextRefHolder(const ContextRefHolder&) = delete;
    ContextRefHolder& operator=(const ContextRefHolder&) = delete;

    void Attach(OrNull<JQContext*> context);  // call once; null means no context
    JQContext* Context() const { return m_context; }
    // Releases the references, and unloads units that nothing else uses. With keepLinks, libraries and classes
    // remain loaded. Returns kNotSupportedErr without a server.
    MgErr ReleaseAll(bool keepLinks);

private:
    JQContext* m_context = nullptr;
    std::map<uint32_t, uint32_t> m_appRefs;
};
