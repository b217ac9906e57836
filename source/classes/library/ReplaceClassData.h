// Converts the values of a replaced class to the class that took its place, wherever they are stored. Main thread.
#pragma once
#include "types/core/descriptors/TDR.h"

class OMUDClass;

// Continues after an error and returns the first one.
MgErr ReplaceClassDataEverywhere(OMUDClass* replacedClass);
// Converts the class values in data of that type. `data` may be null if the type has no elements.
MgErr ReplaceClassDataInRecord(const TDR& type, OrNull<void*> data, OMUDClass* replacedClass);
// Converts the values of the replaced class in another class's cached history. If that fails, the cache is cleared and
// an alert is shown.
void ApplyClassMutationHistory(OMUDClass* cls, OMUDClass* replaced);
