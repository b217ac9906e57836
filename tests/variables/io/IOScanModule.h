// Installs the stand-in for the I/O scan.
#pragma once
#include "external/Installed.h"
#include "external/ExtCode.h"
#include <gtest/gtest.h>

// Installs one module under three names, so that all three have the same channels.
inline void InstallIOScan()
{
    InstallModule("fqjqicv_runtime.out");
    const std::string folder = RootFolder() + "/c/fq-rt/system/";
    for (const char* const name : {"fqjqce.out", "fqScanEngineConfigIntf.out"})
        std::filesystem::create_hard_link(folder + "fqjqicv_runtime.out", folder + name);
}

// Keeps the module loaded. When it is unloaded, it forgets its channels.
struct KeepIOScan {
    KeepIOScan() { EXPECT_EQ(LoadExternalLibFromResDir("fqjqicv_runtime.out", &library), kNoErr); }
    ~KeepIOScan() { UnloadExternalLib(library); }
    ExtLib_t* library = nullptr;
};

// Calls a function that the module exports for tests.
template <class Answer = void, class... Args> Answer IOScan(const char* name, Args... args)
{
    KeepIOScan module;
    Answer (*proc)(Args...) = nullptr;
    EXPECT_EQ(LoadExternalFunc(name, &module.library, reinterpret_cast<void**>(&proc)), kNoErr);
    return proc(args...);
}

inline std::string TakeIOScanCalls()
{
    const std::string calls = IOScan<const char*>("IOScanCalls");
    IOScan("IOScanForgetCalls");
    return calls;
}
