// Walks over all values of user-defined classes in typed data, however deep they lie.
#pragma once
#include "types/core/descriptors/TDR.h"
#include <set>

class DataSpace;
class Gexon;
class OMUDClass;

// These go on after an error, and give the first one. kArgErr: no data.
MgErr SeparateClassValues(const TDR& type, void* data);  // each gets a copy of its own
MgErr ReplaceClassValues(OMUDClass* oldClass, OMUDClass* newClass, const TDR& type, void* data);
int32_t CountClassValues(OrNull<const OMUDClass*> cls, const TDR& type, void* data);  // those of the class

// The class that is replaced, by the one that took its place.
MgErr ReplaceDataVisitorFunction(const TDR& type, uint8_t* data, void* oldOMUDClass);
// The same in all data of a unit. Data spaces that run stay as they are, and are added to the others.
MgErr ReplaceClassValuesInKQ(Gexon* unit, OMUDClass* oldClass, std::set<const DataSpace*>* running);  // running: those that run are added
[[nodiscard]] bool ReplaceClassValuesInDS(DataSpace* dataSpace, OMUDClass* oldClass, OMUDClass* newClass);  // false: it runs, or memory is short
int32_t CountClassValuesInKQ(Gexon* unit, OrNull<const OMUDClass*> cls);
