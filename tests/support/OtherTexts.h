// Replaces one text in the engine's resource file, as in a translation. Both texts must have the same length.
#pragma once
#include "support/Places.h"
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <string>

inline void InstallOtherTexts(const std::filesystem::path& systemFolder, const std::string& text, const std::string& other)
{
    std::ifstream in(ENGINE_TEXTS, std::ios::binary);
    std::string file(std::istreambuf_iterator<char>(in), {});
    const size_t at = file.find(text);
    ASSERT_NE(at, std::string::npos);
    ASSERT_EQ(text.size(), other.size());
    std::filesystem::create_directories(systemFolder);
    std::ofstream(systemFolder / "rtapp.rsc", std::ios::binary) << file.replace(at, text.size(), other);
}
