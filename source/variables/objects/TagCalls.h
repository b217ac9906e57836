// Functions with which the object manager uses open variables: it reads and sets properties by
// number (PropertyTables.h), also several at once, asks for their class, and closes them. Refnums
// of engines are separate from those of other objects. A result of 1 means that the object isn't
// open, or has no such property.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"

class JqVariant;
struct JqVariantArray;

struct TagBatchRecord {
    int32_t operation;  // 0 to get, 1 to set
    int32_t tagId;  // number of the property
    uint32_t unused[2];
    void* value;
    int32_t code;  // result of the operation
};
static_assert(sizeof(TagBatchRecord) == 24);

extern "C" {

// Reads a property, 1 to 27. Its row in PropertyTables.cpp gives the type of value.
OUTSIDE_API MgErr fq_variable_dynamic_VariableObject_TagGet(uint32_t refnum, int32_t property, void* value);
// Always returns 1, because no property of an object can be set.
OUTSIDE_API MgErr fq_variable_dynamic_VariableObject_TagSet(uint32_t refnum, int32_t property, void* value);
// Reads a property, 1 to 27. Its row in PropertyTables.cpp gives the type of value.
OUTSIDE_API MgErr fq_variable_dynamic_VariableEngine_TagGet(uint32_t refnum, int32_t property, void* value);
// Sets a property, 18 to 20, which only I/O engines have.
OUTSIDE_API MgErr fq_variable_dynamic_VariableEngine_TagSet(uint32_t refnum, int32_t property, void* value);

// These free the refnum, even if they return an error. The object is closed when its last user has
// finished.
OUTSIDE_API MgErr fq_variable_dynamic_VariableObject_TagClose(uint32_t refnum);
OUTSIDE_API MgErr fq_variable_dynamic_VariableObject_TagCloseProxied(uint32_t refnum);
OUTSIDE_API MgErr fq_variable_dynamic_VariableEngine_TagClose(uint32_t refnum);
OUTSIDE_API MgErr fq_variable_dynamic_VariableEngine_TagCloseProxied(uint32_t refnum);

// These return the first error. If continueOnError is 0, the records after it aren't processed.
OUTSIDE_API MgErr fq_variable_dynamic_VariableObject_TagBatch(uint32_t refnum, uint32_t unused, Bool32 continueOnError, uint32_t unused2, int32_t count, TagBatchRecord* records);
OUTSIDE_API MgErr fq_variable_dynamic_VariableObject_TagBatchProxied(uint32_t refnum, uint32_t unused, Bool32 continueOnError, uint32_t unused2, int32_t count,
                                                                     TagBatchRecord* records);
OUTSIDE_API MgErr fq_variable_dynamic_VariableEngine_TagBatch(uint32_t refnum, uint32_t unused, Bool32 continueOnError, uint32_t unused2, int32_t count, TagBatchRecord* records);

// Returns 1 if the object has that class or one derived from it.
OUTSIDE_API int32_t fq_variable_dynamic_IsKindOf(uint32_t refnum, const LStrHandle* className);
OUTSIDE_API int32_t fq_variable_dynamic_VariableEngine_IsKindOf(uint32_t refnum, const LStrHandle* className);

// File variables have no properties on this target. Reading one always returns kNotSupportedErr.
OUTSIDE_API MgErr fq_variable_dynamic_FileVariable_TagGet(uint32_t refnum, int32_t property, void* value);
OUTSIDE_API MgErr fq_variable_dynamic_FileVariable_TagSet(uint32_t refnum, int32_t property, void* value);  // always returns kArgErr

// Called by the object manager as for any library for tags. kind 2 compares the user data of two
// types, the attributes "userData1" and "userData2" of `in`, and writes the attribute "result" of
// `out`. Returns kNotFoundErr for other kinds and after a failure, or kIOErr after an exception of
// the engine.
MgErr Variable_GetInfo(uint32_t appRefOrNone, uint32_t unused, OrNull<ConstPStr> tagClass, OrNull<const JqVariant*> tag, int32_t kind,
                       const JqVariant* in, JqVariant* out);
OUTSIDE_API MgErr DataExchange_GetInfo(uint32_t appRefOrNone, uint32_t unused, OrNull<ConstPStr> tagClass, OrNull<const JqVariant*> tag, int32_t kind,
                                       const JqVariant* in, JqVariant* out);
OUTSIDE_API MgErr Variable_GetIOControlNames(uint32_t appRef, ConstPStr tagClass, LStrArrayHandle* names, JqVariantArray*** details);
OUTSIDE_API MgErr DataExchange_GetIOControlNames(uint32_t appRef, ConstPStr tagClass, LStrArrayHandle* names, JqVariantArray*** details);

}  // extern "C"
