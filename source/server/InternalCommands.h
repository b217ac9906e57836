// Diagnostic commands that clients can run by name; "Help" lists them.
#pragma once
#include "core/Types.h"

class JqVariant;

// If the command has a result and *output is null, it creates a variant there, which the caller
// owns. Returns kNotSupportedErr if there is no such command, and kArgErr if the name is missing,
// or the place for a result.
[[nodiscard]] MgErr IntCmds_CallCommand(const char* name, OrNull<const JqVariant*> parameters, OrNull<JqVariant**> output);
