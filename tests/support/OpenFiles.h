// The files and sockets that the process has open.
#pragma once
#include <filesystem>
#include <gtest/gtest.h>

inline size_t OpenFiles()
{
    const std::filesystem::directory_iterator files("/proc/self/fd");
    return size_t(std::distance(begin(files), end(files)));
}

// Fails when the scope leaves some open. No other thread may open any meanwhile.
class OpenFilesCheck {
public:
    OpenFilesCheck() = default;
    ~OpenFilesCheck() { EXPECT_LE(OpenFiles(), m_before); }
    OpenFilesCheck(const OpenFilesCheck&) = delete;

private:
    const size_t m_before = OpenFiles();
};
