// The run-time interfaces by GUID. The component fills the registry before the first unit is
// loaded, and empties it after the last one was unloaded. In between any thread may look up an
// interface.
#pragma once
#include "variables/nodes/RunTimeInterface.h"
#include <memory>

namespace fq::variable {

class VariableRunTimeInterfaceRegistry {
public:
    // Adds an interface. One with the same GUID is replaced, which is reported.
    static hyx::Guid registerInterface(std::unique_ptr<IVariableRunTimeBase> interface);
    static IVariableRunTimeBase* lookup(const hyx::Guid& id);                             // null if there is none
    static void initAll();
    static void removeAll();
};

}  // namespace fq::variable
