// The module that stands in for the I/O scan.
#pragma once
#include "external/Installed.h"
#include "external/ExtCode.h"
#include <gtest/gtest.h>

// One module under three names: they see the same channels.
inline void InstallIOScan()
{
    InstallModule("fqjqicv_runtime.out");
    const std::string folder = RootFolder() + "/c/fq-rt/system/";
    for (const char* const name : {"fqjqce.out", "fqScanEngineConfigIntf.out"})
        std::filesystem::create_hard_link(folder + "fqjqicv_runtime.out", folder + name);
}

// What the module exports for tests.
template <class Answer = void, class... Args> Answer IOScan(const char* name, Args... args)
{
    ExtLib_t* library = nullptr;
    Answer (*proc)(Args...) = nullptr;
    EXPECT_EQ(LoadExternalLibFromResDir("fqjqicv_runtime.out", &library), kNoErr);
    EXPECT_EQ(LoadExternalFunc(name, &library, reinterpret_cast<void**>(&proc)), kNoErr);
    struct End {
        ExtLib_t* library;
        ~End() { UnloadExternalLib(library); }
    } const end{library};
    return proc(args...);
}

inline std::string TakeIOScanCalls()
{
    const std::string calls = IOScan<const char*>("IOScanCalls");
    IOScan("IOScanForgetCalls");
    return calls;
}
