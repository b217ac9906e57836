// Measures what a call costs: processor time, and the most memory that it has at one time. What other threads take is included.
//
// Whatever a program reads, sound or damaged: no call may take more than a second, or more than a hundred times the memory of its input.
#pragma once
#include "core/memory/AllocTracker.h"
#include "support/LeakCheck.h"
#include "support/Sequences.h"
#include <algorithm>
#include <atomic>
#include <ctime>

struct CallCosts {
    double seconds;
    size_t bytes;
};

// Asking the C library for the memory in use is slow, so it is asked only once in so many bytes. With the sanitizer, it doesn't know:
// then only the largest block counts.
class MostMemory {
public:
    MostMemory()
    {
        s_most = s_sinceLook = 0;
        gAllocRefuseProc = [](size_t size) {
            constexpr size_t kStep = 0x10000;
            if ((s_sinceLook += size) > kStep)
                Look(size);
            return false;
        };
    }
    ~MostMemory() { gAllocRefuseProc = nullptr; }
    MostMemory(const MostMemory&) = delete;

    size_t Bytes() const
    {
        Look(0);
        return s_most > m_before ? s_most - m_before : 0;
    }

private:
    static size_t InUse()
    {
#ifdef __SANITIZE_ADDRESS__
        return 0;
#else
        return BytesInUse();
#endif
    }
    static void Look(size_t more)
    {
        s_sinceLook = 0;
        s_most = std::max<size_t>(s_most, InUse() + more);
    }

    static inline std::atomic<size_t> s_most, s_sinceLook;
    const size_t m_before = InUse();
};

template <class Call> CallCosts CostsOf(Call call)
{
    const MostMemory memory;
    const std::clock_t start = std::clock();
    call();
    return {double(std::clock() - start) / CLOCKS_PER_SEC, memory.Bytes()};
}

// Checks the costs of a call with input of that size. `room`: further memory that it may take, as for its type. Time is only checked in long runs.
template <class Call> void ExpectLittle(const std::string& what, size_t inputSize, size_t room, Call call)
{
    constexpr size_t kAnyCall = 0x100000;
#ifdef __SANITIZE_ADDRESS__
    constexpr double kLongest = 4;
#else
    constexpr double kLongest = 1;
#endif
    const CallCosts costs = CostsOf(call);
    EXPECT_LE(costs.bytes, kAnyCall + 100 * inputSize + room) << what << " of " << inputSize << " bytes";
    if (SoakTime()) {
        EXPECT_LE(costs.seconds, kLongest) << what << " of " << inputSize << " bytes";
    }
}
