// Writes resource files for the target, with the engine's own writer. For the programs of the build.
#pragma once
#include "core/Types.h"
#include <filesystem>
#include <string>
#include <vector>

struct FileResource {
    QuadChar type;
    int32_t number;
    std::string contents;
};

void StartFileServices();  // call once, before all other functions; throws an MgErr

// Throws std::runtime_error or an MgErr.
void WriteResourceFile(const std::filesystem::path& file, QuadChar type, const std::vector<FileResource>& resources);
