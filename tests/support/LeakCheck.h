// Fails when the scope leaves a large block behind: what a test wants to see released should take 100 KB or more. The
// sanitizer's allocator doesn't tell, and then everything passes.
#pragma once
#include <gtest/gtest.h>
#include <malloc.h>

class LeakCheck {
public:
    ~LeakCheck() { EXPECT_LT(mallinfo2().uordblks, m_before + 50000); }

private:
    size_t m_before = mallinfo2().uordblks;
};
