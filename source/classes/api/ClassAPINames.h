// A class's API is one entry point that children may override: a method, or the reading or writing of a property. It is
// named after its class, with one part more: what it is for, and the file name of the member that implements it.
#pragma once
#include "linker/graph/LinkIdentity.h"

enum InvokeUsage : int32_t {
    kAPIStaticMethod = 0,
    kAPIMethod = 1,         // dispatched, as are the two that say so
    kAPIStaticRead = 2,
    kAPIStaticWrite = 3,
    kAPIDispatchedRead = 4,
    kAPIDispatchedWrite = 5,
    kAPIClassData = 6,      // these two bear no member's name
    kAPIPrivateData = 7,
    kAPIOldProperty = 8,    // nobody makes these any more
    kAPI_LASTITEM = 9,
};
constexpr bool IsDispatchedUsage(InvokeUsage usage) { return usage == kAPIMethod || usage == kAPIDispatchedRead || usage == kAPIDispatchedWrite; }
constexpr bool IsDataUsage(InvokeUsage usage) { return usage == kAPIClassData || usage == kAPIPrivateData; }

std::string UseAndFNameToIdentName(InvokeUsage usage, const std::string& fileNameOrNone);  // the last part of its name
InvokeUsage UsageOfAPI(const LinkIdentity& api);                                   // kAPI_LASTITEM: it is none
std::string APIIdentToMemberName(const LinkIdentity& api);                         // empty: of the two without

// These throw JQExcept or std::bad_alloc.
LinkIdentity ClassAPIIdentity(const LinkIdentity& udClass, InvokeUsage usage, const std::string& fileNameOrNone);
LinkIdentity APIIdentToUDClassIdent(const LinkIdentity& api);
LinkIdentity APIIdentToKQIdent(const LinkIdentity& api);  // of the member, in the API's own class; without a path
bool APIIdentsHaveSameOwner(const LinkIdentity& a, const LinkIdentity& b);  // also of a unit and an API
