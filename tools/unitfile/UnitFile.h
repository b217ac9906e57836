// Makes the file of a program unit, which contains a resource for each part that the engine's loader needs.
#pragma once
#include "codeblock/CodeBlock.h"
#include "unitfile/Description.h"
#include <utility>

// Returns the C header that the unit's code includes. It declares the unit's data by name, and defines the
// routines that the engine calls.
std::string CodeHeader(const std::string& name, const UnitDescription& unit);

using UnitResources = std::vector<std::pair<uint32_t, std::string>>;  // type and contents; ResourceNumber gives the number

// code must be compiled from C code that includes the header made by CodeHeader. unitsInside are the contents of the units that
// the file also contains, for its signature. Throws std::runtime_error or an MgErr.
UnitResources MakeUnitResources(const UnitDescription& unit, const CodeBlock& code, const std::string& unitsInside = {});
constexpr int32_t ResourceNumber(uint32_t type) { return type == 0x76657273 ? 4 : 0; }  // 'vers'
