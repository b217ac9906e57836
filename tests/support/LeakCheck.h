// Fails when the scope leaves a large block behind: what a test wants to see released should take 100 KB or more. The
// sanitizer's allocator doesn't tell, and then everything passes.
#pragma once
#include <gtest/gtest.h>
#include <malloc.h>

class LeakCheck {
public:
    ~LeakCheck() { EXPECT_LT(InUse(), m_before + 50000); }

private:
    static size_t InUse()
    {
        const struct mallinfo2 info = mallinfo2();
        return info.uordblks + info.hblkhd;  // large blocks count apart
    }
    size_t m_before = InUse();
};
