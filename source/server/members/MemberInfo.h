// What is known of the properties and methods of the application's objects: who may use them, and their types. Constant.
#pragma once
#include "server/ServerCalls.h"

enum MemberFlags : uint64_t {
    kRunsWithoutReservation = 0x1,  // writing it, or calling it, doesn't reserve the unit
    kNotOnThisTarget = 0x2,
    kLocalOnly = 0x8,               // refused to clients elsewhere
    kNeedsRootLevel = 0x20,         // waits until the main loop is in no other one
    kForControlKQ = 0x40,           // these three: also of units of that kind
    kForGlobalKQ = 0x80,
    kHandsOutRefs = 0x400,
    kForPolyKQ = 0x1000,
    kRunsUnit = 0x400000,
    kIsSerialized = 0x20000000,     // waits while another one such runs
};

// A property is named by an entry's id, or by its path through other objects. False: also for what no such class has.
bool TestAttrFlag(int32_t classId, const JQObjParamRec& entry, uint64_t mask);
bool TestMethFlag(int32_t classId, uint32_t method, uint64_t mask);
uint64_t GetEntryPropFlags(int32_t classId, const JQObjParamRec& entry);  // the entry's own if it has them; all, without such a property

bool AnyAttrFlag(int32_t classId, uint32_t count, const JQObjParamRec* vector, uint64_t mask);

// The null type: it isn't known, or there is no such property, method or parameter.
const TDR& GetPropTD(int32_t classId, uint32_t property);
const TDR& GetPropTD(int32_t classId, const JQObjParamRec& entry);
const TDR& GetMethParamTD(int32_t classId, uint32_t method, int32_t parameter);  // 0: what it gives

// Clients elsewhere bring the types of objects from outside along. What the engine itself reads or writes is of the declared type,
// or it would run over the value.
bool BringsOtherType(const JQObjParamRec& entry, const TDR& declared);
bool BringsOtherTypes(int32_t classId, uint32_t method, int32_t count, const JQObjParamRec* parameters);

void InitObjParamRec(JQObjParamRec* entry, uint32_t property, void* data, bool reads, int32_t classId);
