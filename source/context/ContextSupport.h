// Contexts that clients and settings ask for, and what a connection holds of one. Main thread.
#pragma once
#include "context/JQContext.h"
#include "platform/OutsideApi.h"
#include <map>

// A private context beside the base, with settings of its own. Without a name it takes that of the setting "url", else
// an untitled one. Null: *err (which may be null) is kContextNameTakenErr, kArgErr without a base, or why it failed. The
// context belongs to the engine, which closes it in the end; who closes it earlier holds it by a ContextRefHolder.
JQContext* CreateNewJQContext(JQContext* base, OrNull<LStrHandle> name, ConstPath settings, JQContextFlags flags, JQContextState state,
                              int32_t execSelector, OrNull<MgErr*> err);  // settings: the absolute path of their file
void CloseCreatedJQContexts();
OUTSIDE_API bool IsLocalHostContext(OrNull<const JQContext*> context);

// Remembers the units that nobody calls as those of the built application.
void CollectTopLevelKQsInDark(JQContext* context);

// The context that a connection works in, and the references that it got there.
class ContextRefHolder {
public:
    ContextRefHolder() = default;
    ~ContextRefHolder();
    ContextRefHolder(const ContextRefHolder&) = delete;
    ContextRefHolder& operator=(const ContextRefHolder&) = delete;

    void Attach(OrNull<JQContext*> context);  // once; null: none
    JQContext* Context() const { return m_context; }
    // Gives the references back and lets the units go that only they kept. keepLinks: libraries and classes stay.
    // kNotSupportedErr: there is no server.
    MgErr ReleaseAll(bool keepLinks);

private:
    JQContext* m_context = nullptr;
    std::map<uint32_t, uint32_t> m_appRefs;
};
