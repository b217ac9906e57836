// The path that identifies a variable outside of units, such as \\Rig\Tank\Level.
#pragma once
#include "linker/graph/LinkIdentity.h"

// Joins all parts of the variable's name; names of libraries lose their extension. A relative path
// begins with "." instead of a machine.
std::string BuildVariablePath(const LinkIdentity& identity, bool relative);
