// Finds properties and methods by class, for callers that don't know which table has them. The
// tables are constant, so any thread may ask at any time.
//
// Objects on panels have no rows in the tables, because the program that shows the panel knows
// their members. They count as having the usual flags, any type, and any number of parameters.
#pragma once
#include "server/members/Member.h"
#include "server/ServerCalls.h"

PropertyFacts FindProperty(int32_t classId, uint32_t property);
// The entry names the property by its number, or by a path through other objects.
PropertyFacts FindProperty(int32_t classId, const JQObjParamRec& entry);
MethodFacts FindMethod(int32_t classId, uint32_t method);

// Returns the number of the entry's property, or ~0 if it is reached through other objects; no
// property has that number.
inline uint32_t NumberOf(const JQObjParamRec& entry)
{
    const bool isOne = !(entry.flags & kParamHasPath) || (entry.path && entry.path[0] == 1);
    return !isOne ? ~0u : entry.flags & kParamHasPath ? entry.path[1] : entry.id;
}

// Returns the row's flags, or the entry's own if there is no row. If the class has no such
// property, all flags are set.
uint64_t FlagsOf(const PropertyFacts& property, const JQObjParamRec& entry);
uint64_t GetEntryPropFlags(int32_t classId, const JQObjParamRec& entry);

bool AnyAttrFlag(int32_t classId, PropertyVector vector, MemberFlags mask);

// Returns true if a value of one type can be read as the other: names, typedefs and the items of
// enums may differ, and an enum may stand for an integer or a Boolean of its size.
bool IsLaidOutAs(const TDR& type, const TDR& other);
// Clients on other machines send the types of values along. For properties and methods of the
// engine itself these must be laid out as the declared types; otherwise the engine would write past
// the value. These functions tell whether a client's type differs. Types of local callers are trusted.
bool BringsOtherType(const Caller& caller, const JQObjParamRec& entry, const TDR& declaredOrNone);  // declaredOrNone: null accepts any
bool BringsOtherTypes(const MethodFacts& method, const JQMethCallRec& call);

// These return the type that the entry gives, or else the declared type, for which compiled code
// has made room. Null if neither is known.
const TDR& TypeOfProperty(int32_t classId, const JQObjParamRec& entry);
const TDR& TypeOfParameter(const MethodFacts& method, const JQObjParamRec& entry, int32_t parameter);

void InitObjParamRec(JQObjParamRec* entry, uint32_t property, void* data, bool reads, int32_t classId);
