// The file of a program unit: a resource for each thing that the engine's loader asks for.
#pragma once
#include "codeblock/CodeBlock.h"
#include "unitfile/Description.h"
#include <utility>

// The C header that the unit's code includes: its data by name, and the routines that the engine calls.
std::string CodeHeader(const std::string& name, const UnitDescription& unit);

using UnitResources = std::vector<std::pair<uint32_t, std::string>>;  // type and contents; all have the number 0 but 'vers'

// code comes from C that includes that header. Throws std::runtime_error, or an MgErr.
UnitResources MakeUnitResources(const UnitDescription& unit, const CodeBlock& code);
constexpr int32_t ResourceNumber(uint32_t type) { return type == 0x76657273 ? 4 : 0; }  // 'vers'
