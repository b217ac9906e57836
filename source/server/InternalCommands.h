// Diagnostic actions that clients run by their name; "Help" lists them.
#pragma once
#include "core/Types.h"

class JqVariant;

// The parameters may be null. *output, the caller's, is made when it is null and the command has something to say.
// kNotSupportedErr: no such command; kArgErr: no name, or no place for the output.
[[nodiscard]] MgErr IntCmds_CallCommand(OrNull<const char*> name, OrNull<const JqVariant*> parameters, OrNull<JqVariant**> output);
