// Returns what a function writes to the console.
#pragma once
#include <gtest/gtest.h>
#include <string>

template <class Work> std::string Console(Work work)
{
    testing::internal::CaptureStderr();
    work();
    return testing::internal::GetCapturedStderr();
}
