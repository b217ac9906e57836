// The folder from which the operating system resolves relative paths.
#pragma once
#include <string>

void GetDefaultDirString(std::string* out);  // does nothing for null
