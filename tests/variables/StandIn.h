// Gives tests access to the modules that stand in for outside ones.
#pragma once
#include "external/ExtCode.h"
#include "external/Installed.h"
#include "support/SettingsServices.h"

// The settings name the folder of the modules. Must be the first base class of a test.
struct WithSettings {
    SettingsServices services;
};

// Calls a routine of the module. The engine must have loaded the module already.
template <class... Args> void TellModule(const char* module, const char* routine, Args... args)
{
    ExtLib_t* library = nullptr;
    ASSERT_EQ(LoadExternalLibFromResDir(module, &library), kNoErr);
    auto* const proc = reinterpret_cast<void (*)(Args...)>(FindExternalFunc(routine, library));
    ASSERT_TRUE(proc) << routine;
    proc(args...);
    UnloadExternalLib(library);
}
