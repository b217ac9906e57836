// Fails if the scope leaks memory: more than a few handles, which the sanitizer also notices, or 50 KB in other blocks, which only
// the C library knows. So a test should repeat a suspected leak a hundred times, or use 100 KB.
#pragma once
#include "core/memory/HandleMasters.h"
#include <gtest/gtest.h>
#include <malloc.h>

// The number is exact while no other thread makes or releases handles.
inline uint32_t HandlesInUse()
{
    uint32_t count = 0;
    (void)FindHandle([&](UHandle) { return ++count, false; });
    return count;
}

inline size_t BytesInUse()
{
    const struct mallinfo2 heap = mallinfo2();
    return heap.uordblks + heap.hblkhd;  // large blocks are counted separately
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
