// What a class library remembers of a member from when it was saved. The library's references to its members, of kind
// 'C2KQ', inherit it.
#pragma once
#include "config/KQFlags.h"
#include "types/core/descriptors/TDR.h"

class MemberInterface {
public:
    uint8_t state = 0;  // 1: unlike any unit
    KQPersistFlags1 persistFlags1;
    int32_t prefExecSystem = 0;
    int16_t priority = 0;
    TDR connectorPane;

protected:
    MemberInterface() = default;
    virtual ~MemberInterface() = default;
};
