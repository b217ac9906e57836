// Properties and methods by class, for those who don't know whose they are. Constant, so anybody may ask at any time.
//
// Objects on panels have no rows: who shows the panel knows their members. Those have the usual flags, any type, and any number of
// parameters.
#pragma once
#include "server/members/Member.h"
#include "server/ServerCalls.h"

PropertyFacts FindProperty(int32_t classId, uint32_t property);
// The entry names one by its number, or by its path through other objects.
PropertyFacts FindProperty(int32_t classId, const JQObjParamRec& entry);
MethodFacts FindMethod(int32_t classId, uint32_t method);

// For those who get entries without a way through other objects: no class has the number of one that has it.
inline uint32_t NumberOf(const JQObjParamRec& entry)
{
    const bool isOne = !(entry.flags & kParamHasPath) || (entry.path && entry.path[0] == 1);
    return !isOne ? ~0u : entry.flags & kParamHasPath ? entry.path[1] : entry.id;
}

// The entry's own count only where there is no row. All flags: no such class has that property.
uint64_t FlagsOf(const PropertyFacts& property, const JQObjParamRec& entry);
uint64_t GetEntryPropFlags(int32_t classId, const JQObjParamRec& entry);

bool AnyAttrFlag(int32_t classId, PropertyVector vector, MemberFlags mask);

// Clients elsewhere bring the types of objects from outside along. What the engine itself reads or writes is of the declared type,
// or it would run over the value.
bool BringsOtherType(const JQObjParamRec& entry, const TDR& declaredOrNone);  // null: any
bool BringsOtherTypes(const MethodFacts& method, int32_t count, const JQObjParamRec* parameters);

// As the entry says, or else as the class declares it, for which compiled code has made room. Null: nobody knows.
const TDR& TypeOfProperty(int32_t classId, const JQObjParamRec& entry);
const TDR& TypeOfParameter(const MethodFacts& method, const JQObjParamRec& entry, int32_t parameter);

void InitObjParamRec(JQObjParamRec* entry, uint32_t property, void* data, bool reads, int32_t classId);
