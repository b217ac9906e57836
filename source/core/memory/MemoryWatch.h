// Tells whether an allocation of this thread has failed since the watch began. For work of many steps, some of which
// continue after a failed allocation: its result is then incomplete, even if no step returned an error.
#pragma once
#include <cstdint>

class MemoryWatch {
public:
    MemoryWatch();
    bool WasShort() const;

private:
    const uint32_t m_before;
};

// For a scope whose work can be left out or done in another way: watches ignore the failed allocations in it.
class DispensableMemory {
public:
    DispensableMemory();
    ~DispensableMemory();
    DispensableMemory(const DispensableMemory&) = delete;

private:
    const uint32_t m_before;
};
