// The data and the interface of one variable. It exists as long as anything uses the variable: the
// linker's object for it, records in data spaces, or nodes, which may be the last. It never
// changes.
#pragma once
#include "variables/links/VariableLinkerInfo.h"
#include "variables/nodes/RunTimeInterface.h"

namespace fq::variable {

class VariableInstance final : public RefCountedObject {
public:
    // variablePath has the form \\Rig\Tank\Level. Throws the error or exception of the interface.
    // If there is no interface with that GUID, or if it couldn't read the configuration, the
    // instance has no interface, and its nodes return kFailureErr.
    VariableInstance(const VariableLinkerInfo& info, OrNull<JQContext*> context, const std::string& variablePath);

    IVariableRunTimeBase* GetInterface() const { return m_interface; }  // null if the variable can't be served
    const void* GetConfig() const { return m_configData ? m_configData->Get() : nullptr; }
    void* GetVolatileData() const { return m_volatileData; }

private:
    ~VariableInstance() override;

    IVariableRunTimeBase* m_interface;
    const TDR m_variableType;
    const std::shared_ptr<const VariableConfigData> m_configData;
    void* m_volatileData = nullptr;
    JQContext* const m_context;  // m_context and m_path are the arguments that the interface got
    const std::string m_path;
};

}  // namespace fq::variable
