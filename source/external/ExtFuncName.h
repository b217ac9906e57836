// The names by which units refer to functions in outside libraries, such as "library:function:C". The last
// letter gives the calling convention, and whether the library's name contains wildcards for the platform's
// ending.
#pragma once
#include "core/MgErr.h"
#include <string>

struct ExtFuncName {
    std::string library, function;
    bool secondConvention = false;
    bool hasWildcards = false;
};

// Splits such a name. Returns false, and reports it, if the name is malformed. Wildcards in the library's
// name are replaced by the platform's ending.
bool ParseExtFuncName(const std::string& linkerName, ExtFuncName* parts);
std::string MakeExtFuncName(const ExtFuncName& parts);
// Replaces wildcards by the platform's ending: "lib*.*" becomes "lib32.out". Also accepts a full name with
// the function.
std::string ReplaceWildcard(const std::string& name);
