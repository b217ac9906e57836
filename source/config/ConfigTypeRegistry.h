// How values of a setting's type become text and back. The services that know the types register them; only the
// configuration manager looks them up.
#pragma once
#include "core/Types.h"
#include <string>

// Each gives 0 or an error. They run one at a time and must not call the registry or the configuration manager.
using ConfigParseProc = MgErr (*)(const std::string& text, void* value);
using ConfigFormatProc = MgErr (*)(const void* value, std::string* text);

// All of these give kFailureErr unless the configuration manager's service runs.

MgErr RegisterConfigType(QuadChar type, ConfigParseProc parse, ConfigFormatProc format);  // kFailureErr: it is taken
MgErr UnregisterConfigType(QuadChar type);
// kConfigNoTypeErr: nobody registered the type.
[[nodiscard]] MgErr ConfigTypeValueFromString(QuadChar type, const std::string& text, void* value);
[[nodiscard]] MgErr ConfigTypeValueToString(QuadChar type, const void* value, std::string* text);

// For that service: before and after everything else.
[[nodiscard]] MgErr InitConfigTypeRegistry();
MgErr UninitConfigTypeRegistry();
