// An API of a class is an entry point that child classes may override: a method, or reading or writing a property. Its
// name is the class's name with one more part, which combines the API's usage and the file name of the member that
// implements it.
#pragma once
#include "linker/graph/LinkIdentity.h"

enum InvokeUsage : int32_t {
    kAPIStaticMethod = 0,
    kAPIMethod = 1,         // dispatched, like the two accessors that say so
    kAPIStaticRead = 2,
    kAPIStaticWrite = 3,
    kAPIDispatchedRead = 4,
    kAPIDispatchedWrite = 5,
    kAPIClassData = 6,      // the two data APIs have no member name
    kAPIPrivateData = 7,
    kAPIOldProperty = 8,    // only in old files
    kAPI_LASTITEM = 9,
};
constexpr bool IsDispatchedUsage(InvokeUsage usage) { return usage == kAPIMethod || usage == kAPIDispatchedRead || usage == kAPIDispatchedWrite; }
constexpr bool IsDataUsage(InvokeUsage usage) { return usage == kAPIClassData || usage == kAPIPrivateData; }

std::string UseAndFNameToIdentName(InvokeUsage usage, const std::string& fileNameOrNone);  // the last part of an API's name
InvokeUsage UsageOfAPI(const LinkIdentity& api);                                   // kAPI_LASTITEM if the identity isn't an API's
std::string APIIdentToMemberName(const LinkIdentity& api);                         // empty for the two data APIs

// These throw JQExcept or std::bad_alloc.
LinkIdentity ClassAPIIdentity(const LinkIdentity& udClass, InvokeUsage usage, const std::string& fileNameOrNone);
LinkIdentity APIIdentToUDClassIdent(const LinkIdentity& api);
LinkIdentity APIIdentToKQIdent(const LinkIdentity& api);  // identity of the member in the API's own class, without a path
bool APIIdentsHaveSameOwner(const LinkIdentity& a, const LinkIdentity& b);  // whether both belong to the same class; one may be a unit
