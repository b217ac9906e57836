// Variables that other machines on the network can read and write, too. Each node has its own
// connection while its unit runs.
#pragma once
#include "variables/nodes/RunTimeInterface.h"

namespace fq::variable {

// The configuration in the unit's file.
struct SharedStaticConfig {
    LStrHandle address;
    int32_t parameterA, parameterB;  // both are passed to the module
};
static_assert(sizeof(SharedStaticConfig) == 12);

class SharedRunTimeInterface : public IVariableRunTimeProcs {
public:
    hyx::Guid GetID() const override;  // {A042DD0E-A89E-4630-9BDE-FFF8596DAC40}
    uint32_t GetConfigSize() const override { return sizeof(SharedStaticConfig); }
    bool HasConfigAddress() const override { return true; }
    MgErr InitConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                 void** volatileData) override;
    MgErr DisposeConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                    OrNull<VolatileData> volatileData) override;
    // Succeeds even without the module; then each access returns the error.
    MgErr Reserve(const TDR& type, DSHeader* dataSpace, NodeData* node) override;
    MgErr Unreserve(const TDR& type, DSHeader* dataSpace, NodeData* node) override;
    bool ShouldPreventReadDataModification() override { return false; }

    int32_t Read(const TDR& type, DSHeader* dataSpace, NodeData* node, void* data, OrNull<ATime128*> time, Bool32* errorStatus,
                 OrNull<uint8_t*> waitFlag) override;
    int32_t Write(const TDR& type, DSHeader* dataSpace, NodeData* node, const void* data, Bool32* errorStatus, uint8_t* unused) override;
    bool AddErrorStringToErrorCluster(NodeData* node, int32_t code, std::string* source) override;
    bool CanGenerateError() override { return true; }
    bool MightWaitOnFirstCall() override { return true; }
    uint32_t GetOccurrence(NodeData* node) override;
};

}  // namespace fq::variable
