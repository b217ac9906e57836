// A class has an API for each entry point of its own members and of those that it inherits.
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

    // They enter and leave the set themselves.
    std::set<UDClassAPILinkObj*>& All() { return m_apis; }
    // Null: it isn't in memory. The error may be null.
    UDClassAPILinkObj* FindClassAPI(InvokeUsage usage, const std::string& fileNameOrNone, OrNull<MgErr*> err) const;
    LinkIdentity MakeClassAPIIdentity(InvokeUsage usage, const std::string& fileNameOrNone) const;  // throws

    // Makes what is missing, and removes what another implementation has taken the place of; children follow.
    MgErr RefreshClassAPIs(OrNull<LoadState*> load);
    MgErr CheckBadAPIParents();
    // Those of one member go, also where children inherit it. A mark tells the units that use them.
    MgErr RemoveMemberAPIs(UDClassLibToKQLinkRef* member, bool mark);
    void RemoveAll();

private:
    MgErr RefreshOwnAPIs(OrNull<LoadState*> load);
    bool KeepsAPI(UDClassAPILinkObj* api, OrNull<const UDClassLibrary*> parent) const;
    MgErr CreateAPIsForMembers(UDClassLibrary* target, OrNull<LoadState*> load);

    UDClassLibrary* const m_library;
    std::set<UDClassAPILinkObj*> m_apis;
};
