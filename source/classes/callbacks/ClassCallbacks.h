// What compiled code calls for values of user-defined classes, and what external code calls by name. The data are addresses of
// class values; a type is an entry of a data space's type map.
#pragma once
#include "classes/dispatch/DispatchTables.h"
#include "classes/objects/UDClassInst.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"

class DSTM;
struct DSHeader;

MgErr UDClassInstCopy(const UDClassInstPtr* from, UDClassInstPtr* to);
MgErr UDClassInstSeparateFromDefaultDefault(UDClassInstPtr* value);
MgErr DataContainingUDClassInstSeparateFromDefaultDefault(const DSTM* typeMap, int32_t tmi, void* data);  // all values inside
MgErr UDClassInstCompareDowncast(const UDClassInstPtr* value, const UDClassInstPtr* target);  // 0 or kNotOfTargetClassErr
MgErr UDClassInstDeflate(const DSTM* typeMap, int32_t tmi, UDClassInstPtr* value);            // becomes a copy of the type's default
MgErr UDClassInstResetForZeroIteration(const UDClassInstPtr* pattern, UDClassInstPtr* value);
bool UDClassInstNotEqualTest(const UDClassInstPtr* a, const UDClassInstPtr* b);
int32_t UDClassInstCompare(const UDClassInstPtr* a, const UDClassInstPtr* b);
void GetOfstOfOneLvlDataOfstForOMUDClass(OrNull<int32_t*> offset);

// A call that is dispatched asks for the index of its method once, and for the implementation with every call.
int32_t UDClassInstGetDispatchIndex(const UDClassInstPtr* value, ConstPStr fileName, int32_t* index);
// kClassNotInMemoryErr: the unit that began the caller's run has been told to stop.
MgErr UDClassInstGetDispatchReservedDSH(const UDClassInstPtr* value, DispatchPlace index, DSHeader** implementation, int32_t node,
                                        OrNull<DSHeader*> caller);

extern "C" {
OUTSIDE_API MgErr JQClassMyMutationHistoryToG(const UDClassInstPtr* value, UHandle* history);
OUTSIDE_API MgErr JQClassMyMutationHistoryFromG();
// Replaces what is not a path. A class without a file has a relative path with its name.
OUTSIDE_API MgErr JQClassPathFromInstance(const UDClassInstPtr* value, Path* notAPathInOut);
}
