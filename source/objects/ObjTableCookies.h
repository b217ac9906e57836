// Gives reference objects their place in the table in which threads mark them (core/lists/ObjTable.h). The caller holds
// gRefObjMutex.
#pragma once
#include "core/lists/ObjTable.h"

// Gives the object a number, or takes it back once nobody marks the object any more. Without one, since the table is full or
// memory short, it is found under the mutex only.
void ObjTableRegister(ObjTableObject* object, bool add);
