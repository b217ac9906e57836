// Tables of engine functions for outside code. Such code finds a table by name, and the functions by their
// index.
#pragma once
#include "core/MgErr.h"
#include "platform/OutsideApi.h"

constexpr int32_t kCInterfaceFunctions = 105, kOldCInterfaceFunctions = 59;

struct CInterfaceFunctions {
    uint32_t version;
    const void* functions[kCInterfaceFunctions];  // in the old table only the first 59 are set, the others are null
};

extern "C" {

OUTSIDE_API const CInterfaceFunctions* GetCInterfaceFunctionTable();
OUTSIDE_API const CInterfaceFunctions* GetCIntKQServerFuncs();  // the old table, for code that knows types as flat records

MgErr JQAppGetAppServices(...);  // this target has no application services

}
