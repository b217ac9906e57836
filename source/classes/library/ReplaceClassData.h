// A class was replaced: its values become values of the class that took its place, wherever they are. Main thread.
#pragma once
#include "types/core/descriptors/TDR.h"

class OMUDClass;

// Goes on after an error and gives the first one.
MgErr ReplaceClassDataEverywhere(OMUDClass* replacedClass);
// Data of that type. Those without elements hold none.
MgErr ReplaceClassDataInRecord(const TDR& type, OrNull<void*> data, OMUDClass* replacedClass);  // null: of types without elements
// In what the class remembers of its history. One that cannot follow is forgotten, and somebody is told.
void ApplyClassMutationHistory(OMUDClass* cls, OMUDClass* replaced);
