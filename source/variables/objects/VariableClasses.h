// The classes of what can be opened by an address, and the scheme that the addresses of each have.
#pragma once
#include "types/kinds/refnums/TDSessionDAZu.h"
#include <string>

namespace fq::variable::dynamic {

// "VariableObject" stands above variables, containers and engines, "NetworkStream" alone. Programs may define classes below
// these.
bool ClassNameIsKindOf(const std::string& className, const std::string& ancestor);  // or that class itself
bool AsksForKindOf(const std::string& className, const std::string& ancestor);      // the same, but an empty name asks for nothing

TDRUserDefinedDAZu ClassId(const std::string& className);  // as the object manager knows it

// Null: its objects can have any scheme.
const char16_t* SchemeForClassName(const std::string& className);
std::string SchemeForClassId(const TDROMId& id);  // of that very class only; empty

}  // namespace fq::variable::dynamic
