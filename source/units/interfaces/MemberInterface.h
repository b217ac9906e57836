// What a class library remembers of a member from when it was saved. The library's references to its members, of kind
// 'C2KQ', inherit the interface.
#pragma once
#include "config/KQFlags.h"
#include "types/core/descriptors/TDR.h"

struct MemberFacts {
    bool isStatic = true;  // its calls are not dispatched: nothing overrides it
    TDR connectorPane;     // null: its type is no function's
    TDR otherType;         // then
    KQPersistFlags1 persistFlags1;
    KQInstrState state;
    int32_t prefExecSystem = 0;
    int16_t priority = 0;
    bool defaultProbe = false;
};

class MemberInterface {
public:
    virtual const MemberFacts& Facts() const = 0;

protected:
    virtual ~MemberInterface() = default;
};
