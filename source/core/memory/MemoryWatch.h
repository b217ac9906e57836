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
