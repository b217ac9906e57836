// The interfaces through which folders that only know types use classes. Any thread.
#pragma once
#include "data/DataImports.h"
#include "types/core/IUDClassManagerForTDCore.h"

IUDClassManagerForTDCore* GetClassesForTypes();
IUDClassData* GetClassData();
// True if an element of this type can't simply start as null, because null isn't the default value of its classes.
bool UDClassNeedsInflateForArrayElts(const TDR& element);
