#include "variables/nodes/InterfaceRegistry.h"
#include "core/DebugStream.h"
#include <map>

namespace fq::variable {

static std::map<hyx::Guid, std::unique_ptr<IVariableRunTimeBase>>& Map()
{
    static std::map<hyx::Guid, std::unique_ptr<IVariableRunTimeBase>> map;
    return map;
}

hyx::Guid VariableRunTimeInterfaceRegistry::registerInterface(std::unique_ptr<IVariableRunTimeBase> interface)
{
    const hyx::Guid id = interface->GetID();
    if (lookup(id))
        DBG_REPORT(kDWarn, "Adding duplicate VariableRunTimeInterface GUID into registry");
    Map()[id] = std::move(interface);
    return id;
}

IVariableRunTimeBase* VariableRunTimeInterfaceRegistry::lookup(const hyx::Guid& id)
{
    const auto found = Map().find(id);
    return found == Map().end() ? nullptr : found->second.get();
}

void VariableRunTimeInterfaceRegistry::initAll()
{
    for (const auto& [id, interface] : Map())
        interface->Init();
}

void VariableRunTimeInterfaceRegistry::removeAll() { Map().clear(); }

}  // namespace fq::variable
