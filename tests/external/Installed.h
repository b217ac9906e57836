// Puts what the build made into the target's folders.
#pragma once
#include "platform/FileSystem.h"
#include <filesystem>
#include <fstream>
#include <vector>

inline void InstallModule(const std::string& name, const std::string& folder = "/c/fq-rt/system")
{
    std::filesystem::create_directories(RootFolder() + folder);
    std::filesystem::copy(std::string(TEST_MODULES "/") + name, RootFolder() + folder);
}

inline std::vector<char> ReadObject(const std::string& name)
{
    std::ifstream file(std::string(TEST_OBJECTS "/") + name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}
