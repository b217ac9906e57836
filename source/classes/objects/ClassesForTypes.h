// Answers of the classes for folders that know only types. Any thread.
#pragma once
#include "data/DataImports.h"
#include "types/core/IUDClassManagerForTDCore.h"

IUDClassManagerForTDCore* GetClassesForTypes();
IUDClassData* GetClassData();
bool UDClassNeedsInflateForArrayElts(const TDR& element);  // null isn't the default value of its classes
