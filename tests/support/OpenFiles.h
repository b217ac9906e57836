// Lists the files and sockets that the process has open.
#pragma once
#include <filesystem>
#include <gtest/gtest.h>

inline size_t OpenFiles()
{
    const std::filesystem::directory_iterator files("/proc/self/fd");
    return size_t(std::distance(begin(files), end(files)));
}

// Fails if the scope leaves files open. No other thread may open files meanwhile.
class OpenFilesCheck {
public:
    OpenFilesCheck() = default;
    ~OpenFilesCheck() { EXPECT_LE(OpenFiles(), m_before); }
    OpenFilesCheck(const OpenFilesCheck&) = delete;

private:
    const size_t m_before = OpenFiles();
};
