// The routine tables in this folder. They are here because they refer to routines of all other folders.
#pragma once
#include "gencode/GencodeCallbacksRegistry.h"

#define APP_GENCODE_MODULES(X) \
    X(legacy) X(activex) X(bluetooth) X(gpib) X(path) X(visa) X(fileio) X(cpuinfo) X(help) X(irda) X(ivi) X(memmgr) \
    X(occurrence) X(string) X(qn) X(menu) X(sharedvariable) X(tcpudp) X(vnt)

#define DECLARE_MODULE(name) namespace gencode::name { extern const RTRoutine kRoutines[]; ICallbackModule* Module(); }
APP_GENCODE_MODULES(DECLARE_MODULE)
DECLARE_MODULE(dotnet)  // never registered: no program of this target calls managed code
#undef DECLARE_MODULE

// Passes these tables to the registry and registers all modules. Call before the first unit is loaded.
MgErr StartGencodeCallbacks();
