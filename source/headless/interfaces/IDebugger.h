// What debugs one unit: breakpoints, steps, and the highlighting of its nodes. The unit owns it.
#pragma once
#include <cstdint>

class IDebugger {
public:
    virtual ~IDebugger() = default;

    virtual bool IsPaused() const { return false; }
    virtual void KQWasReset(int32_t node) {}  // -1: the unit as a whole
    virtual bool IsPaused() { return false; }
    virtual bool IsSingleStepping() { return false; }
    virtual bool IsHiliting() { return false; }
    virtual void SetKQPaused() {}
    virtual void SetKQOn() {}                 // it goes on
};
