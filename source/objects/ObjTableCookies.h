// Gives reference objects their place in the table in which threads mark them (core/lists/ObjTable.h). The caller holds
// gRefObjMutex.
#pragma once
#include "core/lists/ObjTable.h"

uint32_t ObjTableNewCookie(const ObjTableObject* object);  // its number; 0: the table is full, or there is no memory
// Gives the object a number, or takes it back once nobody marks the object any more. An object without a number is found
// under the mutex only.
void ObjTableRegister(ObjTableObject* object, bool add);
