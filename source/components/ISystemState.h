// Whether the application counts as active: then whoever ends a run looks whether another one goes on.
#pragma once
#include "components/Component.h"
#include <cstdint>

class ISystemState {
public:
    virtual int32_t SystemStateActive() { return 0; }
};
