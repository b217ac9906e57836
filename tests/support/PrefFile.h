// Reads and writes the preference file of the test's target from outside the engine.
#pragma once
#include "platform/FileSystem.h"
#include <filesystem>
#include <fstream>
#include <string>

inline std::filesystem::path PrefFile() { return RootFolder() + "/c/fq-rt.ini"; }

inline void PutPrefs(const std::string& text) { std::ofstream(PrefFile()) << text; }

inline std::string GetPrefs()
{
    std::ifstream file(PrefFile());
    return {std::istreambuf_iterator<char>(file), {}};
}
