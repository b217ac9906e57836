// The path under which a variable is known outside of units, such as \\Rig\Tank\Level.
#pragma once
#include "linker/graph/LinkIdentity.h"

// Of all parts of its name; those of libraries without their extension. A relative one begins with "." in place of a machine.
std::string BuildVariablePath(const LinkIdentity& identity, bool relative);
