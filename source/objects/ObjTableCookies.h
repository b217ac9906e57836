// Gives reference objects their place in the table where threads mark them (core/lists/ObjTable.h). Call with
// gRefObjMutex held.
#pragma once
#include "core/lists/ObjTable.h"

// Gives the object a number, or takes it back when no thread marks the object any more. If the table is full, or
// memory is short, the object gets no number, and can only be found with the mutex held.
void ObjTableRegister(ObjTableObject* object, bool add);
