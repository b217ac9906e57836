// For the build's own programs: writes a resource file of the target with the engine's own writer.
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

void StartFileServices();  // once, before anything else. Throws an MgErr.

// Throws std::runtime_error, or an MgErr.
void WriteResourceFile(const std::filesystem::path& file, QuadChar type, const std::vector<FileResource>& resources);
