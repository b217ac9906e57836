// What the modules that stand in for outside ones offer to tests.
#pragma once
#include "external/ExtCode.h"
#include "external/Installed.h"
#include "support/SettingsServices.h"

// Modules lie in a folder that settings name. A base class before all others.
struct WithSettings {
    SettingsServices services;
};

// The engine has loaded the module.
template <class... Args> void TellModule(const char* module, const char* routine, Args... args)
{
    ExtLib_t* library = nullptr;
    ASSERT_EQ(LoadExternalLibFromResDir(module, &library), kNoErr);
    auto* const proc = reinterpret_cast<void (*)(Args...)>(FindExternalFunc(routine, library));
    ASSERT_TRUE(proc) << routine;
    proc(args...);
    UnloadExternalLib(library);
}
