// Time-triggered variables, which this target doesn't support. Units that use them can be linked,
// but each access fails.
#pragma once
#include "variables/nodes/RunTimeInterface.h"

class DeterministicRunTimeInterface final : public fq::variable::IVariableRunTimeProcs {
public:
    fq::hyx::Guid GetID() const override;
    uint32_t GetConfigSize() const override { return 0; }
    MgErr InitConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                 void** volatileData) override
    {
        return kNoErr;
    }
    MgErr DisposeConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                    OrNull<VolatileData> volatileData) override { return kNoErr; }
    MgErr Reserve(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node) override { return Refuse(); }
    MgErr Unreserve(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node) override { return Refuse(); }
    bool ShouldPreventReadDataModification() override { return Refuse(), false; }
    int32_t Read(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node, void* data, OrNull<ATime128*> time, Bool32* errorStatus,
                 OrNull<uint8_t*> waitFlag) override
    {
        *errorStatus = 1;
        return Refuse();
    }
    int32_t Write(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node, const void* data, Bool32* errorStatus,
                  uint8_t* unused) override
    {
        *errorStatus = 1;
        return Refuse();
    }
    bool AddErrorStringToErrorCluster(fq::variable::NodeData* node, int32_t code, std::string* source) override { return Refuse(), false; }
    bool CanGenerateError() override { return Refuse(), true; }
    bool MightWaitOnFirstCall() override { return false; }
    uint32_t GetOccurrence(fq::variable::NodeData* node) override { return 0; }

private:
    static MgErr Refuse();
};
