// Functions for values of user-defined classes, for compiled code. External code calls the extern "C" functions by
// name. Data parameters are addresses of class values. A type is an entry in a data space's type map.
#pragma once
#include "classes/dispatch/DispatchTables.h"
#include "classes/objects/UDClassInst.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"

class DSTM;
struct DSHeader;

MgErr UDClassInstCopy(const UDClassInstPtr* from, UDClassInstPtr* to);
MgErr UDClassInstSeparateFromDefaultDefault(UDClassInstPtr* value);
// Separates all class values inside the data.
MgErr DataContainingUDClassInstSeparateFromDefaultDefault(const DSTM* typeMap, int32_t tmi, void* data);
MgErr UDClassInstCompareDowncast(const UDClassInstPtr* value, const UDClassInstPtr* target);  // returns 0 or kNotOfTargetClassErr
MgErr UDClassInstDeflate(const DSTM* typeMap, int32_t tmi, UDClassInstPtr* value);  // makes the value a copy of its type's default
MgErr UDClassInstResetForZeroIteration(const UDClassInstPtr* pattern, UDClassInstPtr* value);
bool UDClassInstNotEqualTest(const UDClassInstPtr* a, const UDClassInstPtr* b);
int32_t UDClassInstCompare(const UDClassInstPtr* a, const UDClassInstPtr* b);
void GetOfstOfOneLvlDataOfstForOMUDClass(OrNull<int32_t*> offset);

// For a dispatched call, compiled code gets the index of the method once, and the implementation for every call.
int32_t UDClassInstGetDispatchIndex(const UDClassInstPtr* value, ConstPStr fileName, int32_t* index);
// Returns kClassNotInMemoryErr if the unit that started the caller's run has been told to stop.
MgErr UDClassInstGetDispatchReservedDSH(const UDClassInstPtr* value, DispatchPlace index, DSHeader** implementation, int32_t node,
                                        OrNull<DSHeader*> caller);

extern "C" {
OUTSIDE_API MgErr JQClassMyMutationHistoryToG(const UDClassInstPtr* value, UHandle* history);
OUTSIDE_API MgErr JQClassMyMutationHistoryFromG();
// Stores the path of the value's class in *notAPathInOut, which must be an invalid path. For a class without a file,
// the result is a relative path with the class's name.
OUTSIDE_API MgErr JQClassPathFromInstance(const UDClassInstPtr* value, Path* notAPathInOut);
}
