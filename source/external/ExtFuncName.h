// The names by which units know the functions of outside libraries: "library:function:C". The last letter tells how the
// function is called, and whether the library's name leaves its ending to the platform.
#pragma once
#include "core/MgErr.h"
#include <string>

struct ExtFuncName {
    std::string library, function;
    bool secondConvention = false;
    bool hasWildcards = false;
};

// False: it is no such name, which is reported. The platform's ending has replaced that of a library with wildcards.
bool ParseExtFuncName(const std::string& linkerName, ExtFuncName* parts);
std::string MakeExtFuncName(const ExtFuncName& parts);
// "lib*.*" becomes "lib32.out". Also of the library in a whole name.
std::string ReplaceWildcard(const std::string& name);
