// What outside code does with open I/O variables and engines, beside reading and writing them: forcing, faults and scans. The
// answer is a code, also a warning's; kBadObjRefErr: the refnum isn't open, or names nothing of the I/O scan.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include "variables/objects/IObject.h"

class JqVariant;

extern "C" {

OUTSIDE_API MgErr fq_variable_dynamic_IOVariable_Force(uint32_t refnum, JqVariant** value);  // value: is read; null: kArgErr
OUTSIDE_API MgErr fq_variable_dynamic_IOVariable_Unforce(uint32_t refnum);

// Fills what the caller's array has room for, and allocates nothing.
OUTSIDE_API MgErr fq_variable_dynamic_IOEngine_GetFaultListTimeCritical(uint32_t refnum, OrNull<uint8_t**> list, OrNull<uint32_t*> count);
OUTSIDE_API MgErr fq_variable_dynamic_IOEngine_SyncToIOScan(uint32_t refnum, uint64_t* value);  // waits for the end of a scan
OUTSIDE_API MgErr fq_variable_dynamic_IOEngine_ClearFaultConfig(uint32_t refnum, int32_t code);
OUTSIDE_API MgErr fq_variable_dynamic_IOEngine_AddFaultConfig(uint32_t refnum, void* config);
OUTSIDE_API MgErr fq_variable_dynamic_IOEngine_ClearAllFaults(uint32_t refnum);
OUTSIDE_API MgErr fq_variable_dynamic_IOEngine_ClearFault(uint32_t refnum, int32_t code);
OUTSIDE_API MgErr fq_variable_dynamic_IOEngine_SetFault(uint32_t refnum, int32_t code, OrNull<const uint8_t*> flag);  // null: 0
OUTSIDE_API MgErr fq_variable_dynamic_IOEngine_ClearForcing(uint32_t refnum);
OUTSIDE_API MgErr fq_variable_dynamic_IOEngine_RefreshAutoPublished(uint32_t refnum);

}  // extern "C"
