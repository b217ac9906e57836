// What the object manager does with open variables: their properties, by number (PropertyTables.h), several at once, their class
// and their end. Objects and engines have refnums of their own. 1: not open, or no such property.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"

class JqVariant;
struct JqVariantArray;

struct TagBatchRecord {
    int32_t operation;  // 0: get, 1: set
    int32_t tagId;  // which property
    uint32_t unused[2];
    void* value;
    int32_t code;  // how it ended
};
static_assert(sizeof(TagBatchRecord) == 24);

extern "C" {

OUTSIDE_API MgErr fq_variable_dynamic_VariableObject_TagGet(uint32_t refnum, int32_t property, void* value);  // property: 1 to 27, a row of PropertyTables.cpp, which says what value is
OUTSIDE_API MgErr fq_variable_dynamic_VariableObject_TagSet(uint32_t refnum, int32_t property, void* value);  // always 1: no property can be set
OUTSIDE_API MgErr fq_variable_dynamic_VariableEngine_TagGet(uint32_t refnum, int32_t property, void* value);  // property: 1 to 27, a row of PropertyTables.cpp, which says what value is
OUTSIDE_API MgErr fq_variable_dynamic_VariableEngine_TagSet(uint32_t refnum, int32_t property, void* value);  // property: 18 to 20, of I/O engines

// Whatever it answers, the refnum is free then. Who uses the object just now goes on, and the last one closes it.
OUTSIDE_API MgErr fq_variable_dynamic_VariableObject_TagClose(uint32_t refnum);
OUTSIDE_API MgErr fq_variable_dynamic_VariableObject_TagCloseProxied(uint32_t refnum);
OUTSIDE_API MgErr fq_variable_dynamic_VariableEngine_TagClose(uint32_t refnum);
OUTSIDE_API MgErr fq_variable_dynamic_VariableEngine_TagCloseProxied(uint32_t refnum);

// The first error. With continueOnError 0 the records behind it are left alone.
OUTSIDE_API MgErr fq_variable_dynamic_VariableObject_TagBatch(uint32_t refnum, uint32_t unused, Bool32 continueOnError, uint32_t unused2, int32_t count, TagBatchRecord* records);
OUTSIDE_API MgErr fq_variable_dynamic_VariableObject_TagBatchProxied(uint32_t refnum, uint32_t unused, Bool32 continueOnError, uint32_t unused2, int32_t count,
                                                                     TagBatchRecord* records);
OUTSIDE_API MgErr fq_variable_dynamic_VariableEngine_TagBatch(uint32_t refnum, uint32_t unused, Bool32 continueOnError, uint32_t unused2, int32_t count, TagBatchRecord* records);

OUTSIDE_API int32_t fq_variable_dynamic_IsKindOf(uint32_t refnum, const LStrHandle* className);  // 1: of that class, or one below it
OUTSIDE_API int32_t fq_variable_dynamic_VariableEngine_IsKindOf(uint32_t refnum, const LStrHandle* className);

// Files have no properties on this target.
OUTSIDE_API MgErr fq_variable_dynamic_FileVariable_TagGet(uint32_t refnum, int32_t property, void* value);  // always kNotSupportedErr
OUTSIDE_API MgErr fq_variable_dynamic_FileVariable_TagSet(uint32_t refnum, int32_t property, void* value);  // always kArgErr

// As a library for tags: information 2 compares the user data of two types, "userData1" and "userData2" of in, and gives
// "result" to out. kNotFoundErr: any other information, or a failure; kIOErr: an exception of the engine's.
// kind: 2: compares user data; others are refused.
MgErr Variable_GetInfo(uint32_t appRefOrNone, uint32_t unused, OrNull<ConstPStr> tagClass, OrNull<const JqVariant*> tag, int32_t kind,
                       const JqVariant* in, JqVariant* out);  // in: has "userData1" and "userData2"
OUTSIDE_API MgErr DataExchange_GetInfo(uint32_t appRefOrNone, uint32_t unused, OrNull<ConstPStr> tagClass, OrNull<const JqVariant*> tag, int32_t kind,
                                       const JqVariant* in, JqVariant* out);  // in: has "userData1" and "userData2"
OUTSIDE_API MgErr Variable_GetIOControlNames(uint32_t appRef, ConstPStr tagClass, LStrArrayHandle* names, JqVariantArray*** details);
OUTSIDE_API MgErr DataExchange_GetIOControlNames(uint32_t appRef, ConstPStr tagClass, LStrArrayHandle* names, JqVariantArray*** details);

}  // extern "C"
