// What debugs one unit: breakpoints, steps, and the highlighting of its nodes. The unit owns it.
#pragma once
#include <cstdint>

class IDebugger {
public:
    virtual ~IDebugger() = default;

    virtual bool IsPaused() const { return false; }
    virtual void KQWasReset(int32_t node) {}  // -1: the unit as a whole
};
