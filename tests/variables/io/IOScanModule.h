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

// It forgets its channels when nobody has it loaded.
struct KeepIOScan {
    KeepIOScan() { EXPECT_EQ(LoadExternalLibFromResDir("fqjqicv_runtime.out", &library), kNoErr); }
    ~KeepIOScan() { UnloadExternalLib(library); }
    ExtLib_t* library = nullptr;
};

// What the module exports for tests.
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
