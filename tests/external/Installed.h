// Copies modules from the build into the target's folders.
#pragma once
#include "platform/FileSystem.h"
#include "support/Places.h"
#include <filesystem>

inline void InstallModule(const std::string& name, const std::string& folder = "/c/fq-rt/system")
{
    std::filesystem::create_directories(RootFolder() + folder);
    std::filesystem::copy(std::string(TEST_MODULES "/") + name, RootFolder() + folder, std::filesystem::copy_options::overwrite_existing);
}

// Installs the module for real-time FIFOs, whose file has another name on the target.
inline void InstallFifos()
{
    InstallModule("fifos.out");
    std::filesystem::rename(RootFolder() + "/c/fq-rt/system/fifos.out", RootFolder() + "/c/fq-rt/system/nbfifo.dll");
}
