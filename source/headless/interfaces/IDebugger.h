// What debugs one unit: breakpoints, steps, and the highlighting of its nodes. The unit owns it.
#pragma once

class IDebugger {
public:
    virtual ~IDebugger() = default;
};
