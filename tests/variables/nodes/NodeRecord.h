// Makes a variable for nodes of compiled code, without an object of the linker.
#pragma once
#include "variables/links/VariableInstance.h"

namespace fq::variable {

// The configuration and the data belong to the interface. They must outlive the record.
inline SmartPtr<VariableRunTimeRecord> MakeRecord(const std::string& name, IVariableRunTimeBase* interface, const void* config, void* data)
{
    const SmartPtr<VariableRunTimeRecord> nobody(new VariableRunTimeRecord(new VariableInstance({}, nullptr, ""), name));
    return new VariableRunTimeRecord(*nobody, interface, config, data);
}

}  // namespace fq::variable
