// The APIs of a class: one for each entry point of its own members and of the members that it inherits.
#pragma once
#include "linker/graph/LinkIdentity.h"
#include <set>
#include <string>

class LoadState;
class UDClassAPILinkObj;
class UDClassLibrary;
class UDClassLibToKQLinkRef;
enum InvokeUsage : int32_t;

class ClassAPIs {
public:
    explicit ClassAPIs(UDClassLibrary* library) : m_library(library) {}
    ClassAPIs(const ClassAPIs&) = delete;
    ClassAPIs& operator=(const ClassAPIs&) = delete;

    // APIs add and remove themselves.
    std::set<UDClassAPILinkObj*>& All() { return m_apis; }
    // Returns null if the API isn't in memory.
    UDClassAPILinkObj* FindClassAPI(InvokeUsage usage, const std::string& fileNameOrNone, OrNull<MgErr*> err) const;
    LinkIdentity MakeClassAPIIdentity(InvokeUsage usage, const std::string& fileNameOrNone) const;  // throws JQExcept or std::bad_alloc

    // Makes missing APIs, and removes those whose implementation has been replaced. Then refreshes the child classes.
    MgErr RefreshClassAPIs(OrNull<LoadState*> load);
    MgErr CheckBadAPIParents();
    // Removes the APIs of one member, also from the child classes that inherit it. With `mark`, the units that use the
    // APIs are marked first.
    MgErr RemoveMemberAPIs(UDClassLibToKQLinkRef* member, bool mark);
    void RemoveAll();

private:
    MgErr RefreshOwnAPIs(OrNull<LoadState*> load);
    bool KeepsAPI(UDClassAPILinkObj* api, OrNull<const UDClassLibrary*> parent) const;
    MgErr CreateAPIsForMembers(UDClassLibrary* target, OrNull<LoadState*> load);

    UDClassLibrary* const m_library;
    std::set<UDClassAPILinkObj*> m_apis;
};
