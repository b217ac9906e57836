// Functions with which outside code controls open I/O variables and engines: forcing, faults and
// scans. They return the code of the error or warning. kBadObjRefErr means that the refnum isn't
// open, or isn't an object of the I/O scan.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include "variables/objects/IObject.h"

class JqVariant;

extern "C" {

// Forces the variable to the value, which is only read. Returns kArgErr if value is null.
OUTSIDE_API MgErr fq_variable_dynamic_IOVariable_Force(uint32_t refnum, JqVariant** value);
OUTSIDE_API MgErr fq_variable_dynamic_IOVariable_Unforce(uint32_t refnum);

// Fills as many elements as the caller's array has room for, and allocates nothing.
OUTSIDE_API MgErr fq_variable_dynamic_IOEngine_GetFaultListTimeCritical(uint32_t refnum, OrNull<uint8_t**> list, OrNull<uint32_t*> count);
OUTSIDE_API MgErr fq_variable_dynamic_IOEngine_SyncToIOScan(uint32_t refnum, uint64_t* value);  // waits for the end of a scan
OUTSIDE_API MgErr fq_variable_dynamic_IOEngine_ClearFaultConfig(uint32_t refnum, int32_t code);
OUTSIDE_API MgErr fq_variable_dynamic_IOEngine_AddFaultConfig(uint32_t refnum, void* config);
OUTSIDE_API MgErr fq_variable_dynamic_IOEngine_ClearAllFaults(uint32_t refnum);
OUTSIDE_API MgErr fq_variable_dynamic_IOEngine_ClearFault(uint32_t refnum, int32_t code);
OUTSIDE_API MgErr fq_variable_dynamic_IOEngine_SetFault(uint32_t refnum, int32_t code, OrNull<const uint8_t*> flag);  // a null flag means 0
OUTSIDE_API MgErr fq_variable_dynamic_IOEngine_ClearForcing(uint32_t refnum);
OUTSIDE_API MgErr fq_variable_dynamic_IOEngine_RefreshAutoPublished(uint32_t refnum);

}  // extern "C"
