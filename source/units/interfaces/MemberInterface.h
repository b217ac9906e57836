// What a class library stores about a member when it is saved. The library's references to its members, of kind 'C2KQ',
// implement this interface.
#pragma once
#include "config/KQFlags.h"
#include "types/core/descriptors/TDR.h"

struct MemberFacts {
    bool isStatic = true;  // calls aren't dispatched, because no class overrides the member
    TDR connectorPane;     // null if the member's type isn't a function's
    TDR otherType;         // the member's type if connectorPane is null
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
