// Walks over all values of user-defined classes in typed data, however deep they lie.
#pragma once
#include "types/core/descriptors/TDR.h"

class Gexon;
class OMUDClass;

// Without classes, each value gets a copy of its own. With both, values of the old class become values of the new one; with
// reset, all values become their types' defaults. With a counter they are counted instead, and nothing changes. *changed,
// unless null, becomes 1 when there was a value at all. Goes on after an error and gives the first one.
MgErr FindAndReplaceDataForUDClass_Recurse(OMUDClass* oldClass, OMUDClass* newClass, const TDR& type, void* data, int32_t* changed, int32_t reset,
                                           int32_t* counter);
// The class that is replaced, by the one that took its place.
MgErr ReplaceDataVisitorFunction(const TDR& type, uint8_t* data, void* oldClass);
// In all data of a unit.
MgErr FindAndReplaceDataInKQ(Gexon* unit, OMUDClass* oldClass, bool reset, int32_t* counter);
