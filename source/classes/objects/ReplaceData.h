// Finds all values of user-defined classes in typed data, at any depth.
#pragma once
#include "types/core/descriptors/TDR.h"
#include <set>

class DataSpace;
class Gexon;
class OMUDClass;

// These continue after an error and return the first one. They return kArgErr if `data` is null.
MgErr SeparateClassValues(const TDR& type, void* data);  // gives each value data of its own
MgErr ReplaceClassValues(OMUDClass* oldClass, OMUDClass* newClass, const TDR& type, void* data);
int32_t CountClassValues(OrNull<const OMUDClass*> cls, const TDR& type, void* data);  // counts values of that class

// Replaces values of a class with those of the class that took its place.
MgErr ReplaceDataVisitorFunction(const TDR& type, uint8_t* data, void* oldOMUDClass);
// Replaces the values in all data of a unit. Data spaces that are running don't change, and are added to *running.
MgErr ReplaceClassValuesInKQ(Gexon* unit, OMUDClass* oldClass, std::set<const DataSpace*>* running);
// Returns false if the data space is running, or if there is no memory.
[[nodiscard]] bool ReplaceClassValuesInDS(DataSpace* dataSpace, OMUDClass* oldClass, OMUDClass* newClass);
int32_t CountClassValuesInKQ(Gexon* unit, OrNull<const OMUDClass*> cls);
