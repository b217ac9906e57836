// A file system of the target for one test. It is new at the beginning, and deleted at the end.
#pragma once
#include "platform/FileSystem.h"
#include <cstdlib>
#include <filesystem>
#include <stdexcept>
#include <string>

class TempRoot {
public:
    TempRoot()
    {
        if (!mkdtemp(m_path.data()) || SetRootFolder(m_path))
            throw std::runtime_error("no folder for the test's files");
    }
    ~TempRoot()
    {
        if (!m_before.empty())  // restores the program's own folder for later tests
            (void)SetRootFolder(m_before);
        std::error_code ignored;  // another process may still write there
        std::filesystem::remove_all(m_path, ignored);
    }
    TempRoot(const TempRoot&) = delete;
    TempRoot& operator=(const TempRoot&) = delete;

    std::filesystem::path HostPath() const { return m_path; }

private:
    const std::string m_before = RootFolder();
    std::string m_path = std::filesystem::temp_directory_path() / "engine-test-XXXXXX";
};
