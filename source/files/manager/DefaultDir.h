// The folder from which the operating system resolves relative paths.
#pragma once
#include "core/Types.h"
#include <string>

void GetDefaultDirString(OrNull<std::string*> out);  // does nothing if `out` is null
