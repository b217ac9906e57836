// What serves one variable, for as long as anybody uses it: the linker's object of the variable, records in data spaces, or
// nodes, which may end last. It never changes once it is made.
#pragma once
#include "variables/links/VariableLinkerInfo.h"
#include "variables/nodes/RunTimeInterface.h"

namespace fq::variable {

class VariableInstance final : public RefCountedObject {
public:
    // An error, or an exception, of the interface. Without one of that GUID, or with a configuration that it couldn't read,
    // the instance serves nobody: its nodes answer kFailureErr.
    VariableInstance(const VariableLinkerInfo& info, OrNull<JQContext*> context, const std::string& variablePath);  // variablePath: as \\Rig\Tank\Level

    IVariableRunTimeBase* GetInterface() const { return m_interface; }  // null: it serves nobody
    const void* GetConfig() const { return m_configData ? m_configData->Get() : nullptr; }
    void* GetVolatileData() const { return m_volatileData; }

private:
    ~VariableInstance() override;

    IVariableRunTimeBase* m_interface;
    const TDR m_variableType;
    const std::shared_ptr<const VariableConfigData> m_configData;
    void* m_volatileData = nullptr;
    JQContext* const m_context;  // these two as the interface got them
    const std::string m_path;
};

}  // namespace fq::variable
