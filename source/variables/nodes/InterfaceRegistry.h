// The run-time interfaces by their GUIDs. The component fills it before the first unit is loaded, and empties it after the
// last one has gone; in between any thread may look one up.
#pragma once
#include "variables/nodes/RunTimeInterface.h"
#include <memory>

namespace fq::variable {

class VariableRunTimeInterfaceRegistry {
public:
    static hyx::Guid registerInterface(std::unique_ptr<IVariableRunTimeBase> interface);  // in place of one of its GUID, which is reported
    static IVariableRunTimeBase* lookup(const hyx::Guid& id);                             // null: there is none
    static void initAll();
    static void removeAll();
};

}  // namespace fq::variable
