// The classes of objects that can be opened by an address, and the address scheme of each class.
#pragma once
#include "types/kinds/refnums/TDSessionDAZu.h"
#include <string>

namespace fq::variable::dynamic {

// "VariableObject" is the ancestor of variables, containers and engines. "NetworkStream" has no
// ancestor. Programs may derive classes from all of these.
bool ClassNameIsKindOf(const std::string& className, const std::string& ancestor);  // also true if both are the same class
bool AsksForKindOf(const std::string& className, const std::string& ancestor);      // like ClassNameIsKindOf, but false for an empty name

TDRUserDefinedDAZu ClassId(const std::string& className);  // the identifier of the class in the object manager

// Returns null if the objects of the class can have any scheme.
const char16_t* SchemeForClassName(const std::string& className);
std::string SchemeForClassId(const TDROMId& id);  // only for exactly that class; otherwise empty

}  // namespace fq::variable::dynamic
