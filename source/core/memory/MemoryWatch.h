// Whether this thread has lacked memory since the watch began. For work of many steps, some of which go on without what they couldn't
// make: what comes of it is not what it should be, whoever has noticed.
#pragma once
#include <cstdint>

class MemoryWatch {
public:
    MemoryWatch();
    bool WasShort() const;

private:
    const uint32_t m_before;
};

// For a scope whose work can be left out, or done in another way: no watch hears of what it lacked.
class DispensableMemory {
public:
    DispensableMemory();
    ~DispensableMemory();
    DispensableMemory(const DispensableMemory&) = delete;

private:
    const uint32_t m_before;
};
