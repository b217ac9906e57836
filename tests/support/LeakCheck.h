// Fails when the scope leaves memory behind: some handles, which also the sanitizer sees, or 50 KB in other blocks, which only
// the C library tells. So what a test wants to see released is done a hundred times, or takes 100 KB.
#pragma once
#include "core/memory/HandleMasters.h"
#include <gtest/gtest.h>
#include <malloc.h>

// While no other thread makes or ends handles, exactly those that nobody has disposed of.
inline uint32_t HandlesInUse()
{
    uint32_t count = 0;
    (void)FindHandle([&](UHandle) { return ++count, false; });
    return count;
}

inline size_t BytesInUse()
{
    const struct mallinfo2 heap = mallinfo2();
    return heap.uordblks + heap.hblkhd;  // large blocks are counted apart
}

class LeakCheck {
public:
    explicit LeakCheck(uint32_t handlesThatMayStay = 50) : m_handles(HandlesInUse() + handlesThatMayStay) {}
    ~LeakCheck()
    {
        EXPECT_LE(HandlesInUse(), m_handles);
        EXPECT_LT(BytesInUse(), m_bytes + 50000);
    }
    LeakCheck(const LeakCheck&) = delete;
    LeakCheck& operator=(const LeakCheck&) = delete;

private:
    uint32_t m_handles;
    size_t m_bytes = BytesInUse();
};
