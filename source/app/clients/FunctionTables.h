// What outside code calls in the engine, as tables: it finds one of them by name, and the functions by their places.
#pragma once
#include "core/MgErr.h"
#include "platform/OutsideApi.h"

constexpr int32_t kCInterfaceFunctions = 105, kOldCInterfaceFunctions = 59;

struct CInterfaceFunctions {
    uint32_t version;
    const void* functions[kCInterfaceFunctions];  // in the old table null behind the first 59
};

extern "C" {

OUTSIDE_API const CInterfaceFunctions* GetCInterfaceFunctionTable();
OUTSIDE_API const CInterfaceFunctions* GetCIntKQServerFuncs();  // for code that knows types by flat records

MgErr JQAppGetAppServices(...);  // there are none

}
