// A file system of the target for one test: freshly laid out, and gone afterwards.
#pragma once
#include "platform/FileSystem.h"
#include <cstdlib>
#include <filesystem>
#include <stdexcept>

class TempRoot {
public:
    TempRoot()
    {
        if (!mkdtemp(m_path) || SetRootFolder(m_path))
            throw std::runtime_error("no folder for the test's files");
    }
    ~TempRoot()
    {
        std::error_code ignored;  // another process may still write there
        std::filesystem::remove_all(m_path, ignored);
    }
    TempRoot(const TempRoot&) = delete;
    TempRoot& operator=(const TempRoot&) = delete;

    std::filesystem::path HostPath() const { return m_path; }

private:
    char m_path[32] = "/tmp/engine-test-XXXXXX";
};
